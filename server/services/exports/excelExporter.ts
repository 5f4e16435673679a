/*
 * Describes Excel workbooks for the books, check results and taxes of an import, and for an
 * uploaded declaration. Each exporter pairs a list of columns with a source of rows and adds a
 * file name. The sources are mostly async generators, so control returns to the caller first, and
 * rows flow through filters and text clean-up only when a writer walks the sheets. A failure while
 * rows are read therefore surfaces during writing, not in the exporter call. Only the export of a
 * declaration reads a record beforehand, because its name and sheet titles depend on it.
 */
import type { ImportRow } from '../../../contract/imports.ts';
import type { Account, InvoiceRow, JournalLine, TaxBreakdownRow } from '../../../contract/importViews.ts';
import type { ResultStatus } from '../../../contract/results.ts';
import { buildFilename } from '../../base/documents/fileNames.ts';
import { pdfPalette } from '../../base/documents/pdfPalette.ts';
import { type Cell, type Column, type Sheet, sheetOf, type Workbook } from '../../base/documents/workbook.ts';
import { getDatabase } from '../../config/database.ts';
import { round2 } from '../../utils/money.ts';
import { Refusal } from '../../utils/refusal.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';
import type { InvoiceKind } from '../books/index.ts';
import { byStatus, declaredOperations, declaredResults } from '../books/views/declaredRows.ts';
import { allInvoices } from '../books/views/documents.ts';
import { journalLines, trialBalance } from '../books/views/ledgers.ts';
import { taxBreakdown } from '../books/views/taxes.ts';
import { type GroupedResult, plainText, resultGroups, resultsOf } from '../corelatii/resultGroups.ts';

/** A workbook and its name. Its rows are read while it is written. */
export interface ExcelExport {
  wb: Workbook;
  filename: string;
}

/** The accounts that have a balance. */
export function exportBalanta(file: ImportRow): ExcelExport {
  return ofImport(file, 'Balanta', [sheetOf('Balanță', accountColumns, accountsWithBalance(file.id))]);
}

/** Every line of the journal, by date. */
export function exportJurnal(file: ImportRow): ExcelExport {
  const lines = each(journalLines(file.id), 'transaction_id', 'source_document_id');
  return ofImport(file, 'Jurnal', [sheetOf('Jurnal', journalColumns, lines)]);
}

/** The purchases, unless "sales" is asked for. */
export function exportFacturi(file: ImportRow, tip = 'purchase'): ExcelExport {
  // Anything but the exact text "sales" ends as purchases, so an unexpected value gives a valid
  // workbook instead of an error.
  const kind: InvoiceKind = tip === 'sales' ? 'sales' : 'purchase';
  const name = { purchase: 'Cumpărări', sales: 'Vânzări' }[kind];
  const invoices = each(allInvoices(file.id, kind), 'invoice_no');
  return ofImport(file, `Facturi_${name}`, [sheetOf(`Facturi ${name}`, invoiceColumns, invoices)]);
}

/** What the checks found, errors first. */
export function exportVerificari(file: ImportRow): ExcelExport {
  return ofImport(file, 'Verificari', [sheetOf('Verificări', resultColumns, results(file.id))]);
}

/** Base and VAT of the invoices per tax code, purchases and sales. */
export function exportTaxe(file: ImportRow): ExcelExport {
  // The sheets themselves come from an async generator here, not from an array as in the other
  // exports, so the breakdown is computed only when the first sheet is asked for.
  return ofImport(file, 'Taxe_Cumparari_Vanzari', taxSheets(file.id));
}

/** The operations of an uploaded D394 or D390, and what its checks found. */
export async function exportD394(declarationId: number): Promise<ExcelExport> {
  const db = getDatabase();
  const declaration = await db.get<Declaration>('SELECT * FROM d394_imports WHERE id = ?', [declarationId]);
  // An unknown id is refused here, before a workbook exists; the sheets alone would not tell a
  // missing declaration from an empty one.
  if (!declaration) throw new Refusal(404, 'Import D394 negăsit');
  // The return value is dropped: the call changes the row in place, so it must come before the
  // fields are taken out. A stored "Alfa &amp; Fiii SRL" then reaches the file name as "Alfa &
  // Fiii SRL".
  withShownTexts([declaration], 'company_name');
  const { tip_declaratie, company_name, cui, luna, an } = declaration;
  // A null or empty type counts as D394, in the sheet title as well as in the file name.
  const type = tip_declaratie || 'D394';
  // The first of company name, tax number and id that is not empty names the file. For D390, Alfa
  // & Fiii SRL, month 3 and year 2025 the result is "D390_Alfa & Fiii SRL_3_2025.xlsx". A null
  // month or year joins as an empty piece, leaving its underscore.
  const name = [type, company_name || cui || declarationId, luna, an];
  return {
    wb: {
      sheets: [
        sheetOf(
          `Operațiuni ${type}`,
          operationColumns,
          each(declaredOperations(declarationId), 'den_partener'),
        ),
        sheetOf('Verificări', findingColumns, each(declaredResults(declarationId, byStatus), 'den_partener')),
      ],
    },
    filename: `${name.join('_')}.xlsx`,
  };
}

