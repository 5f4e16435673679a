/*
 * Reads an audit file part by part and writes its rows while reading, so the file is not held in
 * memory whole. Bytes pass through `withLetters` and `ElementReader` to `RecordReader`, which
 * hands finished rows to the `record` callback. That stores them directly, except for the header,
 * which goes to the import's own row, and journal entries, which `EntryPieces` takes first.
 * Counts, journal sums, countries and unread amounts gather along the way and are written after
 * the rows. The status changes in the last update; a failure before that removes what was stored.
 */
import { countryOf } from '../../../../contract/declarationHead.ts';
import type { ToldSection } from '../../../../contract/fileContents.ts';
import type { ImportRow, UnreadAmounts } from '../../../../contract/imports.ts';
import type { ImportStats, OnProgress, StepNews } from '../../../../contract/uploads.ts';
import { getDatabase, type Value } from '../../../config/database.ts';
import { messageOf } from '../../../utils/errors.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { addFirmOfFile } from '../../firms/firms.ts';
import { removeRows } from '../importDeletion.ts';
import { EntryPieces, type Piece } from '../../books/journal/entryPieces.ts';
import { storeBillingCountries, type BillingCountries } from '../../books/billingCountries.ts';
import type { JournalLine } from '../../books/figures.ts';
import { JournalSums } from '../../books/journal/journalSums.ts';
import { storeJournalTotals } from '../../books/journal/journalTotals.ts';
import { xmlBytes } from '../../../base/files/pdfXmlExtractor.ts';
import { ElementReader } from './elements.ts';
import { header, otherCountry } from './header.ts';
import { withLetters } from './letters.ts';
import { refuseLongLists } from './longLists.ts';
import {
  accounts,
  customers,
  journal,
  journalLine,
  payments,
  purchases,
  sales,
  suppliers,
  taxes,
} from './mappings.ts';
import { absentRow, columnsOf, RecordReader, type Mapping, type Row } from './records.ts';
import { storingRows, type RowStore } from './rowStore.ts';
import { importSteps } from './steps.ts';

/**
 * Keys are paths below the root element. The empty key is the root itself, which gets no section
 * name, so the header brings no step news. The callbacks below compare these same strings, so a
 * changed key must change there too.
 */
const sections = {
  '': header,
  'MasterFiles/GeneralLedgerAccounts': accounts,
  'MasterFiles/Customers': customers,
  'MasterFiles/Suppliers': suppliers,
  'MasterFiles/TaxTable': taxes,
  GeneralLedgerEntries: journal,
  'SourceDocuments/SalesInvoices': sales,
  'SourceDocuments/PurchaseInvoices': purchases,
  'SourceDocuments/Payments': payments,
};

/**
 * Stores an audit file (XML, or a PDF form with the XML attached) under its import's row, which goes
 * from "processing" to "imported" only when everything is stored.
 */
export async function importSaftData(
  filePath: string,
  importId: number,
  onProgress: OnProgress = () => undefined,
): Promise<ImportStats> {
  onProgress('parse_xml', 'Citire fișier XML...');
  const db = getDatabase();
  return db.manyWrites(async () => {
    try {
      const { company, counts, sums, countries, missing, unread } = await storingRows(db, importId, (rows) =>
        storeSections(rows, importId, filePath, onProgress),
      );
      await storeJournalTotals(importId, sums);
      await storeBillingCountries(importId, countries);
      await storeCompany(importId, company);
      await addFirm(importId, company);
      return await storeStats(importId, counts, {
        missing_sections: missing.join(),
        unread_amounts: unread.count > 0 ? JSON.stringify(unread) : null,
      });
    } catch (error) {
      // Runs before the error goes on, and a failure of its own is just logged, so the caller
      // hears why the import failed and not why the removal did.
      await removeStored(importId);
      throw error;
    }
  });
}

/** What was stored before the import failed; its own row is the caller's. */
async function removeStored(importId: number): Promise<void> {
  try {
    await removeRows(importId);
  } catch (error) {
    console.error('[Import Error]', messageOf(error));
  }
}

/**
 * Records of a real file take some 300 characters. Ten million empty ones fit into an upload, and their
 * checks would fill the memory that all users share.
 */
const shortestRecord = 100;
/**
 * A base allowance that keeps short files from being refused. After 1,000,000 bytes a file may
 * have 10,000 + 1,000,000 / 100 = 20,000 records, lines included.
 */
const fewRecords = 10_000;
const emptyRecords = 'Fișierul conține prea multe înregistrări goale. Exportați-l din nou.';

/** How many elements of each mapping the file has, and how many lines in them. */
type Counts = Map<Mapping, { records: number; lines: number }>;

/**
 * A mapping not met yet gets a new zero count that is not in the map; `store` puts it there before
 * adding to it.
 */
function countOf(counts: Counts, mapping: Mapping | undefined) {
  return (mapping && counts.get(mapping)) ?? { records: 0, lines: 0 };
}

