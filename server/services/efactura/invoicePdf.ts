/*
 * Finds an archived e-invoice and draws it as a PDF. loadInvoiceDetail goes from the database row
 * to the archived XML to the parsed content, and turns failures into refusals that the user can
 * read. generateInvoicePdf takes such content and draws head, parties, lines, totals and notes in
 * that order. The steps share the document's vertical position: parties set it, the table moves it
 * on, and totals and notes start from it. The document is returned open, so the caller has to end
 * it.
 */
import type PDFDocument from 'pdfkit';
import { romanianDate, withShownDays } from '../../../contract/calendar.ts';
import { typedCui } from '../../../contract/companyCodes.ts';
import type { EfacturaRow, InvoiceContent, InvoiceParty } from '../../../contract/efactura.ts';
import {
  drawTable,
  ensureSpace,
  fittingSize,
  fmt,
  linesOf,
  openPdf,
  paragraph,
  type Pdf,
  pdfPalette,
  type TableCell,
  type TableColumn,
  trunc,
  write,
} from '../../base/documents/pdf.ts';
import { getDatabase } from '../../config/database.ts';
import { round2 } from '../../utils/money.ts';
import { Refusal } from '../../utils/refusal.ts';
import { readInvoiceXml } from './efacturaArchive.ts';
import { parseUblInvoiceFull } from './ublInvoice.ts';

export type StoredInvoice = EfacturaRow & {
  user_id: number;
  id_solicitare: string;
  file_path: string | null;
};

/** An invoice of the user's archive, by its row or by its number, where `cui` is the synchronised company. */
export async function loadInvoiceDetail(
  userId: number,
  wanted: { id?: number; cui?: string; numar?: string },
): Promise<{ row: StoredInvoice & { duplicate: boolean }; detaliu: InvoiceContent }> {
  // At most two rows come back; the second only tells that the number is not unique.
  const [row, another] = await findInvoices(userId, wanted);
  if (!row) {
    throw new Refusal(404, 'Factura nu există în arhiva SPV a acestui cont (verifică numărul și CUI-ul).');
  }
  // The catch covers parsing alone: when reading the archive fails, that error reaches the caller
  // with its own message.
  const detaliu = await parseUblInvoiceFull(await readInvoiceXml(row.file_path)).catch(() => null);
  if (!detaliu) throw new Refusal(404, 'XML-ul nu a putut fi interpretat ca factură UBL.');
  return { row: { ...row, duplicate: another !== undefined }, detaliu };
}

/** The newest of a number first: it may have been given every year. */
function findInvoices(userId: number, { id, cui, numar }: { id?: number; cui?: string; numar?: string }) {
  const db = getDatabase();
  // An id wins over a number; without one, or with 0, the search goes by number.
  if (id) {
    return db.all<StoredInvoice>('SELECT * FROM efactura_invoices WHERE id = ? AND user_id = ?', [
      id,
      userId,
    ]);
  }
  // A blank number finds nothing, which the caller reports as a missing invoice.
  const number = numar?.trim();
  if (!number) return [];
  // Two rows are enough to notice a duplicate. A company code that typedCui does not recognise is
  // searched as it was typed.
  return db.all<StoredInvoice>(
    `SELECT * FROM efactura_invoices WHERE user_id = ? AND invoice_number = ? ${cui ? 'AND cif = ?' : ''}
     ORDER BY issue_date DESC, id DESC LIMIT 2`,
    [userId, number, ...(cui ? [typedCui(cui) ?? cui] : [])],
  );
}

