/*
 * Lays out the D390 or D394 derived from an import as a PDF to read before filing. Both exported
 * functions first await the derived declaration, then open the document with its head, add their
 * sections, put the same note at the end and return the pdfkit document. The helpers share one Pdf
 * and write at its current height, so the order of the calls is the order on the page. Figures
 * come from the derived declaration; what is computed here is sums by type, counts and the order
 * of rows.
 */
import { counted } from '../../../../contract/counts.ts';
import type PDFDocument from 'pdfkit';
import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import { d394Types, TIP_OPERATIE_LABELS } from '../../../../contract/d394Form.ts';
import {
  declaredMonths,
  lengthOf,
  monthsText,
  type DeclaredPeriod,
} from '../../../../contract/declaredMonths.ts';
import {
  d390Types,
  leftOutLabels,
  ownDaysUnknown,
  paidVatOf,
  partnersIn,
  TIP_LABELS,
  type D390FormData,
  type D394FormData,
  type DerivedD390,
  type DerivedD394,
} from '../../../../contract/generatedDeclarations.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import {
  closingNote,
  drawCounters,
  drawTable,
  ensureSpace,
  heading,
  hLine,
  houseFooter,
  openPdf,
  paragraph,
  type Pdf,
  pdfPalette,
  type TableCell,
  trunc,
  write,
} from '../../../base/documents/pdf.ts';
import { logoPdf } from '../../../base/documents/pdfBrand.ts';
import { romanianDate, withShownDays } from '../../../utils/clock.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { fmtWhole, sumOf } from '../../../utils/money.ts';
import { generateD390FromSaft } from './d390Generator.ts';
import { generateD394FromSaft } from './d394Generator.ts';

type Document = InstanceType<typeof PDFDocument>;

/** The D390 of an import to be read before it is filed. */
export async function generateD390Pdf(importId: number, form: D390FormData = {}): Promise<Document> {
  const { import: file, operations, rezumat } = await generateD390FromSaft(importId, form);
  const pdf = await openPreview('D390', 'DECLARAȚIE RECAPITULATIVĂ D390', file, form);
  // Without a name of the declarant his section is left out and the later ones move up: the
  // summary is 1 instead of 2, the details 2 instead of 3.
  const hasDeclarant = Boolean(form.nume_declar || form.prenume_declar);
  if (hasDeclarant) {
    heading(pdf, '1. Date declarant', 12);
    drawDeclarant(pdf, form);
  }
  heading(pdf, `${hasDeclarant ? 2 : 1}. Rezumat pe tipuri de operațiuni`, 12);
  await drawSummary(pdf, rezumat);
  heading(
    pdf,
    `${hasDeclarant ? 3 : 2}. Detaliu operațiuni (${counted(partnersIn(operations), 'partener', 'parteneri')})`,
    12,
  );
  if (operations.length === 0) {
    drawNone(pdf, 'Nu au fost identificate operațiuni intracomunitare în SAF-T.');
  }
  // The order of d390Types decides the order of the tables, not the order in which operations
  // come. A type without operations gets no table here, though the summary above still lists it.
  const byType = groupedBy(operations, ({ tip }) => tip);
  for (const tip of d390Types) {
    const ofType = byType.get(tip);
    if (!ofType) continue;
    drawTypeTitle(pdf, `${tip} — ${TIP_LABELS[tip]}`);
    // The subtotal is read from rezumat and not added up from the rows: for type T it is
    // rezumat.bazaT, the figure that the summary shows too. A missing code or name is dropped
    // before joining, so no dash is left hanging.
    await drawTable(pdf, {
      columns: [
        { header: '#', width: 36 },
        { header: 'ȚARA', width: 50 },
        { header: 'PARTENER (COD / DENUMIRE)' },
        { header: 'BAZĂ (RON)', width: 110, align: 'right', style: { face: 'Bold' } },
      ],
      rows: ofType.map(({ tara, codO, denO, baza }, index) => [
        index + 1,
        tara,
        trunc([codO, denO].filter(Boolean).join(' — '), 50),
        fmtWhole(baza),
      ]),
      totals: ['', '', `Subtotal ${tip}`, fmtWhole(rezumat[`baza${tip}`])],
      size: 8,
      repeatHead: false,
    });
  }
  closingNote(pdf, onlyAGuide);
  return pdf.doc;
}

