/*
 * Compares a stored D394 with a SAF-T import and finds which of a user's declarations and imports
 * belong together. The comparison sums the declared operations by type and rate, takes the same
 * sums from the import's invoice lines and accounts, and grades the differences. Amounts on both
 * sides take one shape with base, VAT and count, so the same helpers add them up for the overall
 * rows and for the rows by rate. The pairing only reads the lists and matches them by fiscal code
 * and period.
 */
import type {
  CorrelatedDeclaration,
  CorrelatedImport,
  CorrelationIndicator,
  CorrelationPair,
  CorrelationRate,
  D394CorrelationResult,
  MatchingImports,
} from '../../../contract/comparisons.ts';
import { getDatabase } from '../../config/database.ts';
import { round2 } from '../../utils/money.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';
import { invoiceTables, openBooks, signedAmount, type Books, type InvoiceKind } from '../books/index.ts';
import { findImport, isKept } from '../books/views/record.ts';
import { gradeOf, summaryOf } from './checkRows.ts';
import { ratesOfCodes } from './declarationComparison.ts';

interface Amounts {
  base: number;
  vat: number;
  count: number;
}

/** Five totals of a declaration beside those of an import, and both by VAT rate. */
export async function correlateD394Saft(d394Id: number, saftId: number): Promise<D394CorrelationResult> {
  const db = getDatabase();
  const d394Import = await db.get<CorrelatedDeclaration>('SELECT * FROM d394_imports WHERE id = ?', [d394Id]);
  if (!d394Import) throw new Error('Import D394 negăsit');
  const saftImport = await findImport(saftId);
  if (!saftImport) throw new Error('Import SAF-T negăsit');

  const operations = await db.all<Amounts & { tip: string; cota: number | null }>(
    `SELECT tip, cota, SUM(baza) AS base, SUM(tva) AS vat, SUM(nr_fact) AS count
     FROM d394_operatiuni WHERE import_id = ? GROUP BY tip, cota`,
    [d394Id],
  );
  // Adds up all rates of one operation type. A type that the declaration lacks gives zeros, not an
  // error.
  const declared = (tip: string) => totalOf(operations.filter((operation) => operation.tip === tip));
  const books = openBooks(saftId);
  const sales = await invoicedByRate(books, 'sales');
  const purchases = await invoicedByRate(books, 'purchase');
  // The sums by rate carry a count of 0, so the number of invoices comes from the books' totals
  // and replaces that 0 in the rows below.
  const count = async (kind: 'sales' | 'purchases') => (await books[kind].totals()).size;
  // The first account that starts with 4423 is taken, so an analytic account will do. An import
  // without one compares the declared VAT with 0.
  const due = (await books.chartOfAccounts()).find(({ account_id }) => account_id.startsWith('4423'));

  const comparatie = [
    invoicesRow('Vânzări (Livrări)', declared('L'), { ...totalOf(sales), count: await count('sales') }),
    invoicesRow('Cumpărări (Achiziții)', declared('A'), {
      ...totalOf(purchases),
      count: await count('purchases'),
    }),
    accountRow('TVA Colectat (4427)', declared('L').vat, (await books.turnover.of('4427')).credit),
    accountRow('TVA Deductibil (4426)', declared('A').vat, (await books.turnover.of('4426')).debit),
    // The declaration's own "total" adds up bases and VAT to catch slips of the pen: nobody owes it.
    accountRow('TVA de plată (4423)', declared('L').vat - declared('A').vat, due ? due.sfc - due.sfd : 0),
  ];
  // The worst row decides the overall status: one error outweighs any number of warnings.
  const { ok, avertismente, erori } = summaryOf(comparatie);
  return {
    d394Import: shown(d394Import),
    saftImport,
    comparatie,
    cotaBreakdown: ratesBeside(operations, [...sales, ...purchases, ...(await listedRates(books))]),
    summary: {
      totalDiferente: round2(comparatie.reduce((sum, { diff_baza }) => sum + diff_baza, 0)),
      erori,
      avertismente,
      ok,
      status: erori > 0 ? 'eroare' : avertismente > 0 ? 'avertisment' : 'ok',
    },
  };
}

/**
 * The rate is null where none is known.
 */
type RateAmounts = Amounts & { cota: number | null };

/** Every line once, whoever the partner is. */
async function invoicedByRate(books: Books, kind: InvoiceKind): Promise<RateAmounts[]> {
  // Codes are summed in the database and turned into rates only here. Two codes of the same rate
  // stay two entries, which totalOf adds up later.
  const rateOf = await ratesOfCodes(books);
  const amounts: RateAmounts[] = [];
  for await (const sums of books.slices<Amounts & { code: string | null }>({
    select: `line.tax_code AS code, SUM(${signedAmount(kind, 'amount')}) AS base,
      SUM(${signedAmount(kind, 'tax_amount')}) AS vat, 0 AS count`,
    from: invoiceTables[kind].lines,
    groupBy: 'line.tax_code',
  })) {
    // Lines without a code are looked up under the empty code, so that their amounts still enter
    // the totals.
    for (const { code, ...sum } of sums) amounts.push({ ...sum, cota: rateOf(code ?? '') });
  }
  return amounts;
}

/** Rates that the import's tax table lists show although nobody used them. */
async function listedRates({ importId }: Books): Promise<RateAmounts[]> {
  // The zeros add a rate to the list without changing any sum.
  return getDatabase().all<RateAmounts>(
    'SELECT DISTINCT tax_percentage AS cota, 0 AS base, 0 AS vat, 0 AS count FROM tax_table WHERE import_id = ?',
    [importId],
  );
}

/**
 * Rounds once, after adding, so that the rounding of single amounts does not pile up. An empty
 * list gives zeros.
 */