function ofImport(file: ImportRow, prefix: string, sheets: Workbook['sheets']): ExcelExport {
  return { wb: { sheets }, filename: buildFilename(prefix, file, 'xlsx') };
}

/** Row by row, with these numbers of documents as they stand on paper. */
async function* each<T extends object>(
  slices: AsyncIterable<T[]>,
  ...numbers: (keyof T)[]
): AsyncGenerator<T> {
  // Flattens the slices, so this generator holds one slice at a time however long the journal is.
  for await (const rows of slices) yield* withShownTexts(rows, ...numbers);
}

/**
 * The type parameter keeps the literal key, for example "debit_amount"; widened to a plain string,
 * the value would no longer fit the keys that a Column of a given row type accepts.
 */
function amount<Key extends string>(header: string, value: Key) {
  return { header, value, width: 15, format: 'amount' as const };
}

const accountColumns: Column<Account>[] = [
  { header: 'Cont', value: 'account_id', width: 12 },
  { header: 'Denumire', value: 'account_description', width: 45 },
  { header: 'Tip', value: 'account_type', width: 12 },
  amount('SI Debit', 'opening_debit_balance'),
  amount('SI Credit', 'opening_credit_balance'),
  amount('SF Debit', 'closing_debit_balance'),
  amount('SF Credit', 'closing_credit_balance'),
];

/**
 * Filtering happens within each slice, so a slice without balances yields nothing and the reading
 * goes on.
 */
async function* accountsWithBalance(importId: number): AsyncGenerator<Account> {
  for await (const accounts of trialBalance(importId, false)) yield* accounts.filter(hasBalance);
}

/**
 * Zero and null both count as no balance, while a single non-zero figure, even a negative one,
 * keeps the account. One that opened and closed at zero is left out even if it moved in between.
 */
const hasBalance = (account: Account) =>
  [
    account.opening_debit_balance,
    account.opening_credit_balance,
    account.closing_debit_balance,
    account.closing_credit_balance,
  ].some(Boolean);

const journalColumns: Column<JournalLine>[] = [
  { header: 'Nr. Tranzacție', value: 'transaction_id', width: 18 },
  { header: 'Data', value: 'transaction_date', width: 14, format: 'date' },
  { header: 'Document', value: 'source_document_id', width: 18 },
  { header: 'Descriere', value: 'description', width: 40 },
  { header: 'Cont', value: 'account_id', width: 12 },
  amount('Debit', 'debit_amount'),
  amount('Credit', 'credit_amount'),
];

const invoiceColumns: Column<InvoiceRow>[] = [
  { header: 'Nr. Factură', value: 'invoice_no', width: 18 },
  { header: 'Data', value: 'invoice_date', width: 14, format: 'date' },
  { header: 'Tip', value: 'invoice_type', width: 12 },
  { header: 'Partener', value: 'partner_name', width: 35 },
  amount('Valoare', 'total_amount'),
  amount('TVA', 'total_tax'),
];

/**
 * Statuses without an entry here stay uncoloured; coloured relies on the lookup giving undefined
 * for them.
 */
const statusColours: Partial<Record<ResultStatus, string>> = {
  eroare: pdfPalette.danger,
  avertisment: pdfPalette.warning,
};

const resultColumns: Column<GroupedResult>[] = [
  { header: 'Categorie', value: 'categorie', width: 25 },
  { header: 'Regulă', value: 'regula', width: 40, wrap: true },
  { header: 'Cod', value: 'cod_regula', width: 12 },
  { header: 'Status', value: ({ status }) => coloured(status), width: 14 },
  { header: 'Detalii', value: ({ detalii }) => plainText(detalii), width: 50, wrap: true },
  amount('Val. Așteptată', 'valoare_asteptata'),
  amount('Val. Găsită', 'valoare_gasita'),
  amount('Diferență', 'diferenta'),
  { header: 'Ref. Legală', value: 'referinta_legala', width: 30, wrap: true },
];