/** The same for the D394. */
export async function generateD394GenPdf(importId: number, form: D394FormData = {}): Promise<Document> {
  const declaration = await generateD394FromSaft(importId, form);
  const { import: file, operations, totals, perioada } = declaration;
  // The head takes its period from the derived declaration, not from the form as the D390 does.
  const pdf = await openPreview('D394', 'DECLARAȚIE INFORMATIVĂ D394', file, perioada);
  heading(pdf, '1. Sumar', 12);
  const { primary, success, warning } = pdfPalette;
  drawCounters(pdf, [
    { label: 'Operațiuni', value: String(totals.totalOps), colour: primary },
    { label: 'Facturi livrări', value: String(totals.totalFacturiL), colour: primary },
    { label: 'Facturi achiziții', value: String(totals.totalFacturiA), colour: primary },
  ]);
  drawCounters(pdf, [
    { label: 'TVA colectată', value: fmtWhole(totals.totalTvaCol), colour: success },
    { label: 'TVA deductibilă', value: fmtWhole(totals.totalTvaDed), colour: warning },
    { label: 'Nr. parteneri', value: String(totals.nrParteneri), colour: primary },
  ]);

  // Grouped once for both the summary and the detailed tables, so the sums of a type are the same
  // in both. flatMap also filters: a type without operations gives an empty list and appears in
  // neither.
  const byType = groupedBy(operations, ({ tip }) => tip);
  const types = d394Types.flatMap((tip) => {
    const ofType = byType.get(tip);
    const sum = (key: 'nrFact' | 'baza' | 'tva') =>
      (ofType ?? []).reduce((total, operation) => total + operation[key], 0);
    // The label is looked up once here and serves both the summary row and the title of the
    // detailed table.
    const label = TIP_OPERATIE_LABELS[tip];
    return ofType
      ? [{ tip, label, ofType, invoices: sum('nrFact'), baza: sum('baza'), tva: sum('tva') }]
      : [];
  });
  heading(pdf, '2. Rezumat pe tipuri de operațiuni', 12);
  await drawTable(pdf, {
    columns: [
      { header: 'TIP', width: 40, style: typeCode },
      { header: 'DESCRIERE' },
      { header: 'PARTENERI', width: 65, align: 'right' },
      { header: 'FACTURI', width: 65, align: 'right' },
      { header: 'BAZĂ (RON)', width: 85, align: 'right' },
      { header: 'TVA (RON)', width: 85, align: 'right' },
    ],
    rows: types.map(({ tip, label, ofType, invoices, baza, tva }) => [
      tip,
      label,
      partnersIn(ofType),
      invoices,
      fmtWhole(baza),
      fmtWhole(tva),
    ]),
    size: 8,
  });

  // It has a bold line of its own instead of a numbered heading, so the next section is 3 whether
  // or not it draws anything.
  await drawPaidVat(pdf, declaration);

  heading(pdf, `3. Operațiuni detaliate (${counted(operations.length, 'înregistrare', 'înregistrări')})`, 12);
  if (operations.length === 0) {
    drawNone(pdf, 'Nu au fost identificate operațiuni cu factură în SAF-T.');
  }
  for (const { tip, label, ofType, baza, tva } of types) {
    drawTypeTitle(pdf, `${tip} — ${label} (${ofType.length})`);
    // Sorted by size without the sign, so a large reversal stands near the top: -9000 comes before
    // 500. toSorted makes a new array, which leaves the grouped one as it was, and the row numbers
    // follow the sorted order.
    const largestFirst = ofType.toSorted((a, b) => Math.abs(b.baza) - Math.abs(a.baza));
    await drawTable(pdf, {
      columns: [
        { header: '#', width: 36 },
        { header: 'CUI', width: 76 },
        { header: 'PARTENER' },
        { header: 'COTĂ', width: 36, align: 'right' },
        { header: 'FACT.', width: 44, align: 'right' },
        { header: 'BAZĂ', width: 75, align: 'right' },
        { header: 'TVA', width: 75, align: 'right' },
      ],
      rows: largestFirst.map((operation, index): TableCell[] => [
        index + 1,
        operation.cuiP || '-',
        trunc(operation.denP, 40),
        `${operation.cota}%`,
        operation.nrFact,
        fmtWhole(operation.baza),
        fmtWhole(operation.tva),
      ]),
      totals: ['', '', `Subtotal ${tip}`, '', '', fmtWhole(baza), fmtWhole(tva)],
      repeatHead: false,
    });
  }
  await drawLeftOut(pdf, declaration);
  closingNote(pdf, onlyAGuide);
  return pdf.doc;
}

