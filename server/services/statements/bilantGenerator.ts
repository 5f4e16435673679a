/*
 * Builds what the page shows of the two statements. The evaluated rows of the year until the
 * import's end become plain rows with their accounts, and two tables of row ranges cut these into
 * titled sections. Totals are read by row number for the summary, and the summary's turnover and
 * assets decide the size of the firm. Row numbers are therefore shared between the evaluated
 * forms, the summary and the section tables, and a change to one must be made in the others.
 */
import type {
  BalanceRow,
  BilantSummary,
  BilantStatement,
  EntityType,
  ResultRow,
  RowAccount,
  StatementSection,
} from '../../../contract/statements.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { romanianDate } from '../../../contract/calendar.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { settings } from '../../config/settings.ts';
import { inForce, legalLimits } from '../../data/legalLimits.ts';
import { hasFigures, importAsPeriod, periodsBeside, perYear, type Account } from '../books/index.ts';
import { firstDayOf, lastDayOf, monthOf, resultHeadings } from './period.ts';
import { opensTheFirm, yearToImport, type Statements } from './statementData.ts';
import { type EvaluatedRow, wholeLei } from './statementRows.ts';

/**
 * The balance sheet (F10) and the profit-and-loss account (F20) at an import's end, as the page shows them: of the year
 * until then, where all its months are there.
 */
export async function generateBilant(importId: number): Promise<BilantStatement> {
  // The record covers the year that was put together, so it can begin before the import does: for
  // December 2025 with its eleven earlier months it starts on 01.01.2025.
  const { imp: record, allAccounts, forms } = await yearToImport(importId);
  const { f10, f20 } = forms;
  const describe = descriptions(allAccounts);
  const year = record.period_end_year;
  const end = lastDayOf(record);

  // The rows keep the order of the map, which the cutting into sections relies on.
  const f10Rows = [...f10.values()].map((row) => balanceRow(row, describe));
  const f20Rows = [...f20.values()].map((row) => resultRow(row, describe));
  const summary = summaryOf(forms);
  const { months: resultMonths } = importAsPeriod(record);
  // Turnover is brought to a full year before it meets the yearly limits. Total assets are a
  // balance at a date and go in as they are.
  const entityType = determineEntityType(
    summary.cifraAfaceri * perYear({ months: resultMonths }),
    summary.totalActive,
    year,
  );
  // The figures count as the year to date if their months begin with January, or if the firm's
  // books open with them. Sections hold the same row objects as the full lists, so changing a row
  // in one place changes it in the other.
  return {
    company: {
      name: record.company_name,
      cui: record.cui,
      ...(await coverageOf(record)),
      year,
      importId,
    },
    resultMonths,
    isYearToDate: resultMonths[0] === `${year}-01` || opensTheFirm(allAccounts),
    loans: forms.loans,
    entityType,
    entityTypeLabel: entityTypeLabels[entityType],
    f10: {
      title: 'F10 - BILANȚ',
      dateLabel: `la data de ${end}`,
      columnHeaders: { c1: firstDayOf(record), c2: end },
      sections: f10Sections.map(({ title, total, ...content }) => ({
        ...section(f10Rows, { title, ...content }),
        ...(total && { totalRow: f10Rows.find(({ rd }) => rd === total) }),
      })),
      rows: f10Rows,
    },
    f20: {
      title: 'F20 - CONTUL DE PROFIT ȘI PIERDERE',
      dateLabel: `la data de ${end}`,
      columnHeaders: resultHeadings(record),
      sections: f20Sections.map((content) => section(f20Rows, content)),
      rows: f20Rows,
    },
    summary,
    hasOfficialForm: settings.bilantTemplate !== null,
  };
}

/** What stands on top of the page, and what the ratios are made of. */
export function summaryOf({ f10, f20 }: Pick<Statements, 'f10' | 'f20'>): BilantSummary {
  // A row that the form lacks counts as zero. In F20 the closing column holds the amounts of the
  // period, not a balance.
  const closing = (rd: number) => f10.get(rd)?.closing ?? 0;
  const current = (rd: number) => f20.get(rd)?.closing ?? 0;
  return {
    totalActive: closing(25) + closing(41) + closing(42),
    cifraAfaceri: current(1),
    profitBrut: current(56),
    pierdereBruta: current(57),
    profitNet: current(61),
    pierdereNeta: current(62),
    capitaluriTotal: closing(86),
    activeImobilizate: closing(25),
    activeCirculante: closing(41),
    datoriiSubUnAn: closing(51),
    datoriiPesteUnAn: closing(62),
  };
}