/** An e-invoice to be read and passed on. `directie` as the archive has it. */
export async function generateInvoicePdf(
  content: InvoiceContent,
  { directie }: { directie?: string } = {},
): Promise<InstanceType<typeof PDFDocument>> {
  // Shortening reaches only the texts directly on an object, so the parties and VAT parts need
  // their own call. The lines are left out here and shortened one at a time in rowsOf.
  const invoice = {
    ...shortened(content),
    furnizor: shortened(content.furnizor),
    client: shortened(content.client),
    tva: content.tva.map((part) => shortened(part)),
  };
  // The top margin of 100 keeps the content of each page below the head, a band 78 high.
  const pdf = await openPdf({
    title: `${invoice.tip} ${invoice.numar}`,
    margins: { top: 100, bottom: 58, side: 46 },
    end: 722,
    footer: {
      cells: () => [{ text: informative(), align: 'center', share: 1 }],
      rule: 800,
      gap: 8,
      style: { face: 'Italic', size: 7.5, colour: pdfPalette.gray500 },
    },
  });
  // The first page exists before the listener is attached, so its head is drawn by hand; the
  // listener serves the pages that come later.
  drawHead(pdf, invoice, directie);
  pdf.doc.on('pageAdded', () => drawHead(pdf, invoice, directie));
  drawParties(pdf, invoice);
  // Has to be awaited: the totals go below the last row, wherever that ends.
  await drawLines(pdf, invoice);
  drawTotals(pdf, invoice);
  // Taken from the original content, because the copy is already cut to 5,000 letters and notes
  // may have 10,000.
  if (content.note) {
    pdf.doc.y += 12;
    paragraph(pdf, `Note: ${trunc(content.note, longestNotes)}`, { ...muted, face: 'Italic', size: 8 });
  }
  return pdf.doc;
}

/** The tax authority takes up to twenty notes of 300 letters each. */
const longestNotes = 10_000;

/** An invoice may hold texts of megabytes, and a long word is measured once for each line that it takes. */
function shortened<Part extends object>(part: Part): Part {
  // Reads each field once and leaves the caller's object unchanged; numbers, lists and nested
  // objects are carried over as they are.
  const copy = { ...part };
  const texts = Object.entries(copy).flatMap(([name, value]) =>
    typeof value === 'string' ? [[name, trunc(value, 5000)] as const] : [],
  );
  return { ...copy, ...Object.fromEntries(texts) };
}

const muted = { size: 8.5, colour: pdfPalette.gray500 };

function informative(): string {
  const today = withShownDays(romanianDate());
  return `Document informativ generat din XML-ul e-Factura (SPV) prin Corvanta · ${today}`;
}

function drawHead(pdf: Pdf, invoice: InvoiceContent, directie = ''): void {
  const { doc, left, width } = pdf;
  const half = width / 2;
  const white = { colour: '#ffffff' };
  doc.rect(0, 0, doc.page.width, 78).fill(pdfPalette.primary);
  // Whatever is not "Factură" is headed as a credit note.
  const title = invoice.tip === 'Factură' ? 'FACTURĂ' : 'NOTĂ DE CREDIT (STORNO)';
  write(pdf, title, left, 18, { ...white, face: 'Bold', size: fittingSize(pdf, title, 19, half + 40) });
  write(pdf, `Seria/Nr. ${invoice.numar}`, left, 46, { ...white, size: 10.5, width: half });
  // A direction other than these two, or none, leaves just "e-Factura (SPV)".
  const ways: Record<string, string> = { emisa: 'emisă prin ', primita: 'primită prin ' };
  const due = invoice.data_scadentei && `   ·   Scadență: ${withShownDays(invoice.data_scadentei)}`;
  const facts = [
    `${ways[directie] ?? ''}e-Factura (SPV)`,
    `Emitere: ${withShownDays(invoice.data_emiterii) || '—'}${due}`,
  ];
  for (const [place, fact] of facts.entries()) {
    write(pdf, fact, left + half, 24 + place * 14, { ...white, size: 9, align: 'right', width: half });
  }
}

function drawParties(pdf: Pdf, { furnizor, client, iban, moneda }: InvoiceContent): void {
  const gap = 14;
  const width = (pdf.width - gap) / 2;
  drawParty(pdf, 'FURNIZOR', furnizor, pdf.left, width);
  drawParty(pdf, 'CLIENT', client, pdf.left + width + gap, width);
  // The boxes are drawn at fixed places and end at 106 + 86 = 192, so the text below them starts
  // 12 further down.
  pdf.doc.y = 204;
  const account = iban && `Cont (IBAN) furnizor: ${iban}   ·   `;
  paragraph(pdf, `${account}Moneda: ${moneda}`, { ...muted, after: 7 });
}

