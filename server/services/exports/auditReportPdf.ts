/*
 * Builds the PDF report on one import: a cover, a summary with the risk level, the findings by
 * category, a table of all results, and the conclusions. The result groups are read once and
 * handed to each chapter, while the single results behind them are fetched by `resultsOf` as a
 * chapter gets to them. The chapters share one `Pdf` and its cursor `doc.y`, each going on where
 * the one before stopped, so the order of the calls is the order of the pages. Status colours come
 * from one table, so a finding looks the same in each chapter.
 */
import type PDFDocument from 'pdfkit';
import { counted } from '../../../contract/counts.ts';
import { holds } from '../../../contract/fileContents.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import type { ResultStatus, RiskLevel } from '../../../contract/results.ts';
import {
  closingNote,
  drawCards,
  drawList,
  drawTable,
  ensureSpace,
  fmt,
  type Footer,
  heading,
  keepText,
  moveDown,
  newPage,
  openPdf,
  paragraph,
  pause,
  shortenedLines,
  type Pdf,
  pdfPalette,
  type TableCell,
  type TableColumn,
  type TextStyle,
  wholeSentences,
  write,
} from '../../base/documents/pdf.ts';
import { logoPdf } from '../../base/documents/pdfBrand.ts';
import { groupedBy } from '../../utils/lists.ts';
import { importRecord } from '../books/record.ts';
import { importSummary } from '../books/views/summary.ts';
import {
  countOf,
  plainDetails,
  type ResultGroup,
  resultGroups,
  resultsOf,
  titlesOf,
} from '../corelatii/resultGroups.ts';
import { isProblem, recommendationsFor, type Recommendation } from '../corelatii/recommendations.ts';
import { comparisonNote } from './comparisonNote.ts';
import { writtenPeriod } from './period.ts';

/** The findings of an import as an auditor would hand them over: summary, categories, table, conclusions. */
export async function generateAuditReportPdf(importId: number): Promise<InstanceType<typeof PDFDocument>> {
  await importRecord(importId, 'books');
  const { import: record, balanceTotals } = await importSummary(importId);
  const groups = await resultGroups(importId);
  const pdf = await openPdf({
    title: `Raport de Verificare Fiscală — ${record.company_name || 'N/A'}`,
    author: 'Delmaro',
    footer,
  });
  drawCover(pdf, record);
  const balances: Record<string, [number, number]> = {
    'Sold inițial D/C': [balanceTotals.total_si_debit, balanceTotals.total_si_credit],
    'Sold final D/C': [balanceTotals.total_sf_debit, balanceTotals.total_sf_credit],
  };
  // An import without balances passes an empty record, and `drawSummary` then leaves out the
  // financial figures instead of printing zeros.
  drawSummary(pdf, groups, holds(record, 'balances') ? balances : {});
  await drawCategories(pdf, groups);
  await drawAllResults(pdf, groups);
  await drawConclusions(pdf, groups, comparisonNote(record));
  return pdf.doc;
}

const footer: Footer = {
  rule: 770,
  gap: 6,
  style: { face: 'Italic', size: 8 },
  cells: (page) => [
    { text: 'Generat automat de Corvanta — nu constituie audit financiar', share: 0.7 },
    { text: `Pagina ${page}`, align: 'right' },
  ],
};

/**
 * Keyed by `ResultStatus`, so a status added to the contract does not compile until it has a
 * colour here.
 */
const colours: Record<ResultStatus, string> = {
  eroare: pdfPalette.danger,
  avertisment: pdfPalette.warning,
  ok: pdfPalette.success,
  info: pdfPalette.gray500,
};

/**
 * Text is placed at fixed heights on a coloured band 200 points high. A line added here needs a
 * free height of its own, since nothing flows.
 */