/**
 * "eroare" becomes a bold cell in the danger colour, while "ok" stays a bare string.
 */
function coloured(status: ResultStatus): Cell {
  const colour = statusColours[status];
  return colour ? { value: status, bold: true, colour } : status;
}

/**
 * Wrapping the await in a generator lets exportVerificari stay synchronous and delays the query
 * until the sheet is written.
 */
async function* results(importId: number): AsyncGenerator<GroupedResult> {
  yield* resultsOf(await resultGroups(importId));
}

async function* taxSheets(importId: number): AsyncGenerator<Sheet> {
  const { cumparari, vanzari } = await taxBreakdown(importId);
  yield taxSheet('Cumparari', cumparari);
  yield taxSheet('Vanzari', vanzari);
}

function taxSheet(name: string, rows: TaxBreakdownRow[]): Sheet {
  // Rounding once, after the sum, drops the residue of binary fractions: 0.1 + 0.2 adds up to
  // 0.30000000000000004. Without rows the total is 0.
  const total = (key: 'baza' | 'tva') => round2(rows.reduce((sum, row) => sum + row[key], 0));
  // The positions follow taxColumns, so a column added or moved there must be matched here. The
  // last place is null because rates cannot be added up.
  const totals = ['TOTAL', null, null, total('baza'), total('tva'), null];
  return sheetOf(name, taxColumns, rows, { totals: () => totals });
}

/** As wide as what stands in them. */
const taxColumns: Column<TaxBreakdownRow>[] = [
  { header: 'Tax Type', value: 'taxType' },
  { header: 'Tax Code', value: 'taxCode' },
  { header: 'Descriere', value: 'descriere' },
  { header: 'Baza', value: 'baza', format: 'amount' },
  { header: 'TVA', value: 'tva', format: 'amount' },
  { header: 'Cota (%)', value: 'cota', format: '0.00' },
];

/**
 * The part of the selected row that names the export; every field may be null, hence the fallbacks
 * in exportD394.
 */
interface Declaration {
  tip_declaratie: string | null;
  company_name: string | null;
  cui: string | null;
  luna: number | null;
  an: number | null;
}

/**
 * The fields that operationColumns may refer to; declaredOperations has to supply rows of this
 * shape.
 */
interface Operation {
  tip: string;
  tip_partener: string | null;
  cota: number | null;
  cui_partener: string | null;
  den_partener: string | null;
  nr_fact: number | null;
  baza: number | null;
  tva: number | null;
  tip_document: string | null;
}

/**
 * The percent sign in the rate's format is quoted, so it is plain text: a stored 19 shows as 19%.
 * Unquoted, Excel would multiply by 100 and show 1900%.
 */
const operationColumns: Column<Operation>[] = [
  { header: 'Tip', value: 'tip', width: 10 },
  { header: 'Tip Partener', value: 'tip_partener', width: 14 },
  { header: 'Cotă TVA', value: 'cota', width: 10, format: '0"%"' },
  { header: 'CUI Partener', value: 'cui_partener', width: 18 },
  { header: 'Denumire Partener', value: 'den_partener', width: 35, names: true },
  { header: 'Nr. Facturi', value: 'nr_fact', width: 12 },
  amount('Baza', 'baza'),
  amount('TVA', 'tva'),
  { header: 'Tip Document', value: 'tip_document', width: 16 },
];

interface Finding {
  status: ResultStatus;
  cui_partener: string | null;
  den_partener: string | null;
  tip_rol: string | null;
  stare_declaratie: string | null;
  stare_anaf: string | null;
  total_baza: number | null;
  total_tva: number | null;
  regula: string;
  detalii: string | null;
  referinta_legala: string | null;
}

/**
 * Unlike in resultColumns, the status is read by key and gets no colour, and the details are
 * written without passing through plainText.
 */
const findingColumns: Column<Finding>[] = [
  { header: 'Status', value: 'status', width: 14 },
  { header: 'CIF', value: 'cui_partener', width: 14 },
  { header: 'Denumire', value: 'den_partener', width: 30, names: true },
  { header: 'Tip', value: 'tip_rol', width: 14 },
  { header: 'Stare în declarație', value: 'stare_declaratie', width: 20 },
  { header: 'Stare pe ANAF', value: 'stare_anaf', width: 20 },
  amount('Baza', 'total_baza'),
  amount('TVA', 'total_tva'),
  { header: 'Regulă', value: 'regula', width: 40, wrap: true },
  { header: 'Detalii', value: 'detalii', width: 50, wrap: true },
  { header: 'Ref. Legală', value: 'referinta_legala', width: 30, wrap: true },
];