/** What waited for its invoices to be paid. */
async function drawPaidVat(pdf: Pdf, { informatii }: DerivedD394): Promise<void> {
  // Leaves before the title is written, so an empty list puts nothing on the page.
  const rows = paidVatOf(informatii);
  if (rows.length === 0) return;
  paragraph(pdf, 'TVA la încasare, din facturile plătite în perioadă', { face: 'Bold', size: 10, after: 4 });
  await drawTable(pdf, {
    columns: [
      { header: 'TVA' },
      { header: 'COTĂ', width: 65, align: 'right' },
      { header: 'SUMĂ (RON)', width: 85, align: 'right' },
    ],
    rows: rows.map(({ fel, cota, tva }) => [fel, `${cota}%`, fmtWhole(tva)]),
    size: 8,
  });
}

/** Nothing is missing without a word: what the form has no place for, and of whom the tax authority said nothing. */
async function drawLeftOut(
  pdf: Pdf,
  { leftOut, firmaNeverificata, neverificati }: DerivedD394,
): Promise<void> {
  if (leftOut.length > 0) {
    // A row can stand for several invoices, so the heading adds up nrFact instead of counting
    // rows: two rows with 3 and 2 give 5.
    const invoices = sumOf(leftOut, 'nrFact');
    heading(
      pdf,
      `4. În afara formularului (${counted(invoices, 'factură', 'facturi')}, în întregime sau în parte)`,
      12,
    );
    await drawTable(pdf, {
      columns: [
        { header: 'PARTENER' },
        { header: 'MOTIV', width: 190 },
        { header: 'FACT.', width: 44, align: 'right' },
        { header: 'BAZĂ', width: 75, align: 'right' },
      ],
      rows: leftOut.map(({ denP, motiv, nrFact, baza }): TableCell[] => [
        trunc(denP, 40),
        leftOutLabels[motiv],
        nrFact,
        fmtWhole(baza),
      ]),
      repeatHead: false,
    });
  }
  // This note and the next do not depend on the section above: they can appear when nothing was
  // left out, and then follow the detailed tables without a heading.
  if (firmaNeverificata) paragraph(pdf, ownDaysUnknown, { size: 9, after: 8 });
  if (neverificati.length > 0) {
    // While the tax authority is silent, these are all customers of a shop.
    const names = neverificati.slice(0, mostNamed).map(({ denP }) => trunc(denP, 40));
    // With 520 partners 500 are named and the rest is 20; with 500 or fewer the rest is 0 and the
    // ending stays empty.
    const rest = neverificati.length - names.length;
    const more = rest > 0 ? ` … și încă ${counted(rest, 'partener', 'parteneri')}` : '';
    const text = `ANAF nu a răspuns dacă sunt înregistrați în scopuri de TVA, așa că sunt trecuți ca înregistrați: ${names.join(', ')}${more}.`;
    paragraph(pdf, text, { size: 9, after: 8 });
  }
}

const mostNamed = 500;

const onlyAGuide =
  'Notă: Acest document este generat automat din datele SAF-T și are rol orientativ. Verificați datele înainte de depunerea oficială la ANAF.';

/**
 * Shared by the type column of the summaries and the titles above the tables. "as const" keeps the
 * face as the literal 'Bold' rather than any string.
 */
const typeCode = { face: 'Bold', colour: pdfPalette.primary } as const;