function drawCover(pdf: Pdf, record: ImportRow): void {
  const { doc, left, width } = pdf;
  doc.rect(0, 0, doc.page.width, 200).fill(pdfPalette.primary);
  logoPdf(doc, 'white', (doc.page.width - 96) / 2, 14, 96);
  const centred: TextStyle = { size: 11, colour: '#ffffff', align: 'center', width };
  // The given style comes last in the spread, so it overrides the centred default.
  const line = (text: string, y: number, style: TextStyle = {}) =>
    write(pdf, text, left, y, { ...centred, ...style });
  line('RAPORT DE VERIFICARE FISCALĂ', 60, { face: 'Bold', size: 28 });
  const isLong = (record.company_name ?? '').length > 100;
  const name: TextStyle = { ...centred, size: isLong ? 11 : 14 };
  const lines = shortenedLines(pdf, record.company_name || 'N/A', 2, '', name);
  // Keeps the name's block in the same place whether it takes one line or two: one line stands at
  // 109.5, two at 102 and 117. The next text is at 135, so a third line would run into it.
  for (const [place, text] of lines.entries()) line(text, 117 - 7.5 * lines.length + 15 * place, name);
  line(`CUI: ${record.cui || 'N/A'}  |  Perioada: ${writtenPeriod(record)}`, 135);
  line(`Data raportului: ${longDate.format(new Date())}`, 160);
  // Moves the cursor below the band; the summary starts from here.
  doc.y = 230;
}

/**
 * The time zone is fixed, so a report made shortly after midnight in Romania bears the Romanian
 * date even on a server that runs on UTC.
 */
const longDate = new Intl.DateTimeFormat('ro-RO', { timeZone: 'Europe/Bucharest', dateStyle: 'long' });

function drawSummary(pdf: Pdf, groups: ResultGroup[], balances: Record<string, [number, number]>): void {
  const counts = { errors: countOf(groups, 'eroare'), warnings: countOf(groups, 'avertisment') };
  const total = countOf(groups);
  const sound = countOf(groups, 'ok') + countOf(groups, 'info');
  // Results of status `info` count as sound: 45 `ok` and 2 `info` out of 50 give 94%. With no
  // results the rate is set to 100, since 0 / 0 would print as NaN.
  const conformity = total === 0 ? 100 : Math.round((sound / total) * 100);
  heading(pdf, '1. Rezumat Executiv');
  drawCards(pdf, [
    { label: 'Total verificări', value: String(total), colour: pdfPalette.primary },
    { label: 'Erori', value: String(counts.errors), colour: pdfPalette.danger },
    { label: 'Avertismente', value: String(counts.warnings), colour: pdfPalette.warning },
    { label: 'Rata conformitate', value: `${conformity}%`, colour: pdfPalette.success },
  ]);

  const level = reportRisk(counts);
  const style: TextStyle = { face: 'Bold', size: 12, colour: pdfPalette.gray800 };
  // `write` gives back where the text ended, and the level starts there, in its own colour on the
  // same line.
  const end = write(pdf, 'Nivel de risc general: ', pdf.left, pdf.doc.y, style);
  write(pdf, level.toUpperCase(), end, pdf.doc.y, { ...style, colour: riskColours[level] });
  moveDown(pdf, 28);

  if (Object.keys(balances).length === 0) return;
  paragraph(pdf, 'Indicatori financiari:', { face: 'Bold', size: 11, colour: pdfPalette.gray800, after: 4 });
  for (const [label, amounts] of Object.entries(balances)) {
    const text = `${label}: ${amounts.map((amount) => fmt(amount)).join(' / ')}`;
    paragraph(pdf, text, { size: 10, colour: pdfPalette.gray700, indent: 10 });
  }
  moveDown(pdf, 12);
}

/** Told by the counts of this report alone; the import's own risk score is another matter. */
export function reportRisk({ errors, warnings }: { errors: number; warnings: number }): RiskLevel {
  // Examples: 6 errors are `ridicat`, and so is 1 error with 11 warnings; 1 error with 10 warnings
  // is `mediu`. Warnings alone never get beyond `mediu`: 6 or more give that, 5 or fewer leave
  // `scăzut`.
  if (errors > 5 || (errors > 0 && warnings > 10)) return 'ridicat';
  return errors > 0 || warnings > 5 ? 'mediu' : 'scăzut';
}

const riskColours: Record<RiskLevel, string> = {
  ridicat: pdfPalette.danger,
  mediu: pdfPalette.warning,
  scăzut: pdfPalette.success,
};

/**
 * Each category gets a numbered band, then its problems one by one. A category without problems
 * gets a single sentence if something in it passed, otherwise the titles of its results, so that
 * silence is not taken for approval.
 */
