/*
 * Prints the check results of an import as a PDF. The record and the result groups are read once,
 * and the same groups then feed the counters, the problems, the passed checks and the laws.
 * Everything draws onto one shared Pdf from top to bottom, so the order of the calls is the order
 * on paper, and each awaited section must finish before the next starts.
 */
import type PDFDocument from 'pdfkit';
import {
  closingNote,
  drawCounters,
  drawList,
  drawNotice,
  drawTable,
  drawTitleBand,
  ensureSpace,
  fmt,
  hLine,
  moveDown,
  openPdf,
  paragraph,
  type Pdf,
  pdfPalette,
  section,
  type TableCell,
  type TableColumn,
  wholeSentences,
} from '../../base/documents/pdf.ts';
import { importRecord } from '../books/record.ts';
import {
  countOf,
  type GroupedResult,
  plainDetails,
  type ResultGroup,
  resultGroups,
  resultsOf,
  titlesOf,
} from '../corelatii/resultGroups.ts';
import { groupedBy } from '../../utils/lists.ts';
import { comparisonNote } from './comparisonNote.ts';
import { writtenPeriod } from './period.ts';
import { shownTime } from '../../utils/clock.ts';

/** What the checks found in an import, to be printed: problems by category, then all that is right. */
export async function generateSaftVerifyPdf(importId: number): Promise<InstanceType<typeof PDFDocument>> {
  const record = await importRecord(importId);
  const { company_name: company, cui, data_import } = record;
  const period = writtenPeriod(record);
  const groups = await resultGroups(importId);
  const pdf = await openPdf({
    title: `Raport verificări SAF-T — ${company || 'N/A'}`,
    footer: `${company || 'SAF-T'} — ${period}`,
  });
  const facts = [company || 'N/A', `CUI: ${cui || 'N/A'}`, `Perioada: ${period}`];
  drawTitleBand(
    pdf,
    'Raport verificări SAF-T',
    [...facts, `Data import: ${shownTime(data_import)}`].join('  |  '),
  );
  drawCounters(pdf, [
    { label: 'Erori', value: String(countOf(groups, 'eroare')), colour: pdfPalette.danger },
    { label: 'Avertismente', value: String(countOf(groups, 'avertisment')), colour: pdfPalette.warning },
    { label: 'Verificări OK', value: String(countOf(groups, 'ok')), colour: pdfPalette.success },
    { label: 'Total', value: String(countOf(groups)), colour: pdfPalette.primary },
  ]);
  // The note has two uses: it is printed when there is one, and its absence alone allows the
  // sentence that no problem was detected.
  const note = comparisonNote(record);
  if (note) paragraph(pdf, note, { face: 'Bold', size: 9, colour: pdfPalette.danger, after: 6 });
  await drawProblems(pdf, groups, note === null);
  await drawPassed(pdf, groups);
  await drawLaws(pdf, groups);
  closingNote(
    pdf,
    'Raport generat automat de Corvanta. Verificările nu înlocuiesc consultanța fiscală profesională.',
  );
  return pdf.doc;
}

/**
 * With no errors or warnings one notice replaces the tables. When isAllWell is false it says only
 * that the checks passed, because the declarations still contradict the file.
 */
async function drawProblems(pdf: Pdf, groups: ResultGroup[], isAllWell: boolean): Promise<void> {
  const problems = groups.filter(({ status }) => status === 'eroare' || status === 'avertisment');
  if (problems.length === 0) {
    section(pdf, 'Rezultat', 'bar');
    const passed = 'Toate verificările au trecut cu succes.';
    drawNotice(pdf, isAllWell ? `✓  Nicio problemă detectată. ${passed}` : `✓  ${passed}`);
    return;
  }
  // Grouping comes after the filter, so the number in a heading covers problems only: one error
  // and two warnings of a category give 3, whatever else passed in it.
  for (const [category, those] of groupedBy(problems, ({ categorie }) => categorie)) {
    section(pdf, `${category} (${countOf(those)})`, 'bar');
    await drawTable(pdf, {
      columns: problemColumns,
      rows: problemRows(those),
      rowHeight: 18,
      padding: [4, 4],
      repeatHead: false,
    });
    moveDown(pdf, 2);
  }
}

