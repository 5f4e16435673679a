import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import type {
  CorrelatedDeclaration,
  CorrelatedImport,
  CorrelationIndicator,
  CorrelationPair,
  CorrelationRate,
  D394CorrelationResult,
  MatchingImports,
} from '../../../../contract/comparisons.ts';
import { hasVat } from '../../../../contract/d394Form.ts';
import type { Months } from '../../../../contract/declaredMonths.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { getDatabase } from '../../../config/database.ts';
import { groupedBy, placeholders } from '../../../utils/lists.ts';
import { inTurns } from '../../../utils/longLists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { openBooks, prefixCondition, type Books, type InvoiceKind } from '../../books/index.ts';
import { isKept, isStored, wholeImport } from '../../books/record.ts';
import { monthsWithin, periodOfStored } from '../coveredMonths.ts';
import { borneOut, generateD390FromSaft } from '../filed/d390Generator.ts';
import { vatOfEntries, vatOfInvoices } from '../booked/bookedVat.ts';
import { bookedTypes, domesticTrade, scopeOfDeclaration, type DomesticSum } from '../booked/domesticTrade.ts';
import { withoutCode } from '../booked/uncodedVat.ts';
import { auditFilesFor, lackBeside } from './auditFiles.ts';
import { gradeOf, roundingOf, summaryOf } from './checkRows.ts';
import { uploadedOperations } from './declaredOperations.ts';
import { isImportOnCashVat } from './storedComparisons.ts';

/** Five totals of a declaration beside those of an import, and both by VAT rate. */
export async function correlateD394Saft(d394Id: number, saftId: number): Promise<D394CorrelationResult> {
  const db = getDatabase();
  const d394Import = await db.get<CorrelatedDeclaration>('SELECT * FROM d394_imports WHERE id = ?', [d394Id]);
  if (!d394Import) throw new Error('Import D394 negăsit');
  const saftImport = await wholeImport(saftId, { needs: 'whole trade' });

  const operations = await db.all<Operations>(
    `SELECT tip, COALESCE(cota, 0) AS cota, SUM(baza) AS base, SUM(tva) AS vat, SUM(nr_fact) AS count, COUNT(*) AS operations
     FROM d394_operatiuni WHERE import_id = ? GROUP BY tip, cota`,
    [d394Id],
  );
  const compare = d394Import.tip_declaratie === 'D390' ? compareUnionTrade : compareDomesticTrade;
  const { comparatie, cotaBreakdown } = await compare(openBooks(saftId), operations, {
    ...d394Import,
    months: monthsWithin(saftImport, d394Import.tip_declaratie ?? 'D394', periodOfStored(d394Import)),
  });
  const { ok, avertismente, erori } = summaryOf(comparatie);
  return {
    d394Import: shown(d394Import),
    saftImport,
    comparatie,
    cotaBreakdown,
    summary: {
      totalDiferente: round2(comparatie.reduce((sum, { diff_baza }) => sum + diff_baza, 0)),
      erori,
      avertismente,
      ok,
      status: erori > 0 ? 'eroare' : avertismente > 0 ? 'avertisment' : 'ok',
    },
  };
}

interface Amounts {
  base: number;
  vat: number;
  /** Invoices; null where nobody counts them. */
  count: number | null;
}

/** How many operations were declared in whole lei each. */
type Declared = Amounts & { operations: number };

/** What is declared of one type at one rate. */
type Operations = Declared & { tip: string; cota: number };

type Compared = Pick<D394CorrelationResult, 'comparatie' | 'cotaBreakdown'>;

/** A D394 has the invoices with VAT to and from partners in the country: neither exports nor the cash register. */
async function compareDomesticTrade(
  books: Books,
  operations: Operations[],
  { id, months }: CorrelatedDeclaration & { months: Months | null },
): Promise<Compared> {
  const scope = await scopeOfDeclaration(uploadedOperations(id), months);
  const [sales, purchases, isOnCashVat, isLimited] = await Promise.all([
    domesticTrade(books, 'sales', scope),
    domesticTrade(books, 'purchase', scope),
    isImportOnCashVat(books.importId),
    hasLimitedDeduction(books),
    // For the VAT below.
    vatOfEntries(books),
  ]);
  const declared = (...tips: string[]) =>
    totalOf(operations.filter(({ tip, cota }) => tips.includes(tip) && cota > 0));
  const booked = (sums: DomesticSum[], ...tips: string[]) =>
    sums.filter(({ tip, cota }) => bookedTypes(tips, scope).includes(tip) && cota > 0);
  // Else the VAT was booked when it was paid, twice over or only in part.
  const isDueAtOnce = !isOnCashVat;
  const isPlain = scope.tellsReverseCharge || purchases.every(({ tip }) => tip !== 'C');
  const isDeducted = isPlain && !isLimited;
  return {
    comparatie: [
      invoicesRow('Vânzări (Livrări)', declared('L'), invoiced(booked(sales, 'L'))),
      invoicesRow('Cumpărări (Achiziții)', declared('A', 'AI'), invoiced(booked(purchases, 'A', 'AI'))),
      await vatRow(books, 'sales', declared('L'), isDueAtOnce, booked(sales, 'L')),
      await vatRow(books, 'purchase', declared('A'), isDueAtOnce && isDeducted, booked(purchases, 'A')),
      // The declaration's own "total" adds up bases and VAT to catch slips of the pen: nobody owes it.
      accountRow(
        'TVA de plată (4423)',
        { ...noAmounts, vat: declared('L').vat - declared('A').vat },
        await vatToPay(books),
        false,
      ),
    ],
    cotaBreakdown: ratesBeside(operations, [...sales, ...purchases], await listedRates(books)),
  };
}

