/*
 * Prints the stored check results of one uploaded declaration as a landscape PDF. A first pass
 * streams all results, counts them by status and keeps just the ids of errors and warnings, split
 * by whether they name a partner. The tables then load the full rows by those ids while they are
 * being drawn. The sections write to one shared document, so they are awaited one after the other
 * and appear in the order of the calls.
 */
import type PDFDocument from 'pdfkit';
import type {
  DeclarationImport,
  StoredDeclarationResult,
  ViesHistoryEntry,
} from '../../../../contract/declarations.ts';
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
  type StyledText,
  type TableCell,
} from '../../../base/documents/pdf.ts';
import { getDatabase } from '../../../config/database.ts';
import { shownTime } from '../../../utils/clock.ts';
import { addTo } from '../../../utils/lists.ts';
import {
  countViesAnswers,
  declaredResults,
  theseResults,
  viesHistory,
} from '../../books/views/declaredRows.ts';
import { periodLabel } from './d394Reports.ts';

/** What the checks found in an uploaded declaration, to be printed. */
export async function generateVerifyPdf(importId: number): Promise<InstanceType<typeof PDFDocument>> {
  const declaration = await getDatabase().get<DeclarationImport>('SELECT * FROM d394_imports WHERE id = ?', [
    importId,
  ]);
  // Thrown before a document is opened, so nothing half drawn is left behind.
  if (!declaration) throw new Error('Import not found');
  const { company_name: company, cui, data_import } = declaration;
  const type = declaration.tip_declaratie || 'D394';
  const period = periodLabel(declaration);
  // Takes in every status, including those that get no row in any table.
  const counts = new Map<string, number>();
  /** The problems by their ids: there may be half a million. */
  const ofPartners: number[] = [];
  const others = new Map<string, number[]>();
  const laws = new Set<string>();
  // Results arrive in batches; of each one only its id, its status count and its legal reference
  // outlive the loop.
  for await (const results of declaredResults(importId)) {
    for (const { id, status, categorie, cui_partener, referinta_legala } of results) {
      counts.set(status, (counts.get(status) ?? 0) + 1);
      // Legal references are gathered after this line, so a law that only passed checks cite is
      // not printed.
      if (status !== 'eroare' && status !== 'avertisment') continue;
      // A partner's code outweighs the category: such a problem goes to the partner table even
      // when it has a category. The rest are grouped by category, and one with neither lands under
      // 'Altele'.
      if (cui_partener) ofPartners.push(id);
      else addTo(others, categorie || 'Altele', id);
      if (referinta_legala) laws.add(referinta_legala);
    }
  }

  const pdf = await openPdf({
    title: `Raport verificare ${type} — ${company || 'N/A'}`,
    landscape: true,
    footer: `${company || type} — ${period}`,
  });
  const facts = [
    company || 'N/A',
    `CUI: ${cui || 'N/A'}`,
    `Perioada: ${period}`,
    `Data: ${shownTime(data_import || '-')}`,
  ];
  drawTitleBand(pdf, `Raport verificare ${type}`, facts.join('  |  '));
  // A status that never occurred is missing from the map and is shown as 0.
  const count = (status: string) => String(counts.get(status) ?? 0);
  drawCounters(pdf, [
    { label: 'Erori', value: count('eroare'), colour: pdfPalette.danger },
    { label: 'Avertismente', value: count('avertisment'), colour: pdfPalette.warning },
    { label: 'Verificări OK', value: count('ok'), colour: pdfPalette.success },
  ]);
  // Asked before the number of problems: a check that broke off may have found none so far, and
  // the report would otherwise say that everything passed. Problems that it did find are still
  // listed below the notice.
  if (declaration.status !== 'verified') {
    section(pdf, 'Rezultat', 'bar');
    drawNotice(pdf, '⚠  Verificarea declarației nu s-a finalizat.', pdfPalette.warning);
  } else if (ofPartners.length + others.size === 0) {
    // The sum in the condition adds ids to categories, so it is good only for telling none from
    // some.
    section(pdf, 'Rezultat', 'bar');
    drawNotice(pdf, '✓  Nicio problemă detectată. Toate verificările au trecut cu succes.');
  }
  await drawPartners(pdf, ofPartners);
  await drawOthers(pdf, others);
  await drawHistory(pdf, importId);
  await drawLaws(pdf, laws);
  closingNote(
    pdf,
    'Raport generat automat de Corvanta. Verificările nu înlocuiesc consultanța fiscală profesională.',
  );
  return pdf.doc;
}

