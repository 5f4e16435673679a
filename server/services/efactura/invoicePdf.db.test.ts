/*
 * Checks invoice lookup and PDF drawing against a migrated database. One helper archives a zip and
 * inserts the row that points to it, so that a lookup goes from row to file to parsed XML. The
 * other parses XML, draws it and gives back the texts recorded for each page, which the tests
 * compare by presence, order or count. Both lookup tests store their rows under a user of their
 * own, since the database is shared.
 */
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { eInvoiceFile, eInvoiceXml } from '../../../test/fixtures/eInvoices/index.ts';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { zipArchive } from '../../base/documents/zip.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { archiveMessage } from './efacturaArchive.ts';
import { generateInvoicePdf, loadInvoiceDetail } from './invoicePdf.ts';
import { parseUblInvoiceFull } from './ublInvoice.ts';

const db = getDatabase();
beforeAll(migrate);
afterEach(() => vi.restoreAllMocks());

async function archived(userId: number, anafId: string, files: Record<string, string>, date = '2026-02-12') {
  const entries = Object.entries(files).map(([name, content]) => ({ name, content }));
  const file = await archiveMessage(userId, anafId, await buffer(zipArchive(entries)));
  // Number and company are fixed whatever the XML says, so rows of one user are duplicates of each
  // other and a test can tell the row's number from the one in the file.
  const { lastInsertRowid } = await db.run(
    `INSERT INTO efactura_invoices (user_id, cif, anaf_id, directie, invoice_number, issue_date, file_path)
     VALUES (?, '57120345', ?, 'primita', 'FV 0001', ?, ?)`,
    [userId, anafId, date, file],
  );
  return lastInsertRowid;
}

it('finds an invoice by its row, or the newest one of a number', async () => {
  const userId = await createUser(db);
  const newest = await archived(userId, '71', { '71.xml': eInvoiceXml({}) }, '2026-02-12');
  const older = await archived(userId, '72', { '72.xml': eInvoiceFile('discounts') }, '2025-02-12');
  const found = async (wanted: Parameters<typeof loadInvoiceDetail>[1]) => {
    const { row, detaliu } = await loadInvoiceDetail(userId, wanted);
    return [row.id, row.duplicate, detaliu.numar];
  };
  // By id just one row can match, so it is no duplicate although another row has its number.
  expect(await found({ id: older })).toEqual([older, false, 'LIB 0001842']);
  // The newest was inserted first and has the lower id, so it is the issue date that decides.
  // Spaces around the number and the RO prefix must not matter.
  expect(await found({ numar: ' FV 0001 ', cui: 'RO 57120345' })).toEqual([newest, true, 'FV 0001']);
});

it('says why an invoice cannot be shown', async () => {
  const userId = await createUser(db);
  const missing = 'Factura nu există în arhiva SPV a acestui cont (verifică numărul și CUI-ul).';
  await expect(loadInvoiceDetail(userId, { numar: 'FV 0001' })).rejects.toThrow(missing);
  const id = await archived(userId, '81', { 'semnatura_81.xml': '<Signature/>' });
  await expect(loadInvoiceDetail(userId, { id })).rejects.toThrow('Arhiva nu conține XML-ul facturii.');
  // Another user's invoice gets the same answer as one that does not exist.
  await expect(loadInvoiceDetail(await createUser(db), { id })).rejects.toThrow(missing);
  const other = await archived(userId, '82', { '82.xml': '<header/>' });
  await expect(loadInvoiceDetail(userId, { id: other })).rejects.toThrow('nu a putut fi interpretat');
});

/** The texts of each page. */
async function drawn(xml: string, directie: string) {
  // Has to watch before the document is opened, or the first texts would be missed.
  const pdfs = watchPdfs();
  const invoice = await parseUblInvoiceFull(xml);
  if (!invoice) throw new Error('No invoice');
  const document = await generateInvoicePdf(invoice, { directie });
  // The generator hands over an open document; without this the stream would not finish and the
  // next line would wait forever.
  document.end();
  await buffer(document);
  return pdfs.pages();
}

it('draws totals that add up, and prices with the decimals that they have', async () => {
  const [page = []] = await drawn(eInvoiceFile('discounts'), 'primita');
  // Relies on each amount being written straight after its label.
  const after = (label: string) => page[page.indexOf(label) + 1];
  expect(page).toEqual(
    expect.arrayContaining(['FACTURĂ', 'primită prin e-Factura (SPV)', '0,0375', '24.000']),
  );
  const labels = [
    'Valoare linii',
    'Reduceri',
    'Taxe suplimentare',
    'Valoare fără TVA',
    'TVA',
    'Avans plătit',
  ];
  // 1.320 − 90 + 40 = 1.270, and 1.270 + 211,50 − 500 = 981,50 to pay.
  expect(labels.map(after)).toEqual(
    ['1.320,00', '-90,00', '40,00', '1.270,00', '211,50', '-500,00'].map((amount) => `${amount} RON`),
  );
  expect(after('TOTAL DE PLATĂ')).toBe('981,50 RON');
});

it('heads every page of a long invoice, and names a credit note', async () => {
  const lines = Array.from({ length: 70 }, (_, i) => ({ name: `Reper ${i}`, amount: 1, rate: 21 }));
  const pages = await drawn(eInvoiceXml({ lines, isCreditNote: true }), 'emisa');
  // With a single page the loop below would prove nothing.
  expect(pages.length).toBeGreaterThan(1);
  for (const page of pages) {
    expect(page).toEqual(expect.arrayContaining(['NOTĂ DE CREDIT (STORNO)', 'Denumire produs / serviciu']));
  }
});

it('draws 5,000 letters of a text', async () => {
  const pages = await drawn(eInvoiceXml({ lines: [{ name: 'W'.repeat(6000), amount: 1, rate: 21 }] }), '');
  // A long word is broken over lines and pages, so the pieces are joined before counting; the
  // ellipsis is the 5,000th letter.
  expect(pages.flat().join('').replace(/[^W…]/g, '')).toBe(`${'W'.repeat(4999)}…`);
});

it.each([
  ['all notes that an invoice may have', 20, 300, 6000],
  ['the start of an endless note', 1, 1_000_000, 10_000],
])('draws %s', async (_what, count, length, letters) => {
  const notes = `<cbc:Note>${'W'.repeat(length)}</cbc:Note>`.repeat(count);
  // "$&" puts the matched tag back, so the notes land right before it.
  const pages = await drawn(eInvoiceXml({}).replace('<cbc:InvoiceTypeCode>', `${notes}$&`), '');
  expect(pages.flat().join('').match(/[W…]/g)).toHaveLength(letters);
});

it('writes the lines of a long invoice as the document gets to them, and lets others have their turn', async () => {
  const invoice = await parseUblInvoiceFull(eInvoiceFile('discounts'));
  const [line] = invoice?.linii ?? [];
  if (!invoice || !line) throw new Error('No invoice');
  let written = 0;
  const counted = () => ({
    ...line,
    // Copying a line reads this once, so the count tells how many lines have been written so far.
    get valoare() {
      written += 1;
      return 1;
    },
  });
  const seen = new Set<number>();
  // The timer only fires when drawing gives up its turn: many different counts mean many pauses.
  const watch = setInterval(() => seen.add(written), 1);
  const document = await generateInvoicePdf({ ...invoice, linii: Array.from({ length: 2000 }, counted) });
  clearInterval(watch);
  document.end();
  expect(seen.size).toBeGreaterThan(5);
  expect(written).toBe(2000);
});