/** The VAT of some purchases, of a car for example, is an expense in whole or in part. Without a code nothing tells it. */
async function hasLimitedDeduction({ importId }: Books): Promise<boolean> {
  const isLimited = prefixCondition('tax_code', ['32', '33', '34', '35', '36', '37', '39']);
  const isUntold = `tax_code IN (${placeholders(withoutCode)}) AND tax_amount <> 0`;
  const sql = `SELECT id FROM purchase_invoice_lines WHERE import_id = ? AND (${isLimited} OR ${isUntold}) LIMIT 1`;
  return (await getDatabase().get(sql, [importId, ...withoutCode])) !== null;
}

/** A D390 has the trade with the Union, without VAT. */
async function compareUnionTrade(
  books: Books,
  operations: Operations[],
  declaration: CorrelatedDeclaration,
): Promise<Compared> {
  const { rezumat, posibilT } = await generateD390FromSaft(books.importId, declaration);
  const { bazaL, bazaP, bazaA, bazaS } = rezumat;
  const declared = (tips: string) => totalOf(operations.filter(({ tip }) => tip && tips.includes(tip)));
  const booked = (base: number) => ({ base, vat: 0, count: null });
  const triangular = borneOut(declared('T').base, sumOf(posibilT, 'baza'));
  return {
    comparatie: [
      invoicesRow('Vânzări (Livrări)', declared('LPT'), booked(bazaL + bazaP + triangular)),
      invoicesRow('Cumpărări (Achiziții)', declared('ASR'), booked(bazaA + bazaS)),
      await vatRow(books, 'sales', noAmounts, false),
      await vatRow(books, 'purchase', noAmounts, false),
      accountRow('TVA de plată (4423)', noAmounts, await vatToPay(books), false),
    ],
    cotaBreakdown: [],
  };
}

/** The VAT that was booked for these invoices; all of it where they do not name their entries. */
async function vatRow(
  books: Books,
  kind: InvoiceKind,
  declared: Declared,
  isComparable: boolean,
  sums?: DomesticSum[],
): Promise<CorrelationIndicator> {
  const invoices = sums && invoicesOf(sums);
  const ofInvoices = (await vatOfInvoices(books, kind, invoices)).filter(({ count }) => count > 0);
  const all = await books.turnover.of(kind === 'sales' ? '4427' : '4426');
  return accountRow(
    kind === 'sales' ? 'TVA Colectat (4427)' : 'TVA Deductibil (4426)',
    declared,
    ofInvoices.length > 0 ? sumOf(ofInvoices, 'vat') : kind === 'sales' ? all.credit : all.debit,
    isComparable && ofInvoices.length > 0,
  );
}

async function vatToPay(books: Books): Promise<number> {
  const accounts = (await books.chartOfAccounts()).filter(({ account_id }) => account_id.startsWith('4423'));
  return sumOf(accounts, 'sfc') - sumOf(accounts, 'sfd');
}

/** Rates that the import's tax table lists show although nobody used them. */
async function listedRates({ importId }: Books): Promise<number[]> {
  const rows = await getDatabase().all<{ cota: number | null }>(
    'SELECT DISTINCT tax_percentage AS cota FROM tax_table WHERE import_id = ?',
    [importId],
  );
  return rows.map(({ cota }) => cota ?? 0);
}

function totalOf(operations: Declared[]): Declared {
  const sum = (key: keyof Declared) => operations.reduce((total, one) => total + (one[key] ?? 0), 0);
  const [base, vat] = [round2(sum('base')), round2(sum('vat'))];
  return { base, vat, count: sum('count'), operations: sum('operations') };
}

const noAmounts: Declared = { base: 0, vat: 0, count: 0, operations: 0 };

/** An invoice with several rates is one. */
function invoiced(sums: DomesticSum[]): Amounts {
  return { base: sumOf(sums, 'base'), vat: sumOf(sums, 'vat'), count: countOf(sums) };
}

/** An invoice has one partner, and mostly one rate. */
function countOf(sums: DomesticSum[]): number {
  const byPartner = groupedBy(sums, ({ partner }) => partner);
  return [...byPartner.values()].reduce((count, ofPartner) => count + invoicesOf(ofPartner).size, 0);
}