async function drawCategories(pdf: Pdf, groups: ResultGroup[]): Promise<void> {
  heading(pdf, '2. Constatări pe Categorii');
  let number = 0;
  for (const [category, those] of groupedBy(groups, ({ categorie }) => categorie)) {
    number += 1;
    drawCategoryBand(pdf, `2.${number}  ${category}`, those);
    const problems = those.filter(isProblem);
    if (problems.length === 0) {
      const style: TextStyle = { face: 'Italic', size: 9 };
      if (countOf(those, 'ok') > 0) {
        const clear = { ...style, colour: pdfPalette.success, indent: 12, after: 5 };
        paragraph(pdf, '✓ Fără probleme detectate în această categorie.', clear);
      } else {
        // Nothing was found to be right: often nobody could look.
        await drawList(pdf, titlesOf(those), { ...style, colour: colours.info, indent: 12 });
      }
    }
    // Only the problem groups are read here; results that passed appear one by one in the table of
    // chapter 3.
    for await (const result of resultsOf(problems)) {
      const { status, regula, cod_regula, referinta_legala } = result;
      const details = wholeSentences(plainDetails(result), 1500);
      const title: TextStyle = { face: 'Bold', size: 9, colour: colours[status], width: pdf.width - 24 };
      // Asks for room before the title is drawn, so that it does not stand alone at the foot of a
      // page.
      ensureSpace(pdf, 40);
      paragraph(pdf, `${status === 'eroare' ? '✗' : '⚠'} ${regula}`, { ...title, indent: 12 });
      // An indent of 24 with 48 less width leaves the same margin on both sides; the title does so
      // with 12 and 24.
      const below = { width: pdf.width - 48, indent: 24 };
      if (details) paragraph(pdf, details, { size: 8, colour: pdfPalette.gray500, ...below });
      // A missing rule code or legal reference is dropped before joining, so no separator is left
      // hanging. With neither, the line is not drawn.
      const source = [cod_regula, referinta_legala && `Ref: ${referinta_legala}`].filter(Boolean).join(' · ');
      if (source) paragraph(pdf, source, { face: 'Italic', size: 7, colour: pdfPalette.gray400, ...below });
      moveDown(pdf, 3);
      await pause(pdf);
    }
    moveDown(pdf, 4);
  }
}

function drawCategoryBand(pdf: Pdf, title: string, groups: ResultGroup[]): void {
  // The band is only 22 points high; the rest of the 80 is for the first finding below it. This
  // must come before `top` is read, because a new page moves the cursor.
  ensureSpace(pdf, 80);
  const { doc, left, width } = pdf;
  const top = doc.y;
  const [errors, warnings, passed] = (['eroare', 'avertisment', 'ok'] as const).map((status) =>
    countOf(groups, status),
  );
  // The title takes the colour of the worst status present: 0 errors, 3 warnings and 20 passed
  // give the warning colour. Grey means that there are only `info` results, which the counts on
  // the right do not show.
  const worst = errors ? 'eroare' : warnings ? 'avertisment' : passed ? 'ok' : 'info';
  doc.rect(left, top, width, 22).fill('#f1f5f9');
  const bold: TextStyle = { face: 'Bold', size: 10, colour: colours[worst] };
  // The title ends 112 points before the right edge and the counts begin 100 before it, so the two
  // do not meet.
  write(pdf, title, left + 8, top + 5, { ...bold, width: width - 120 });
  const grey: TextStyle = { size: 9, colour: pdfPalette.gray500, align: 'right' };
  const counts = `${errors}E / ${warnings}A / ${passed}OK`;
  write(pdf, counts, left + width - 100, top + 5, { ...grey, width: 90 });
  // Set from `top`, not from where the texts left the cursor: 22 for the band and 6 of space.
  doc.y = top + 28;
}

async function drawAllResults(pdf: Pdf, groups: ResultGroup[]): Promise<void> {
  newPage(pdf);
  heading(pdf, '3. Tabel Sinoptic — Toate Constatările');
  // The rows are an async generator, so results are read while the table is being drawn and need
  // not be gathered in an array first.
  await drawTable(pdf, { columns: resultColumns, rows: resultRows(groups), rowHeight: 16, padding: [3, 4] });
}

const resultColumns: TableColumn[] = [
  { header: 'Status', width: 60, style: { face: 'Bold' } },
  { header: 'Categorie', width: 90, wrap: true },
  { header: 'Regulă', width: 170, wrap: true },
  { header: 'Detalii', wrap: true },
];