/**
 * problemRow returns its cells in this order, one for each column; change both together.
 */
const problemColumns: TableColumn[] = [
  { header: 'Status', width: 50 },
  // The longest is TAXTYPE-ERR: cut, its family would look alike.
  { header: 'Cod', width: 57, style: { colour: pdfPalette.gray700 } },
  { header: 'Regulă / Mesaj', wrap: true },
  { header: 'Așteptat', width: 62, align: 'right', style: { colour: pdfPalette.gray700 } },
  { header: 'Găsit', width: 62, align: 'right', style: { colour: pdfPalette.gray700 } },
  { header: 'Diferență', width: 62, align: 'right', style: { face: 'Bold' } },
];

/**
 * Results are taken from resultsOf one at a time, as the table asks for its next row.
 */
async function* problemRows(groups: ResultGroup[]): AsyncGenerator<TableCell[]> {
  for await (const result of resultsOf(groups)) yield problemRow(result);
}

/**
 * Whatever is not an error is labelled a warning, so only groups already filtered by drawProblems
 * may come here. Empty details add no second text under the rule.
 */
function problemRow(result: GroupedResult): TableCell[] {
  const { status, cod_regula, regula, valoare_asteptata, valoare_gasita, diferenta } = result;
  const details = wholeSentences(plainDetails(result), 1500);
  // Only a positive difference is printed, in red: 1234.5 shows as "1.234,50", while -5, 0 and
  // null show as a dash.
  const tooMuch = (diferenta ?? 0) > 0;
  return [
    status === 'eroare'
      ? { text: '❌ Eroare', face: 'Bold', colour: pdfPalette.danger }
      : { text: '⚠ Avert.', face: 'Bold', colour: pdfPalette.warning },
    cod_regula || '-',
    {
      text: regula,
      size: 7.5,
      ...(details && { under: { text: details, face: 'Italic', size: 6.5, colour: pdfPalette.gray500 } }),
    },
    fmt(valoare_asteptata),
    fmt(valoare_gasita),
    { text: tooMuch ? fmt(diferenta) : '-', colour: tooMuch ? pdfPalette.danger : pdfPalette.gray500 },
  ];
}

async function drawPassed(pdf: Pdf, groups: ResultGroup[]): Promise<void> {
  const passed = groups.filter(({ status }) => status === 'ok');
  // Leaving before anything is drawn avoids a line and a heading with nothing beneath them;
  // drawLaws does the same.
  if (passed.length === 0) return;
  // Room is asked for before the line is drawn, so that line, heading and first entries can stay
  // together.
  ensureSpace(pdf, 60);
  hLine(pdf);
  section(pdf, `Verificări trecute cu succes (${countOf(passed)})`, 'bar');
  for (const group of passed) {
    // Asked again for each category, so that its title is not left alone at the foot of a page.
    ensureSpace(pdf, 30);
    const title = `${group.categorie} (${group.ids.length})`;
    paragraph(pdf, title, { face: 'Bold', size: 8, colour: pdfPalette.gray700, indent: 6, after: 4 });
    await drawList(pdf, titlesOf([group]), {
      sign: '✓',
      signColour: pdfPalette.success,
      size: 7,
      colour: pdfPalette.gray600,
      indent: 8,
    });
    moveDown(pdf, 6);
  }
}

async function drawLaws(pdf: Pdf, groups: ResultGroup[]): Promise<void> {
  // Laws are collected from all groups, passed ones included, and the Set prints a law cited by
  // several groups once, in order of first appearance.
  const laws = new Set(groups.flatMap((group) => [...group.laws]));
  if (laws.size === 0) return;
  ensureSpace(pdf, 60);
  hLine(pdf);
  section(pdf, 'Referințe legislative', 'bar');
  await drawList(pdf, laws, { size: 7, colour: pdfPalette.gray500, after: 4 });
  moveDown(pdf, 4);
}