function drawParty(pdf: Pdf, role: string, party: InvoiceParty, x: number, width: number): void {
  const top = 106;
  const inner = width - 24;
  pdf.doc.lineWidth(0.8).roundedRect(x, top, width, 86, 6).stroke(pdfPalette.gray200);
  write(pdf, role, x + 12, top + 9, { face: 'Bold', size: 8, colour: pdfPalette.primary });
  // The country is shown only for a party abroad, and only after an address: without one the whole
  // line stays empty.
  const country = party.tara && party.tara !== 'RO' ? ` (${party.tara})` : '';
  const address = party.adresa && `${party.adresa}${country}`;
  // Two lines of 10.5 take about 24, from 22 to 46 within the box, which leaves the CIF its place
  // at 50.
  twoLines(pdf, party.nume || '—', x + 12, top + 22, { face: 'Bold' as const, size: 10.5, width: inner });
  write(pdf, `CIF: ${party.cif || '—'}`, x + 12, top + 50, { ...muted, width: inner });
  twoLines(pdf, address, x + 12, top + 62, { ...muted, size: 8, width: inner });
}

/** What is left of a long text ends with "…". */
function twoLines(
  pdf: Pdf,
  text: string,
  x: number,
  y: number,
  style: { size: number; width: number; face?: 'Bold' },
): void {
  // Everything after the first line is joined into one second line, so that a long text cannot run
  // down over what is below it.
  const [first = '', ...rest] = linesOf(pdf, text, style);
  write(pdf, first, x, y, style);
  write(pdf, rest.join(' '), x, y + style.size * 1.15, style);
}

/**
 * The cells that rowsOf yields must keep this order.
 */
const lineColumns: TableColumn[] = [
  { header: '#', width: 26, align: 'right' },
  { header: 'Denumire produs / serviciu', wrap: true, style: { face: 'Bold' } },
  { header: 'Cant.', width: 58, align: 'right' },
  { header: 'UM', width: 36 },
  { header: 'Preț unitar', width: 70, align: 'right' },
  { header: 'TVA%', width: 40, align: 'right' },
  { header: 'Valoare', width: 76, align: 'right' },
];

async function drawLines(pdf: Pdf, { linii }: InvoiceContent): Promise<void> {
  await drawTable(pdf, { columns: lineColumns, rows: rowsOf(linii), size: 8.5, padding: [4, 4] });
}

/** Each is written when the table gets to it: an invoice may have tens of thousands. */
function* rowsOf(lines: InvoiceContent['linii']): Generator<TableCell[]> {
  for (const [index, line] of lines.entries()) {
    // Shortened here, when its turn comes, so that a long invoice is not copied as a whole
    // beforehand.
    const { denumire, descriere, cantitate, um, pret_unitar, cota_tva, valoare } = shortened(line);
    // A description that repeats the name is left out. A missing VAT rate becomes a dash, while a
    // rate of 0 is shown as 0.
    yield [
      index + 1,
      {
        text: denumire || '—',
        under:
          descriere && descriere !== denumire
            ? { text: trunc(descriere, 220), face: 'Normal' as const, size: 7.5, colour: pdfPalette.gray500 }
            : undefined,
      },
      decimals(cantitate),
      um,
      prices.format(pret_unitar),
      cota_tva === null ? '—' : decimals(cota_tva),
      fmt(valoare),
    ];
  }
}