async function drawPartners(pdf: Pdf, problems: number[]): Promise<void> {
  if (problems.length === 0) return;
  const grey = { colour: pdfPalette.gray700 };
  section(pdf, `Verificări parteneri (${problems.length})`, 'bar');
  // Cells belong to columns by their position, so a new column needs its cell at the same place in
  // each row. The state at ANAF turns red when it contains 'Inactiv' or 'Radiat', written with
  // that capital; any other state, or none, stays grey.
  await drawTable(pdf, {
    columns: [
      { header: 'Status', width: 42 },
      { header: 'CIF', width: 50, style: { face: 'Bold' } },
      { header: 'Denumire', wrap: true },
      { header: 'Tip', width: 45, style: grey },
      { header: 'Stare decl.', width: 72, wrap: true, style: grey },
      { header: 'Stare ANAF', width: 72, wrap: true, style: { face: 'Bold' } },
      { header: 'Baza', width: 55, align: 'right' },
      { header: 'TVA', width: 55, align: 'right' },
      { header: 'Observații', width: 100, wrap: true, style: { colour: pdfPalette.gray600 } },
    ],
    rows: rowsOf(problems, (problem) => [
      statusCell(problem, 'Avert.'),
      problem.cui_partener,
      problem.den_partener || '-',
      problem.tip_rol || '-',
      problem.stare_declaratie || '-',
      {
        text: problem.stare_anaf || '-',
        colour: /Inactiv|Radiat/.test(problem.stare_anaf ?? '') ? pdfPalette.danger : pdfPalette.gray700,
      },
      wholeLei(problem.total_baza),
      wholeLei(problem.total_tva),
      problem.regula || '-',
    ]),
    size: 6.5,
    rowHeight: 16,
    padding: [3, 4],
    repeatHead: false,
  });
  moveDown(pdf, 2);
}

async function drawOthers(pdf: Pdf, problems: Map<string, number[]>): Promise<void> {
  // A Map keeps the order of insertion, so the categories follow the order in which their first
  // problems were read.
  for (const [category, group] of problems) {
    section(pdf, `${category} (${group.length})`, 'bar');
    await drawTable(pdf, {
      columns: [
        { header: 'Status', width: 62 },
        { header: 'Cod', width: 72, style: { colour: pdfPalette.gray700 } },
        { header: 'Regulă / Mesaj', wrap: true, style: { size: 7.5 } },
        { header: 'Detalii', width: 360, wrap: true, style: { colour: pdfPalette.gray600 } },
      ],
      rows: rowsOf(group, (problem) => [
        statusCell(problem, 'Avertisment'),
        problem.cod_regula || '-',
        problem.regula,
        problem.detalii || '-',
      ]),
      rowHeight: 18,
      padding: [4, 5],
      repeatHead: false,
    });
    moveDown(pdf, 2);
  }
}