/** One by one: lists of them all would take ten times as long. */
function invoicesOf(sums: DomesticSum[]): ReadonlySet<number> {
  if (sums[0] && sums.length === 1) return sums[0].invoices;
  const all = new Set<number>();
  for (const { invoices } of sums) for (const invoice of invoices) all.add(invoice);
  return all;
}

const difference = (a: number, b: number) => round2(Math.abs(a - b));

/** Bases and VAT of both sides, and how much their differences weigh. */
function besides(declared: Declared, booked: Amounts) {
  const [diff_baza, diff_tva] = [
    difference(declared.base, booked.base),
    difference(declared.vat, booked.vat),
  ];
  const tolerance = roundingOf(declared.operations);
  const status = gradeOf(diff_baza, { tolerance });
  return {
    d394_baza: declared.base,
    saft_baza: booked.base,
    diff_baza,
    d394_tva: declared.vat,
    saft_tva: booked.vat,
    diff_tva,
    // The VAT alone warns at most.
    status: status === 'ok' && gradeOf(diff_tva, { tolerance }) !== 'ok' ? 'avertisment' : status,
  } as const;
}

function invoicesRow(categorie: string, declared: Declared, booked: Amounts): CorrelationIndicator {
  return { categorie, ...besides(declared, booked), d394_nr: declared.count, saft_nr: booked.count };
}

/** What is not comparable informs, unless it happens to agree. */
function accountRow(
  categorie: string,
  { vat, operations }: Declared,
  booked: number,
  isComparable: boolean,
): CorrelationIndicator {
  const diff_baza = difference(vat, booked);
  const status = gradeOf(diff_baza, { tolerance: roundingOf(operations) });
  return {
    categorie,
    d394_baza: round2(vat),
    saft_baza: round2(booked),
    diff_baza,
    d394_tva: null,
    saft_tva: null,
    diff_tva: null,
    d394_nr: null,
    saft_nr: null,
    status: isComparable || status === 'ok' ? status : 'info',
  };
}

function ratesBeside(operations: Operations[], sums: DomesticSum[], listed: number[]): CorrelationRate[] {
  // Some programs give sales under reverse charge a rate, others none; nobody charges it.
  const byRate = <One extends { tip: string; cota: number }>(side: One[]) =>
    groupedBy(
      side.filter(({ tip }) => hasVat(tip)),
      ({ cota }) => cota,
    );
  const [declared, booked] = [byRate(operations), byRate(sums)];
  const rates = new Set([...declared.keys(), ...booked.keys(), ...listed]);
  rates.delete(0);
  return [...rates]
    .sort((a, b) => b - a)
    .map((cota) => {
      const found = invoiced(booked.get(cota) ?? []);
      return { cota, ...besides(totalOf(declared.get(cota) ?? []), found), saft_nr: found.count ?? 0 };
    });
}

/** The user's declarations and imports, and which of them belong together. */
export async function matchingImports(userId: number): Promise<MatchingImports> {
  const db = getDatabase();
  const d394Imports = await db.all<CorrelatedDeclaration>(
    `SELECT id, cui, company_name, luna, an, tip_declaratie, tip_d394 FROM d394_imports
     WHERE user_id = ? AND status IN ('imported', 'verified') ORDER BY an DESC, luna DESC, id DESC`,
    [userId],
  );
  const files = await db.all<ImportRow>(
    `SELECT * FROM imports WHERE user_id = ? AND ${isStored} AND ${isKept} ORDER BY data_import DESC, id DESC`,
    [userId],
  );
  for (const one of [...d394Imports, ...files]) shown(one);
  const ofCompanies = groupedBy(files, ({ cui }) => cuiCanonic(cui));
  const perechi: CorrelationPair[] = [];
  await inTurns(d394Imports, (d394) => {
    const declaration = { ...periodOfStored(d394), tip: d394.tip_declaratie, cui: d394.cui };
    for (const file of auditFilesFor(declaration, ofCompanies.get(cuiCanonic(d394.cui)) ?? [])) {
      perechi.push({ d394, saft: correlated(file), label: labelOf(d394, file) });
    }
  });
  // Whoever chooses by hand chooses among those that can be compared.
  const saftImports = files.filter((file) => lackBeside('D394', file) === null).map(correlated);
  return { d394Imports, saftImports, perechi };
}

function correlated(file: ImportRow): CorrelatedImport {
  const { id, cui, company_name, perioada, period_start, period_start_year, period_end, period_end_year } =
    file;
  return { id, cui, company_name, perioada, period_start, period_start_year, period_end, period_end_year };
}

function shown<Row extends { company_name: string | null }>(row: Row): Row {
  withShownTexts([row], 'company_name');
  return row;
}

function labelOf(d394: CorrelatedDeclaration, saft: CorrelatedImport): string {
  const period =
    saft.perioada ||
    `${saft.period_start}/${saft.period_start_year} – ${saft.period_end}/${saft.period_end_year}`;
  const company = d394.company_name || cuiCanonic(d394.cui);
  return `${company} — ${d394.tip_declaratie || 'D394'} ${d394.luna}/${d394.an} ↔ SAF-T ${period}`;
}