function totalOf(amounts: Amounts[]): Amounts {
  const sum = (key: keyof Amounts) => amounts.reduce((total, one) => total + one[key], 0);
  return { base: round2(sum('base')), vat: round2(sum('vat')), count: sum('count') };
}

/**
 * The sign is dropped: 99.90 against 100.10 gives 0.20 either way round. Which side has more must
 * be read from the amounts themselves.
 */
const difference = (a: number, b: number) => round2(Math.abs(a - b));

function invoicesRow(categorie: string, declared: Amounts, booked: Amounts): CorrelationIndicator {
  const diff_baza = difference(declared.base, booked.base);
  const diff_tva = difference(declared.vat, booked.vat);
  // The base sets the grade; the VAT is consulted below only when the base is in order.
  const status = gradeOf(diff_baza);
  return {
    categorie,
    d394_baza: declared.base,
    saft_baza: booked.base,
    diff_baza,
    d394_tva: declared.vat,
    saft_tva: booked.vat,
    diff_tva,
    d394_nr: declared.count,
    saft_nr: booked.count,
    // The VAT alone warns at most.
    status: status === 'ok' && gradeOf(diff_tva) !== 'ok' ? 'avertisment' : status,
  };
}

/**
 * An account has a single amount, which stands in the base columns even though it is VAT. Its
 * difference thus enters totalDiferente through diff_baza, like that of the invoice rows.
 */
function accountRow(categorie: string, declared: number, booked: number): CorrelationIndicator {
  const diff_baza = difference(declared, booked);
  return {
    categorie,
    d394_baza: round2(declared),
    saft_baza: round2(booked),
    diff_baza,
    d394_tva: null,
    saft_tva: null,
    diff_tva: null,
    d394_nr: null,
    saft_nr: null,
    status: gradeOf(diff_baza),
  };
}

function ratesBeside(declared: RateAmounts[], booked: RateAmounts[]): CorrelationRate[] {
  const rates = new Set([...declared, ...booked].map(({ cota }) => cota ?? 0));
  // Amounts at rate zero or without a rate get no row of their own here, though the overall rows
  // do include them.
  rates.delete(0);
  // The highest rate comes first. A rate known to one side only still gets its row, with zeros on
  // the other.
  return [...rates]
    .sort((a, b) => b - a)
    .map((cota) => {
      const ofRate = (side: RateAmounts[]) => totalOf(side.filter((one) => one.cota === cota));
      const [d394, saft] = [ofRate(declared), ofRate(booked)];
      return {
        cota,
        d394_baza: d394.base,
        saft_baza: saft.base,
        diff_baza: difference(d394.base, saft.base),
        d394_tva: d394.vat,
        saft_tva: saft.vat,
        diff_tva: difference(d394.vat, saft.vat),
      };
    });
}

/** The user's declarations and imports, and which of them belong together. */
export async function matchingImports(userId: number): Promise<MatchingImports> {
  const db = getDatabase();
  const d394Imports = await db.all<CorrelatedDeclaration>(
    `SELECT id, cui, company_name, luna, an, tip_declaratie FROM d394_imports
     WHERE user_id = ? ORDER BY an DESC, luna DESC, id DESC`,
    [userId],
  );
  const saftImports = await db.all<CorrelatedImport>(
    `SELECT id, cui, company_name, perioada, period_start, period_start_year, period_end, period_end_year
     FROM imports WHERE user_id = ? AND ${isKept} ORDER BY data_import DESC, id DESC`,
    [userId],
  );
  // Changes the rows in place and must come before the pairing, because the labels are built from
  // the company names.
  for (const one of [...d394Imports, ...saftImports]) shown(one);
  // Every match makes a pair: an import of January to March pairs with each monthly declaration of
  // that quarter, and a month imported twice gives two pairs.
  const perechi = d394Imports.flatMap((d394) =>
    saftImports
      .filter((saft) => belongTogether(d394, saft))
      .map((saft): CorrelationPair => ({ d394, saft, label: labelOf(d394, saft) })),
  );
  return { d394Imports, saftImports, perechi };
}

/**
 * Returns the very row it was given, so a caller may use the result or ignore it.
 */
function shown<Row extends { company_name: string | null }>(row: Row): Row {
  withShownTexts([row], 'company_name');
  return row;
}

function belongTogether({ cui, luna, an }: CorrelatedDeclaration, saft: CorrelatedImport): boolean {
  const { period_start_year, period_end_year } = saft;
  const digits = digitsOf(cui);
  // Only digits count, so 'RO123' and '123' are the same firm. Two missing codes would be equal as
  // well, hence the test for an empty one.
  if (digits === '' || digits !== digitsOf(saft.cui) || !luna || !an) return false;
  if (!period_start_year || !period_end_year) return false;
  // Year and month become one number that sorts by time: March 2024 is 202403 and lies between
  // 202401 and 202403. The import's months default to January and December, so one that has only
  // its years covers them whole. Both ends are included.
  const month = an * 100 + luna;
  const start = period_start_year * 100 + (saft.period_start ?? 1);
  return start <= month && month <= period_end_year * 100 + (saft.period_end ?? 12);
}

function digitsOf(cui: string | null): string {
  return (cui ?? '').replace(/\D/g, '');
}

function labelOf(d394: CorrelatedDeclaration, saft: CorrelatedImport): string {
  // The period's own text is preferred; the one put together from months and years is for imports
  // without it.
  const period =
    saft.perioada ||
    `${saft.period_start}/${saft.period_start_year} – ${saft.period_end}/${saft.period_end_year}`;
  const company = d394.company_name || digitsOf(d394.cui);
  return `${company} — D394 ${d394.luna}/${d394.an} ↔ SAF-T ${period}`;
}