/** By the turnover of a year and the assets; the audit file tells no number of employees. */
export function determineEntityType(
  cifraAfaceri: number,
  totalActive: number,
  year: number | null,
): EntityType {
  // Both figures must lie strictly below their limits; reaching one of them is enough to move up a
  // size.
  const isBelow = (size: 'micro' | 'small') =>
    cifraAfaceri < limitOf(`${size}Turnover`) && totalActive < limitOf(`${size}Assets`);
  // The limits are those in force on the last day of the year, or today if the year is null or 0.
  // Where no limit is found, 0 stands in, which no turnover or assets of zero or more are below.
  const limitOf = (limit: 'microTurnover' | 'microAssets' | 'smallTurnover' | 'smallAssets') =>
    inForce(legalLimits[limit], year ? `${year}-12-31` : romanianDate()) ?? 0;
  // The smallest size is asked first, because a micro firm would pass the test for a small one as
  // well.
  return isBelow('micro') ? 'micro' : isBelow('small') ? 'entitati_mici' : 'entitati_mari';
}

const entityTypeLabels: Record<EntityType, string> = {
  micro: 'Microentități',
  entitati_mici: 'Entități mici',
  entitati_mari: 'Entități mijlocii și mari',
};

/** What the company's imports of the same year cover together. */
async function coverageOf(record: ImportRow) {
  const year = record.period_end_year;
  // Only imports that have figures and end in the same year are put beside this one.
  const periods = await periodsBeside(record, (other) => hasFigures(other) && other.period_end_year === year);
  const months = periods.flatMap((period) => period.months);
  // Months are written like 2025-03. Those of another year drop out here but stay in the label: a
  // period from 11.2024 to 01.2025 covers [1].
  const coveredMonths = months.flatMap((month) =>
    month.startsWith(`${year}-`) ? Number(month.slice(5)) : [],
  );
  // Twelve entries mean a full year only as long as no month is listed twice.
  const hasFullYear = coveredMonths.length === 12;
  // The label runs from the first listed month to the last, so it relies on their order. Where no
  // months are listed, the record's own start and end are written instead.
  const [first, last] = [months[0], months.at(-1)];
  const written = (month: string) => `${month.slice(5)}.${month.slice(0, 4)}`;
  const periodLabel = hasFullYear
    ? `01.01.${year} - 31.12.${year}`
    : first && last
      ? `${written(first)} - ${written(last)}`
      : `${monthOf(record.period_start, record.period_start_year)} - ${monthOf(record.period_end, year)}`;
  return { periodLabel, hasFullYear, coveredMonths };
}

/** Of an account that is named twice, the last name counts. */
function descriptions(accounts: Account[]): (accountId: string) => string {
  const known = new Map(accounts.map(({ account_id, description }) => [account_id, description]));
  // An account with an empty name, or with none, is shown by its number. References such as &amp;
  // are decoded after the lookup.
  return (accountId) => decodeXmlReferences(known.get(accountId) || accountId);
}

/**
 * Differs from resultRow in the names of the two columns; the callback carries them down to the
 * accounts, so that a row and its accounts are read alike.
 */
function balanceRow(evaluated: EvaluatedRow, describe: (accountId: string) => string): BalanceRow {
  const { opening, closing } = evaluated;
  return {
    ...lineOf(evaluated),
    opening,
    closing,
    accounts: getRowAccounts(evaluated, describe, (before, now) => ({ opening: before, closing: now })),
  };
}

/**
 * What the evaluation calls opening and closing is here the previous and the current period.
 */
function resultRow(evaluated: EvaluatedRow, describe: (accountId: string) => string): ResultRow {
  const { row, opening, closing } = evaluated;
  return {
    ...lineOf(evaluated),
    previous: opening,
    current: closing,
    isProfit: row.profitOnly ?? false,
    isLoss: row.lossOnly ?? false,
    accounts: getRowAccounts(evaluated, describe, (before, now) => ({ previous: before, current: now })),
  };
}

/**
 * The printed number can differ from rd, by which rows are found; without one of its own, a row
 * shows rd.
 */
function lineOf({ row }: EvaluatedRow) {
  return {
    rd: row.rd,
    official: row.official ?? String(row.rd),
    label: row.label,
    isTotal: row.total !== undefined,
    totalRefs: row.total ?? null,
    subtractRefs: row.subtractRows ?? null,
    profitOnly: row.profitOnly ?? false,
    lossOnly: row.lossOnly ?? false,
  };
}

