/*
 * Imports an audit file as a stream: pieces of text go through ElementReader to RecordReader,
 * whose finished records are counted and gathered in the row writer. Between pieces, full batches
 * go to the database. The header's row is held back and, once all the rest is stored, written onto
 * the import's own row, followed by the totals and the status. An error anywhere on the way ends
 * the import before that last update.
 */
import { open } from 'node:fs/promises';
import type { ImportStats, OnProgress } from '../../../contract/uploads.ts';
import { getDatabase, type Database, type Value } from '../../config/database.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { xmlFileText } from '../../utils/xmlFile.ts';
import { addFirmOfFile } from '../firms.ts';
import { storeJournalTotals } from '../journalTotals.ts';
import { extractXmlFromPdf } from '../pdfXmlExtractor.ts';
import { ElementReader } from './elements.ts';
import { header } from './header.ts';
import { accounts, customers, journal, payments, purchases, sales, suppliers, taxes } from './mappings.ts';
import { columnsOf, RecordReader, type Mapping, type Row } from './records.ts';
import { rowWriter } from './rowWriter.ts';
import { importSteps } from './steps.ts';

/**
 * contentsOf compares section names with some of these keys literally, so a key changed here must
 * be changed there too.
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
 * Stores an audit file (XML, or a PDF form with the XML attached) under its import's row, reading it
 * piece by piece. The row goes from "processing" to "imported" only when everything is stored.
 */
export async function importSaftData(
  filePath: string,
  importId: number,
  onProgress: OnProgress = () => undefined,
): Promise<ImportStats> {
  onProgress('parse_xml', 'Citire fișier XML...');
  const db = getDatabase();
  const rows = rowWriter(db, importId);
  const steps = importSteps(onProgress);
  // Kept apart from the row writer, whose own count starts again from zero at each write.
  const counts = new Map<Mapping, { records: number; lines: number }>();
  let headerRow: Row | null = null;

  const elements = new ElementReader(
    new RecordReader(sections, {
      enter: steps.entered,
      leave: (section, empty) => steps.left(section, empty ? null : contentsOf(section, counts)),
      record(mapping, row, lines) {
        // The header is checked as soon as it is read, so a foreign file stops the reading there.
        // Its row skips the writer because it updates an existing row instead of adding one.
        if (mapping === header) {
          refuseOtherCountries(row, elements.rootTag);
          headerRow = row;
          return;
        }
        rows.add(mapping, row, lines);
        const count = counts.get(mapping) ?? { records: 0, lines: 0 };
        counts.set(mapping, { records: count.records + 1, lines: count.lines + lines.length });
      },
    }),
  );
  for await (const piece of auditFileText(filePath)) {
    elements.write(piece);
    // Records arrive in synchronous callbacks that cannot wait for the database, so the write
    // happens here, and a batch may exceed the limit by what one piece brought.
    if (rows.count >= rowsPerWrite) await rows.write();
  }
  // Throws if the document is cut short, before the last rows are written.
  elements.end();
  // Stores the remainder below the limit. It must precede storeJournalTotals, which gets no rows,
  // just the database and the import's id.
  await rows.write();
  steps.finished();
  await storeJournalTotals(db, importId);

  const total = (mapping: Mapping | undefined) => (mapping && counts.get(mapping)?.records) ?? 0;
  // The order of these keys matters: Object.values passes them to the placeholders of the UPDATE
  // below.
  const stats: ImportStats = {
    totalAccounts: total(accounts),
    totalJournalEntries: total(journal.entries),
    totalInvoices: total(purchases) + total(sales),
    totalPayments: total(payments),
  };
  if (headerRow) await storeHeader(db, importId, headerRow);
  await db.run(
    `UPDATE imports SET total_accounts = ?, total_journal_entries = ?, total_invoices = ?, total_payments = ?,
       status = 'imported' WHERE id = ?`,
    [...Object.values(stats), importId],
  );
  return stats;
}