/**
 * Unlike chapter 2, this covers the groups of every status. Empty texts become a dash, so a blank
 * cell is not mistaken for a fault in the drawing.
 */
async function* resultRows(groups: ResultGroup[]): AsyncGenerator<TableCell[]> {
  for await (const result of resultsOf(groups)) {
    const { status, categorie, regula } = result;
    yield [
      { text: status.toUpperCase(), colour: colours[status] },
      categorie || '-',
      wholeSentences(regula, longest) || '-',
      wholeSentences(plainDetails(result), longest) || '-',
    ];
  }
}

/** What a cell holds in some ten lines: one result must not fill a page. */
const longest = 450;

/**
 * There are three endings: problems with their counts and recommendations, no problems, and no
 * problems besides the `note`. With a note the closing sentence speaks only of the other checks,
 * because calling all the data consistent would contradict the note above it.
 */
async function drawConclusions(pdf: Pdf, groups: ResultGroup[], note: string | null): Promise<void> {
  newPage(pdf);
  heading(pdf, '4. Concluzii și Recomandări');
  const body: TextStyle = { size: 10, colour: pdfPalette.gray700 };
  if (note) paragraph(pdf, note, { ...body, face: 'Bold', colour: colours.eroare, after: 8 });
  if (groups.some(isProblem)) {
    await drawCounts(pdf, groups, 'eroare');
    await drawCounts(pdf, groups, 'avertisment');
    await drawRecommendations(pdf, recommendationsFor(groups, generalRecommendation));
  } else {
    paragraph(
      pdf,
      note
        ? 'Celelalte verificări nu au identificat probleme semnificative.'
        : 'Verificarea automată nu a identificat probleme semnificative. Datele financiare sunt consistente și conforme cu regulile de verificare aplicate.',
      body,
    );
  }
  // From here on the text is the same for each ending, so the disclaimer is printed with or
  // without problems.
  moveDown(pdf, 18);
  closingNote(
    pdf,
    'Acest raport a fost generat automat de platforma Corvanta și nu constituie un audit financiar sau o opinie de audit. Verificările sunt bazate pe reguli predefinite aplicate datelor din fișierul SAF-T importat.',
    { size: 8, align: 'left' },
  );
}

/**
 * The Romanian participle agrees with the noun in the singular, hence a `found` for each status.
 * The plural "Au fost identificate" fits both nouns and stands in `drawCounts`.
 */
const told = {
  eroare: { one: 'eroare', many: 'erori', found: 'A fost identificată', what: 'atenție imediată' },
  avertisment: { one: 'avertisment', many: 'avertismente', found: 'A fost identificat', what: 'revizuire' },
};

async function drawCounts(pdf: Pdf, groups: ResultGroup[], status: 'eroare' | 'avertisment'): Promise<void> {
  const those = groups.filter((group) => group.status === status);
  // Without this a status with no results would still get a title, announcing a count of zero.
  if (those.length === 0) return;
  const { one, many, found, what } = told[status];
  const count = countOf(those);
  // One error opens with "A fost identificată", two or more with "Au fost identificate".
  const title = `${count === 1 ? found : 'Au fost identificate'} ${counted(count, one, many)} care necesită ${what}:`;
  keepText(pdf, title, { face: 'Bold', size: 10, colour: colours[status] }, { gap: 0, after: 3 });
  const lines = those.map(({ categorie, ids }) => `${categorie}: ${counted(ids.length, one, many)}`);
  await drawList(pdf, lines, { size: 10, colour: pdfPalette.gray700, indent: 10 });
  moveDown(pdf, 8);
}

const generalRecommendation =
  'Verificați constatările din capitolul 2, corectați ce este greșit și încărcați din nou fișierul.';

async function drawRecommendations(pdf: Pdf, recommendations: Recommendation[]): Promise<void> {
  keepText(pdf, 'Recomandări:', { face: 'Bold', size: 11, colour: pdfPalette.gray800 }, { gap: 0, after: 4 });
  const body: TextStyle = { size: 9, colour: pdfPalette.gray700 };
  for (const { about, tips } of recommendations) {
    // Tips with no `about` follow without a title of their own.
    if (about) keepText(pdf, about, { ...body, face: 'Bold' }, { gap: 2, after: 2 });
    await drawList(pdf, tips, { ...body, indent: 10 });
  }
}