/** What makes a row, account by account. */
function getRowAccounts<Amounts>(
  { accounts }: EvaluatedRow,
  describe: (accountId: string) => string,
  amountsOf: (before: number, now: number) => Amounts,
): RowAccount<Amounts>[] {
  // The spread makes a new array, so sorting leaves the evaluated row as it was. Numbers compare
  // as text, which puts 1012 before 121. An account is marked as subtracted by the sign of its
  // closing amount, or of its opening one where the closing is 0: an opening of -20 that ends at 0
  // is still marked.
  return [...accounts]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([accountId, { opening, closing }]) => ({
      account_id: accountId,
      description: describe(accountId),
      ...amountsOf(wholeLei(opening), wholeLei(closing)),
      subtract: (closing || opening) < 0,
    }));
}

/** From one row number to another, in the order of the form. */
type Range = [first: number, last: number];

/**
 * A section lists its rows directly or in titled subsections.
 */
interface SectionRows {
  title: string;
  rows?: Range;
  subsections?: [title: string, ...rows: Range][];
}

/**
 * Both ends of a range belong to it. Row 301 is named nowhere, yet it comes along because it
 * stands between 31 and 36. The totals 25, 41 and 86 lie outside the ranges and are attached
 * separately.
 */
const f10Sections: (SectionRows & { total?: number })[] = [
  {
    title: 'A. ACTIVE IMOBILIZATE',
    subsections: [
      ['I. Imobilizări necorporale', 1, 7],
      ['II. Imobilizări corporale', 8, 17],
      ['III. Imobilizări financiare', 18, 24],
    ],
    total: 25,
  },
  {
    title: 'B. ACTIVE CIRCULANTE',
    subsections: [
      ['I. Stocuri', 26, 30],
      ['II. Creanțe', 31, 36],
      ['III. Investiții pe termen scurt', 37, 39],
      ['IV. Casa și conturi la bănci', 40, 40],
    ],
    total: 41,
  },
  { title: 'C. CHELTUIELI ÎN AVANS', rows: [42, 42] },
  { title: 'D. DATORII < 1 AN', rows: [43, 51] },
  { title: 'E. ACTIVE CIRCULANTE NETE / DATORII CURENTE NETE', rows: [52, 52] },
  { title: 'F. TOTAL ACTIVE MINUS DATORII CURENTE', rows: [53, 53] },
  { title: 'G. DATORII > 1 AN', rows: [54, 62] },
  { title: 'H. PROVIZIOANE', rows: [63, 63] },
  { title: 'I. VENITURI ÎN AVANS', rows: [64, 68] },
  {
    title: 'J. CAPITAL ȘI REZERVE',
    subsections: [
      ['I. Capital', 69, 72],
      ['II. Prime de capital', 73, 73],
      ['III. Rezerve din reevaluare', 74, 74],
      ['IV. Rezerve', 75, 77],
      ['V. Profitul sau pierderea reportat(ă)', 78, 79],
      ['VI. Profitul sau pierderea exercițiului financiar', 80, 85],
    ],
    total: 86,
  },
];

/**
 * The ranges follow on from one another from 1 to 62, so a new row within them shows up without a
 * change here.
 */
const f20Sections: SectionRows[] = [
  { title: 'VENITURI DIN EXPLOATARE', rows: [1, 11] },
  { title: 'CHELTUIELI DIN EXPLOATARE', rows: [12, 34] },
  { title: 'PROFITUL SAU PIERDEREA DIN EXPLOATARE', rows: [35, 36] },
  { title: 'VENITURI FINANCIARE', rows: [37, 44] },
  { title: 'CHELTUIELI FINANCIARE', rows: [45, 51] },
  { title: 'PROFITUL SAU PIERDEREA FINANCIAR(Ă)', rows: [52, 53] },
  { title: 'REZULTATUL TOTAL', rows: [54, 62] },
];

/**
 * Cuts by place in the list and not by comparing numbers, which would lose 301. Both ends must
 * exist: a missing number gives place -1, and slice would then cut somewhere else. The + 1 takes
 * in the last row.
 */
function section<Row extends { rd: number }>(
  all: Row[],
  { title, rows, subsections }: SectionRows,
): StatementSection<Row> {
  const placeOf = (number: number) => all.findIndex(({ rd }) => rd === number);
  const between = (first: number, last: number) => all.slice(placeOf(first), placeOf(last) + 1);
  return {
    title,
    ...(rows && { rows: between(...rows) }),
    ...(subsections && {
      subsections: subsections.map(([name, ...range]) => ({ title: name, rows: between(...range) })),
    }),
  };
}