/** Reads the file piece by piece and writes its rows as they come. */
async function storeSections(rows: RowStore, importId: number, filePath: string, onProgress: OnProgress) {
  const steps = importSteps(onProgress);
  const counts: Counts = new Map();
  const sums = new JournalSums();
  const countries: BillingCountries = new Map();
  const unread: UnreadAmounts = { count: 0, examples: [] };
  let company = absentRow(header);
  // Compared with `company` by identity: a header that is read brings a new array, so the two
  // differ until that row has been written.
  let toldCompany = company;

  const store = (mapping: Mapping, row: Row, lines: Row[]) => {
    rows.add(mapping, row, lines);
    const count = countOf(counts, mapping);
    counts.set(mapping, count);
    count.records += 1;
    count.lines += lines.length;
  };
  // Pieces that arrive together become one entry: the first gives the row and the date, and the
  // lines of all are joined. Pieces of 2, 1 and 4 lines count as one transaction with 7 lines.
  const entries = new EntryPieces<StoredPiece>((pieces) => {
    const [first] = pieces;
    if (!first || !journal.entries) return;
    const isWhole = pieces.length === 1;
    // Must come before `store`, because it changes the line rows in place.
    if (!isWhole) pieces.forEach(describeLines);
    store(journal.entries, first.row, isWhole ? first.rows : pieces.flatMap((piece) => piece.rows));
    sums.add(isWhole ? first.lines : pieces.flatMap(({ lines }) => lines), first.date);
  });

  const reader = new RecordReader(sections, {
    enter: steps.entered,
    leave(section, empty) {
      // Comes before the counts are read, so that entries handed over at the end are in the number
      // the user is told.
      if (section === 'GeneralLedgerEntries') entries.end();
      steps.left(section, empty ? null : contentsOf(section, counts));
    },
    unreadAmount(place, text) {
      unread.count += 1;
      // The count goes on after five examples, and long texts are cut, so the JSON on the import's
      // row stays short.
      if (unread.examples.length < 5) unread.examples.push({ place, text: text.slice(0, 50) });
    },
    record(mapping, row, lines) {
      if (mapping === header) {
        // `elements` is declared further down, but this runs no earlier than its first `write`,
        // when it exists.
        const foreign = otherCountry(countryOf(String(valuesOf(header, row).country), elements.rootTag));
        if (foreign) throw new Error(foreign);
        company = row;
        return;
      }
      // Must come before the row is stored: the country stands behind the table's columns and has
      // to be cut off first.
      if (mapping.beside) noteCountry(countries, mapping, row);
      // The running number of records serves as the entry's place. Lines close before their entry,
      // so after 10 records an entry with 2 lines gets place 13.
      if (mapping === journal.entries) entries.add(pieceOf(reader.records, row, lines));
      else store(mapping, row, lines);
    },
  });
  const listed = () =>
    [accounts, customers, suppliers].reduce((sum, list) => sum + countOf(counts, list).records, 0);
  const elements = new ElementReader(reader);
  let length = 0;
  for await (const part of withLetters(xmlBytes(filePath))) {
    await rows.store(() => {
      elements.write(part);
      // Added before the check, so that a part's records are held against its own bytes too.
      length += part.length;
      if (reader.records > fewRecords + length / shortestRecord) throw new Error(emptyRecords);
      refuseLongLists(listed());
    });
    // Of an import that is cut off while it is read, this is all that tells what the next one replaces.
    if (toldCompany !== company) await storeCompany(importId, (toldCompany = company));
    await turnOfEventLoop();
  }
  elements.end();
  steps.finished();
  // An element that is there but empty is not missing, since `hasSeen` asks whether it was opened.
  const missing = Object.entries(pathsOfTold).flatMap(([section, path]) =>
    reader.hasSeen(path) ? [] : section,
  );
  return { company, counts, sums, countries, missing, unread };
}

/** Where the sections stand whose absence is noted. */
const pathsOfTold: Record<ToldSection, string> = {
  GeneralLedgerAccounts: 'MasterFiles/GeneralLedgerAccounts',
  GeneralLedgerEntries: 'GeneralLedgerEntries',
  SourceDocuments: 'SourceDocuments',
};

/**
 * Positions in a line's row, in the order of the names below: account 5, debit 10, credit 11, text
 * 9, and partners 8 and 7, supplier first. A column renamed in the mapping must be renamed here,
 * or `indexOf` gives -1.
 */
const [account = 0, debit = 0, credit = 0, textOfLine = 0, ...partnersOfLine] = [
  ...['account_id', 'debit_amount', 'credit_amount'],
  ...['description', 'supplier_id', 'customer_id'],
].map((name) => columnsOf(journalLine).indexOf(name));

/**
 * The same for an entry's row: 1, 2, 5 and 8, then partners 12 and 11. The journal's id is
 * inherited, and `RecordReader` fills it before handing the entry on.
 */
const [inJournal = 0, named = 0, dated = 0, described = 0, ...partnersOfEntry] = [
  ...['journal_id', 'transaction_id', 'transaction_date'],
  ...['description', 'supplier_id', 'customer_id'],
].map((name) => (journal.entries ? columnsOf(journal.entries).indexOf(name) : -1));