async function drawHistory(pdf: Pdf, importId: number): Promise<void> {
  // Counted apart from the rows, since the heading shows the number before the first row has been
  // fetched. Without answers the whole section is left out, its footnote included.
  const count = await countViesAnswers(importId);
  if (count === 0) return;
  ensureSpace(pdf, 60);
  hLine(pdf);
  section(pdf, `Istoric verificări VIES — parteneri D390 (${count})`, 'bar');
  const grey = { colour: pdfPalette.gray700 };
  const quiet = { colour: pdfPalette.gray600 };
  await drawTable(pdf, {
    columns: [
      { header: 'Status', width: 60 },
      { header: 'Cod VAT', width: 90 },
      { header: 'Denumire declarație', wrap: true, style: grey },
      { header: 'Denumire VIES', width: 110, wrap: true, style: quiet },
      { header: 'Operațiuni', width: 60, align: 'right', style: grey },
      { header: 'Bază totală', width: 80, align: 'right', style: grey },
      { header: 'Rezultat', width: 80 },
      { header: 'Data verificării', width: 110, style: quiet },
    ],
    rows: answerRows(importId),
    rowHeight: 16,
    padding: [4, 4],
    repeatHead: false,
  });
  const note =
    '* Rezultatul VIES este valabil la data verificării, nu la data declarației. VIES nu oferă un istoric al ' +
    'modificărilor, deci o validare ulterioară poate diferi.';
  paragraph(pdf, note, { face: 'Italic', size: 7, colour: pdfPalette.gray500, indent: 4, after: 10 });
}

/**
 * Flattens the batches into single rows, so that the table can take them one by one and the whole
 * history is never gathered here.
 */
async function* answerRows(importId: number): AsyncGenerator<TableCell[]> {
  for await (const entries of viesHistory(importId)) yield* entries.map(answerRow);
}

function answerRow(entry: ViesHistoryEntry): TableCell[] {
  const { sign, result, colour } = viesLooks[entry.status];
  return [
    { text: sign, face: 'Bold', colour },
    entry.vat_complet || '-',
    entry.den_partener || '-',
    entry.den_vies || '-',
    entry.nr_operatiuni,
    fmt(entry.baza_totala),
    { text: result, face: 'Bold', colour },
    shownTime(entry.data_verificare || '-', { seconds: false }),
  ];
}

/**
 * Each status of a history entry needs its look here, as answerRow takes the entry apart without a
 * fallback. 'eroare' has the colour of a warning and not of danger: the number was not checked,
 * which does not make it invalid.
 */
const viesLooks = {
  valid: { sign: '✓ Valid', result: 'VAT valid', colour: pdfPalette.success },
  invalid: { sign: '✗ Invalid', result: 'VAT invalid', colour: pdfPalette.danger },
  eroare: { sign: '! Eroare', result: 'Neverificat', colour: pdfPalette.warning },
};

/**
 * Loads the full problems only as the table asks for rows; until then their ids are all that is
 * held.
 */
async function* rowsOf(
  problems: number[],
  rowOf: (problem: StoredDeclarationResult) => TableCell[],
): AsyncGenerator<TableCell[]> {
  for await (const problem of theseResults(problems)) yield rowOf(problem);
}

/**
 * As a set, it prints a law once however many problems cite it.
 */
async function drawLaws(pdf: Pdf, laws: Set<string>): Promise<void> {
  if (laws.size === 0) return;
  ensureSpace(pdf, 60);
  hLine(pdf);
  section(pdf, 'Referințe legislative', 'bar');
  await drawList(pdf, laws, { size: 7, colour: pdfPalette.gray500, after: 4 });
  moveDown(pdf, 4);
}

/**
 * Everything but 'eroare' is drawn as a warning, which holds because generateVerifyPdf passes on
 * the ids of these two statuses only. The caller gives the word for it, since the partner table
 * has a narrower status column (42 against 62) and needs the short form.
 */
function statusCell({ status }: StoredDeclarationResult, warning: string): StyledText {
  return status === 'eroare'
    ? { text: '❌ Eroare', face: 'Bold', colour: pdfPalette.danger }
    : { text: `⚠ ${warning}`, face: 'Bold', colour: pdfPalette.warning };
}

/**
 * 'always' also groups amounts of four digits, so 1234 is written 1.234.
 */
const lei = new Intl.NumberFormat('ro-RO', { maximumFractionDigits: 0, useGrouping: 'always' });

/**
 * Adding 0 turns negative zero into plain zero: -0.4 rounds to -0, which would be printed as "-0".
 * An unknown amount is a dash, to be told from a real 0.
 */
function wholeLei(amount: number | null): string {
  return amount === null ? '-' : lei.format(Math.round(amount) + 0);
}
