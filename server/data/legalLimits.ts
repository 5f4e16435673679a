/**
 * Limits and rates that Romanian law sets, each with the days from which its values hold, and the law that brought
 * a value where it is not that of the limit: a new year is a line, and what the checks say follows from it. Before
 * the first day there is no such limit.
 */
export const legalLimits = {
  /** Lei in the cash desk at the end of a day. */
  cashDesk: limit('Legea 70/2015', ['2023-11-01', 50_000]),
  /** Lei in cash that a company pays to another in a day, or gets from it. */
  cashPerPartner: limit('Legea 70/2015', ['2015-05-09', 5000]),
  /** The same for what is bought at a cash-and-carry market. */
  cashAndCarry: limit('Legea 70/2015 art.3', ['2015-05-09', 10_000]),
  /** Lei in cash between a company and a person in a day. */
  cashPerPerson: limit('Legea 70/2015 art.4', ['2015-05-09', 10_000]),
  /** Of dividends, in percent. */
  dividendTax: limit('Art.97 Cod Fiscal', ['2016', 5], ['2023', 8], ['2025', 10], ['2026', 16]),
  /** Lei of share capital, for companies above the turnover of the next line. */
  shareCapital: limit('Legea 239/2025', ['2026', 5000]),
  shareCapitalTurnover: limit('Legea 239/2025', ['2026', 400_000]),
  /** Of the share capital, in percent: what the reserve and the net assets must come to. */
  legalReserve: limit('Legea 31/1990 art.183', ['1990', 20]),
  netAssets: limit('Legea 31/1990 art.153²⁴', ['1990', 50]),
  /** The same, below which owners don't get back what they lent. */
  netAssetsForLoans: limit('Legea 31/1990 art.69¹', ['2026', 50]),
  /** Deductible protocol, in percent of the profit before tax and protocol. */
  protocol: limit('Cod Fiscal art.25 alin.3', ['2016', 2]),
  /** Deductible sponsorship, in percent of the turnover. */
  sponsorship: limit('Cod Fiscal art.25 alin.4 lit.i', ['2016', 0.5], ['2019', 0.75]),
  /** The same in percent of the profit tax; the smaller of the two holds. */
  sponsorshipOfTax: limit('Cod Fiscal art.25 alin.4 lit.i', ['2016', 20]),
  /** Lei from which a thing that lasts is a fixed asset; below, an inventory item. */
  fixedAsset: limit(
    'OMFP 1802/2014 - Definiție imobilizări corporale',
    ['1990', 2500],
    ['2026', 5000, 'OG 16/2022 art. I pct. 2 (modificare Legea 15/1994)'],
  ),
  /** Years in which a loss is taken off later profits. */
  lossYears: limit('Cod Fiscal art.31', ['2016', 7], ['2024', 5]),
  /** Lei of a meal ticket, one for each day of work. */
  mealTicket: limit('Legea 165/2018 art.14', ['2024', 40], ['2025-11', 45]),
  /** Withheld from the rent that a company pays to a person, in percent of the rent: 10 % of four fifths of it. */
  rentTax: limit('Cod Fiscal art.84, art.115', ['2024', 8]),
  /** The employer's contribution, in percent of the salaries. */
  employerContribution: limit('Cod Fiscal art.220^3', ['2018', 2.25]),
  /** Lei with VAT up to which a receipt with the buyer's code stands for an invoice: 100 euro. */
  receipt: limit('Cod Fiscal art.319 alin.12', ['2016', 500]),
  /** Euro of transactions with affiliates in a year, above which the file of transfer prices may be due. */
  transferPricing: limit('OPANAF 442/2016', ['2016', 200_000]),
  /** Lei of assets and of net turnover below which a company is a micro entity, and a small one. */
  microAssets: limit('OMFP 1802/2014', ['2015', 1_500_000], ['2024', 2_250_000]),
  microTurnover: limit('OMFP 1802/2014', ['2015', 3_280_000], ['2024', 4_500_000]),
  smallAssets: limit('OMFP 1802/2014', ['2015', 17_500_000], ['2024', 25_000_000]),
  smallTurnover: limit('OMFP 1802/2014', ['2015', 35_000_000], ['2024', 50_000_000]),
  /** Lei of assets and of net turnover above which a statutory audit is due, if two of three criteria are met; the third is 50 employees. */
  auditAssets: limit('OMFP 1802/2014 pct. 563', ['2015', 16_000_000]),
  auditTurnover: limit('OMFP 1802/2014 pct. 563', ['2015', 32_000_000]),
};

export interface VatRate {
  rate: number;
  isStandard?: true;
  /** "YYYY-MM-DD"; those without a first day are older than any file. */
  from?: string;
  until?: string;
}

/**
 * VAT in percent, in the order in which the rates came; one that comes back has a second line. Until its last day a rate was
 * that of new sales; later it stands on corrections of them. A new one also needs codes, rows of the return and a form:
 * `newRates.test.ts` names those that it lacks.
 */
export const vatRates: VatRate[] = [
  { rate: 5, until: '2025-07-31' },
  { rate: 9, until: '2025-07-31' },
  { rate: 24, isStandard: true, until: '2015-12-31' },
  { rate: 20, isStandard: true, until: '2016-12-31' },
  { rate: 19, isStandard: true, until: '2025-07-31' },
  { rate: 11, from: '2025-08-01' },
  { rate: 21, isStandard: true, from: '2025-08-01' },
];

/** Those of new sales on a day, "YYYY-MM-DD", or later; the standard ones alone where asked. */
export function vatRatesSince(day: string, { standard = false } = {}): number[] {
  const rates = vatRates.flatMap(({ rate, until, isStandard }) =>
    (!until || until >= day) && (!standard || isStandard) ? rate : [],
  );
  return [...new Set(rates)];
}

/** Those of new sales on that very day. */
export function vatRatesOn(day: string): number[] {
  return vatRates.flatMap(({ rate, from = '', until = '9999' }) => (from <= day && day <= until ? rate : []));
}

/** Companies that existed before have until then for the new share capital. */
export const SHARE_CAPITAL_DEADLINE = '2027-12-18';

export interface LegalLimit {
  law: string;
  since: [from: string, value: number, law?: string][];
}

/** The value on a day, "YYYY-MM-DD". */
export function inForce(limit: LegalLimit, day: string): number | undefined {
  return lineOf(limit, day)?.[1];
}

/** The law that brought the value of a day; undefined where it is that of the limit. */
export function newerLaw(limit: LegalLimit, day: string): string | undefined {
  return lineOf(limit, day)?.[2];
}

function lineOf({ since }: LegalLimit, day: string) {
  return since.findLast(([from]) => from <= day);
}

function limit(law: string, ...since: LegalLimit['since']): LegalLimit {
  return { law, since };
}