/**
 * Lines count as well: 500 invoices of three lines each make 2000.
 */
const rowsPerWrite = 2000;

/** What the user is told of a section once it has been read. */
function contentsOf(
  section: string,
  counts: Map<Mapping, { records: number; lines: number }>,
): string | null {
  if (section === 'GeneralLedgerEntries') {
    const { records = 0, lines = 0 } = (journal.entries && counts.get(journal.entries)) ?? {};
    return `${records} tranzacții, ${lines} linii`;
  }
  const invoices = { 'SourceDocuments/PurchaseInvoices': purchases, 'SourceDocuments/SalesInvoices': sales };
  const mapping = new Map(Object.entries(invoices)).get(section);
  const { records = 0, lines = 0 } = (mapping && counts.get(mapping)) ?? {};
  // Smaller sections are not worth a message: 1000 invoices give null, 1001 give the text.
  return records > 1000 ? `${records} facturi, ${lines} linii` : null;
}

/** The company and period of the file, on the import's own row; the company joins its user's firms. */
async function storeHeader(db: Database, importId: number, row: Row): Promise<void> {
  // import_id and country are left out of the update; the country served for the refusal alone.
  // The other names go into the SQL as they are, so each must be a column of imports, while the
  // values are bound.
  const { import_id, country, ...columns } = namedValues(header, row);
  const assignments = Object.keys(columns).map((name) => `${name} = ?`);
  await db.run(`UPDATE imports SET ${assignments.join(', ')} WHERE id = ?`, [
    ...Object.values(columns),
    importId,
  ]);
  const owner = await db.get<{ user_id: number }>('SELECT user_id FROM imports WHERE id = ?', [importId]);
  if (owner) await addFirmOfFile(owner.user_id, String(columns.cui), String(columns.company_name));
}

/**
 * Pairs names and values by position, so the row must keep the order of columnsOf; a value not
 * given becomes null.
 */
function namedValues(mapping: Mapping, row: Row): Record<string, Value> {
  return Object.fromEntries(columnsOf(mapping).map((name, i) => [name, row[i] ?? null]));
}

/** The other countries that have a standard audit file name themselves in its header or its namespace. */
function refuseOtherCountries(row: Row, rootTag: string): void {
  // The lookahead takes two letters only if no third follows: "StandardAuditFile-Tax:PL" gives PL,
  // "StandardAuditFile-Tax:Financial" gives nothing.
  const [, ofNamespace = ''] = /StandardAuditFile-Tax[\w-]*:([A-Z]{2})(?![a-z])/i.exec(rootTag) ?? [];
  // The header's country goes before the namespace's. A file that names neither is accepted.
  const country = String(namedValues(header, row).country || ofNamespace).toUpperCase();
  if (country !== '' && !country.startsWith('RO')) {
    throw new Error(`Fișierul SAF-T este întocmit pentru altă țară (${country}), nu este o declarație D406`);
  }
}

async function* auditFileText(filePath: string): AsyncGenerator<string> {
  const file = await open(filePath, 'r');
  const start = Buffer.alloc(4);
  try {
    await file.read(start, 0, 4, 0);
  } finally {
    await file.close();
  }
  // The content decides, not the file's extension. In latin1 each byte is one character, so this
  // compares the bytes exactly.
  if (start.toString('latin1') !== '%PDF') {
    yield* xmlFileText(filePath);
    return;
  }
  // Here the whole text is in memory at once; slicing it lets batches be written and other work
  // run in between. A slice may end inside a tag, since ElementReader keeps the unread rest.
  const xml = extractXmlFromPdf(filePath);
  for (let at = 0; at < xml.length; at += pieceOfText) {
    yield xml.slice(at, at + pieceOfText);
    await turnOfEventLoop();
  }
}

/**
 * Counted in characters: a text of 600,000 comes in three pieces, the last of 75,712.
 */
const pieceOfText = 256 * 1024;