/** The VAT by rate on the left, beside the box with the totals. */
function drawTotals(pdf: Pdf, invoice: InvoiceContent): void {
  const { doc, left, width } = pdf;
  const box = 230;
  // The lines are needed before anything is drawn, as their number helps to decide the height.
  const vat = vatLines(pdf, invoice, width - box - 20);
  const totals = totalLines(invoice);
  const height = totals.length * 15 + 34;
  // Keeps the VAT list and the box together on one page. Six totals need 6 × 15 + 34 = 124, plus
  // the gap of 10. The position is read only afterwards, since this may start a new page.
  ensureSpace(pdf, Math.max(height, vat.length * 12 + 16) + 10);
  const top = doc.y + 10;

  if (vat.length > 0) write(pdf, 'Defalcare TVA', left, top, { face: 'Bold', size: 8.5 });
  for (const [place, line] of vat.entries()) write(pdf, line, left, top + 14 + place * 12, muted);

  const x = left + width - box;
  const amount = (value: number) => `${fmt(value)} ${invoice.moneda}`;
  doc.lineWidth(0.8).roundedRect(x, top, box, height, 6).stroke(pdfPalette.gray200);
  for (const [place, [label, value]] of totals.entries()) {
    const y = top + 7 + place * 15;
    write(pdf, label, x + 12, y, { size: 9, colour: pdfPalette.gray500 });
    write(pdf, amount(value), x + 100, y, { size: 9, align: 'right', width: box - 112 });
  }
  const rule = top + totals.length * 15 + 8;
  doc
    .lineWidth(0.5)
    .moveTo(x + 12, rule)
    .lineTo(x + box - 12, rule)
    .stroke(pdfPalette.gray200);
  // The total stands in for a missing amount to pay only where there is no advance: 100 with an
  // advance of 100 shows 0,00, and 100 without one shows 100,00.
  const { de_plata, avans, total } = invoice.totaluri;
  const due = { face: 'Bold' as const, size: 11, colour: pdfPalette.primary };
  write(pdf, 'TOTAL DE PLATĂ', x + 12, rule + 6, due);
  // An invoice that an advance has paid leaves nothing to pay.
  write(pdf, amount(de_plata || (avans ? 0 : total)), x + 114, rule + 6, {
    ...due,
    align: 'right',
    width: box - 126,
  });
  // Moves below the taller of the two columns, so that the notes overlap neither.
  doc.y = top + Math.max(height, vat.length * 12 + 14);
}

const mostRates = 6;

function vatLines(pdf: Pdf, { tva }: InvoiceContent, width: number): string[] {
  // Each rate gives one line, and a second one with the start of its exemption reason. With the
  // closing ellipsis that makes 13 lines at most, which bounds the height that drawTotals asks
  // for.
  const lines = tva.slice(0, mostRates).flatMap(({ cota, baza, tva, scutire }) => {
    const [reason = '', ...more] = scutire ? linesOf(pdf, scutire, { ...muted, width }) : [];
    return [
      `Cota ${decimals(cota)}%: bază ${fmt(baza)} · TVA ${fmt(tva)}`,
      ...(reason ? [more.length > 0 ? `${reason} …` : reason] : []),
    ];
  });
  return tva.length > mostRates ? [...lines, '…'] : lines;
}

/** They add up to what is to be paid: discounts and charges on the whole invoice are part of its base. */
function totalLines({ totaluri }: InvoiceContent): [string, number][] {
  const { valoare_linii, baza, tva, reduceri, avans } = totaluri;
  // The charges are worked out from the rest: 1.270 − 1.320 + 90 = 40. Rounding removes the tiny
  // remainders of decimal arithmetic, which would otherwise show up as a charge of 0,00. Without a
  // base there are none, and the value of the lines takes its place below.
  const charges = baza ? round2(baza - valoare_linii + reduceri) : 0;
  const lines: [string, number][] = [
    ...(reduceri || charges ? [['Valoare linii', valoare_linii] satisfies [string, number]] : []),
    ['Reduceri', -reduceri],
    ['Taxe suplimentare', charges],
    ['Valoare fără TVA', baza || valoare_linii],
    ['TVA', tva],
    ['Avans plătit', -avans],
  ];
  // These stay even at zero, but the first is only in the list when discounts or charges make it
  // differ from the base.
  const always = ['Valoare linii', 'Valoare fără TVA', 'TVA'];
  return lines.filter(([label, value]) => value !== 0 || always.includes(label));
}

/** With as many decimals as the invoice has. */
const written = { maximumFractionDigits: 8, useGrouping: 'always' } as const;
/**
 * Prices have at least two decimals, as in 12,00, and keep up to eight, as in 0,0375; quantities
 * and rates have none that they do not need.
 */
const prices = new Intl.NumberFormat('ro-RO', { ...written, minimumFractionDigits: 2 });
/**
 * The format of an Intl.NumberFormat is bound to it, so it can be taken off and called alone.
 */
const { format: decimals } = new Intl.NumberFormat('ro-RO', written);