/** With the rows that it is stored as. */
interface StoredPiece extends Piece {
  row: Row;
  rows: Row[];
}

/**
 * Keeps `row` and `rows` themselves, not copies, so later changes to a line's text reach what is
 * stored. Partners of lines form one flat list, two texts a line, blanks included.
 */
function pieceOf(place: number, row: Row, rows: Row[]): StoredPiece {
  const textAt = (column: number) => String(row[column] ?? '');
  return {
    place,
    journal: textAt(inJournal),
    name: textAt(named),
    date: textAt(dated),
    description: textAt(described),
    partners: partnersOfEntry.map(textAt),
    partnersOfLines: rows.flatMap((line) => partnersOfLine.map((column) => String(line[column] ?? ''))),
    lines: rows.map(amountsOf),
    row,
    rows,
  };
}

/** Of an entry in pieces no text but the first one's is stored: lines without one keep that of their piece. */
function describeLines({ row, rows }: StoredPiece): void {
  const text = row[described];
  // An empty text or a lone "-" counts as none. In a piece described as "Chirie", lines "-" and
  // "Taxe" become "Chirie" and "Taxe".
  for (const line of rows) if (text && /^-?$/.test(String(line[textOfLine]))) line[textOfLine] = text;
}

/** Takes the country of an invoice's address off its row. */
function noteCountry(countries: BillingCountries, mapping: Mapping, row: Row): void {
  // `splice` shortens the row to its table's columns and returns what stood behind them. A later
  // invoice with another foreign country replaces the earlier one for the same partner.
  const [country] = row.splice(columnsOf(mapping).length);
  if (country && country !== 'RO') countries.set(String(row[billedTo]), String(country));
}

/**
 * Used for purchases as well: `supplier_id` stands there at the same position, 2, so both mappings
 * must keep the partner right after the invoice number.
 */
const billedTo = columnsOf(sales).indexOf('customer_id');

function amountsOf(line: Row): JournalLine {
  return { account: String(line[account]), debit: Number(line[debit]), credit: Number(line[credit]) };
}

/** What the user is told of a section once it has been read. */
function contentsOf(section: string, counts: Counts): StepNews | null {
  if (section === 'GeneralLedgerEntries') {
    const { records, lines } = countOf(counts, journal.entries);
    return { transactions: records, lines };
  }
  if (!section.endsWith('Invoices')) return null;
  const { records, lines } = countOf(counts, section.endsWith('/SalesInvoices') ? sales : purchases);
  // Invoices are told from 1,001 on; with 1,000 or fewer the step has no numbers.
  return records > 1000 ? { invoices: records, lines } : null;
}

/** The company and period of the file, on the import's own row. */
async function storeCompany(importId: number, row: Row): Promise<void> {
  // `import_id` is not filled in this row, and `country` serves just the check while reading.
  // Column names come from the mapping, and names and values keep the same order, so each
  // placeholder meets its value.
  const { import_id, country, ...columns } = valuesOf(header, row);
  const assignments = Object.keys(columns).map((name) => `${name} = ?`);
  await getDatabase().run(`UPDATE imports SET ${assignments.join(', ')} WHERE id = ?`, [
    ...Object.values(columns),
    importId,
  ]);
}

/** The company joins its user's firms. */
async function addFirm(importId: number, row: Row): Promise<void> {
  const { cui, company_name } = valuesOf(header, row);
  const owner = await getDatabase().get<{ user_id: number }>('SELECT user_id FROM imports WHERE id = ?', [
    importId,
  ]);
  if (owner) await addFirmOfFile(owner.user_id, String(cui), String(company_name));
}

/**
 * Pairs names and values by position; a value that is absent becomes null.
 */
function valuesOf(mapping: Mapping, row: Row): Record<string, Value> {
  return Object.fromEntries(columnsOf(mapping).map((name, i) => [name, row[i] ?? null]));
}

async function storeStats(
  importId: number,
  counts: Counts,
  { missing_sections, unread_amounts }: Pick<ImportRow, 'missing_sections' | 'unread_amounts'>,
): Promise<ImportStats> {
  const total = (mapping: Mapping | undefined) => countOf(counts, mapping).records;
  const stats = {
    totalAccounts: total(accounts),
    totalJournalEntries: total(journal.entries),
    totalInvoices: total(purchases) + total(sales),
    totalPayments: total(payments),
  };
  // The order of `stats` must match the first four placeholders. With 40 purchases and 60 sales,
  // `total_invoices` gets 100 and `total_sales_invoices` 60. The status changes in the same
  // statement, so it never shows without its totals.
  await getDatabase().run(
    `UPDATE imports SET total_accounts = ?, total_journal_entries = ?, total_invoices = ?, total_payments = ?,
       total_sales_invoices = ?, missing_sections = ?, unread_amounts = ?, status = 'imported' WHERE id = ?`,
    [...Object.values(stats), total(sales), missing_sections, unread_amounts, importId],
  );
  return stats;
}