/** A document with its head: what it is, of whom and for which month. */
async function openPreview(
  type: 'D390' | 'D394',
  title: string,
  file: ImportRow,
  form: DeclaredPeriod,
): Promise<Pdf> {
  const company = file.company_name;
  // The form comes before the import, and "||" also passes over 0 and an empty string. Month 3 of
  // 2025 gives "03/2025"; where neither names a month or a year, January and the current year are
  // written.
  const month = String(form.luna || file.period_end || 1).padStart(2, '0');
  const closing = `${month}/${form.an || file.period_end_year || romanianDate().slice(0, 4)}`;
  const months = declaredMonths(type, form);
  // Only a period longer than one month is written out by monthsText. One month, or none that
  // declaredMonths can tell, falls back to the closing month.
  const period = months && lengthOf(months) > 1 ? monthsText(months) : closing;
  const pdf = await openPdf({
    title: `${type} — ${company || 'N/A'}`,
    author: 'Delmaro',
    footer: houseFooter(`${company || type} — ${period}`, 'Generat de Corvanta'),
  });
  const { doc, left, width } = pdf;
  doc.rect(left, 30, width, 4).fill(pdfPalette.primary);
  // The logo is 100 wide and ends at the right margin. The texts beside it are held to the width
  // less 110, which leaves a gap of 10.
  logoPdf(doc, 'light', left + width - 100, 42, 100);
  // Set by hand, since the bar and the logo are placed by coordinates: the title has to start
  // beside the logo.
  doc.y = 44;
  const style = { width: width - 110 };
  paragraph(pdf, title, { ...style, face: 'Bold', size: 18, after: 2 });
  paragraph(pdf, company || 'N/A', { ...style, size: 11, after: 3 });
  const facts = `CUI: ${cuiCanonic(file.cui)}  ·  Perioada: ${period}  ·  Generat: ${withShownDays(romanianDate())}`;
  paragraph(pdf, facts, { size: 8, colour: pdfPalette.gray500, after: 8 });
  hLine(pdf);
  return pdf;
}

function drawDeclarant(pdf: Pdf, form: D390FormData): void {
  // Each object is one line of the page, and its entries are the columns from left to right.
  const rows = [
    { 'Nume:': form.nume_declar, 'Prenume:': form.prenume_declar },
    { 'Funcție:': form.functie_declar, 'Telefon:': form.telefon },
    { 'Email:': form.mail },
  ];
  for (const row of rows) {
    for (const [index, [label, value]] of Object.entries(row).entries()) {
      // Columns start 250 apart. A value begins 62 after its label and is 170 wide, so the first
      // column ends at 232, short of the second.
      const x = pdf.left + 250 * index;
      write(pdf, label, x, pdf.doc.y, { face: 'Bold', width: 60 });
      write(pdf, String(value || '-'), x + 62, pdf.doc.y, { width: 170 });
    }
    // Moved once for the whole line, after its last column: the labels and values of a line must
    // all be written at the same height.
    pdf.doc.y += 16;
  }
  write(pdf, 'Adresă:', pdf.left, pdf.doc.y, { face: 'Bold', width: 60 });
  // An address may need several lines, so it is a paragraph, which carries the height on by
  // itself. The indent of 62 puts it under the values above.
  paragraph(pdf, String(form.adresa || '-'), { indent: 62, after: 6 });
  hLine(pdf);
}

async function drawSummary(pdf: Pdf, rezumat: DerivedD390['rezumat']): Promise<void> {
  await drawTable(pdf, {
    columns: [
      { header: 'TIP', width: 40, style: typeCode },
      { header: 'DESCRIERE' },
      { header: 'BAZĂ (RON)', width: 120, align: 'right', style: { face: 'Bold' } },
    ],
    rows: d390Types.map((tip): TableCell[] => {
      // All types are listed, those that come to 0 in grey. Spreading false adds no key, so other
      // amounts keep the colour of the column.
      const baza = rezumat[`baza${tip}`];
      const label = tip === 'T' ? 'Livrări ulterioare (triunghiulare)' : TIP_LABELS[tip];
      return [tip, label, { text: fmtWhole(baza), ...(baza === 0 && { colour: pdfPalette.gray400 }) }];
    }),
    totals: ['', 'TOTAL', fmtWhole(rezumat.total_baza)],
    size: 8,
    headHeight: 20,
    rowHeight: 18,
  });
}

function drawTypeTitle(pdf: Pdf, text: string): void {
  // Asks for room beyond the title itself, so that it does not stay at the foot of a page with its
  // table on the next.
  ensureSpace(pdf, 60);
  paragraph(pdf, text, { ...typeCode, size: 10, after: 4 });
}

function drawNone(pdf: Pdf, text: string): void {
  paragraph(pdf, text, { face: 'Italic', size: 10, colour: pdfPalette.gray500, after: 8 });
}
