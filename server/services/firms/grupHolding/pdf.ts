/*
 * Prints a finished group report as a landscape PDF, computing no figures of its own beyond
 * choosing and formatting them. The sections are drawn one after another on a shared document
 * whose vertical position moves down with each, so their order in the code is their order on
 * paper. Sections with nothing to tell either say so in a line or, for the open balances, are left
 * out.
 */
import type PDFDocument from 'pdfkit';
import { counted } from '../../../../contract/counts.ts';
import {
  incompleteFirms,
  reportMonths,
  type FirmScore,
  type GroupAlert,
  type GroupReport,
} from '../../../../contract/groups.ts';
import {
  drawList,
  drawTable,
  heading,
  openPdf,
  paragraph,
  type Pdf,
  pdfPalette,
  type StyledRow,
  type TableCell,
  type TableColumn,
} from '../../../base/documents/pdf.ts';
import { romanianDate, withShownDays } from '../../../utils/clock.ts';
import { fmtNum, fmtWhole } from '../../../utils/money.ts';

/** A group's report to be printed: its figures, the consolidated statements, and what does not meet. */
export async function generateGroupPdf(report: GroupReport): Promise<InstanceType<typeof PDFDocument>> {
  const title = `Situații consolidate — ${report.grup.nume}`;
  const about = `Generat cu Corvanta — ${withShownDays(romanianDate())}. Valori în RON. Raport de asistență managerială (nu constituie situații financiare consolidate statutare).`;
  const pdf = await openPdf({
    title,
    landscape: true,
    end: 548,
    footer: {
      // Called with the page number, so the footer can differ by page; the two shares add up to
      // the full width.
      cells: (page) => [
        { text: about, share: 0.85 },
        { text: `Pagina ${page}`, align: 'right', share: 0.15 },
      ],
      rule: 558,
      style: { face: 'Italic', size: 7.5 },
    },
  });
  heading(pdf, title, 18);
  drawFacts(pdf, report);
  // Each section is awaited before the next begins, as both write at the document's current
  // position and would otherwise mix.
  await drawScores(pdf, report);
  await drawConsolidated(pdf, report);
  await drawAlerts(pdf, report);
  await drawMirror(pdf, report);
  await drawOpenBalances(pdf, report);
  return pdf.doc;
}

function drawFacts(pdf: Pdf, report: GroupReport): void {
  const { firme, intragrup } = report;
  const facts = [
    `Perioada: ${reportMonths(report)}`,
    counted(firme.length, 'firmă', 'firme'),
    `CA agregată ${fmtWhole(intragrup.ca_agregata)} lei`,
    `intragrup ${fmtWhole(intragrup.total_intragrup)} lei`,
    `CA consolidată ${fmtWhole(intragrup.ca_consolidata)} lei`,
  ];
  paragraph(pdf, facts.join(' · '), { size: 11, after: 6 });
  // One warning for each group of months that lacks data, so that the totals above are not read as
  // complete.
  for (const { luni, firme: names } of incompleteFirms(report)) {
    paragraph(pdf, `Fără date pentru ${luni}: ${names}.`, { colour: pdfPalette.warning });
  }
  // Leaves a gap before the table by moving the shared position down.
  pdf.doc.y += 6;
}

/**
 * Header, width and value of a column stand together, and both the table's head and its rows are
 * made from this list, so a column is added or moved in one place. Ratios that may be null go
 * through ratio, amounts through fmtWhole.
 */
const scoreColumns: [header: string, width: number, value: (score: FirmScore) => string][] = [
  ['Cifra afaceri', 80, ({ cifra_afaceri }) => fmtWhole(cifra_afaceri)],
  ['Profit', 80, ({ profit }) => fmtWhole(profit)],
  ['Marjă %', 55, ({ marja_neta }) => ratio(marja_neta)],
  ['Cash', 70, ({ cash }) => fmtWhole(cash)],
  ['Datorii stat', 70, ({ datorii_stat }) => fmtWhole(datorii_stat)],
  ['Lichid.', 55, ({ lichiditate_curenta }) => ratio(lichiditate_curenta)],
  ['DSO', 45, ({ dso }) => ratio(dso)],
  ['DPO', 45, ({ dpo }) => ratio(dpo)],
  ['Z-score', 55, ({ zscore }) => ratio(zscore)],
];

/**
 * A firm without data gets a single shaded cell with a note instead of a row of zeros, which could
 * be taken for real figures.
 */
async function drawScores(pdf: Pdf, { scorecard }: GroupReport): Promise<void> {
  await drawTable(pdf, {
    columns: [
      { header: 'Firmă' },
      ...scoreColumns.map(([header, width]): TableColumn => ({ header, width, align: 'right' })),
    ],
    rows: scorecard.map((score): TableCell[] | StyledRow =>
      score.no_data
        ? { cells: [`${score.denumire} — fără date pe perioadă`], fill: pdfPalette.altRow }
        : [score.denumire, ...scoreColumns.map(([, , value]) => value(score))],
    ),
    size: 8,
  });
}

async function drawConsolidated(pdf: Pdf, { consolidat }: GroupReport): Promise<void> {
  heading(pdf, 'Situații consolidate (sumar)', 12);
  // The summary leaves out the balance sheet's sub-rows; the profit and loss rows are all kept.
  const rows = [...consolidat.pnl, ...consolidat.bilant.filter(({ sub }) => !sub)];
  // Eliminations arrive as amounts to take away, so the minus sign is added here: 1250 is printed
  // with a minus before it, and 0 as a dash. Total rows are shaded and bold.
  await drawTable(pdf, {
    columns: [
      { header: 'Poziție' },
      ...['Agregat', 'Eliminări', 'Consolidat'].map((header): TableColumn => ({
        header,
        width: 130,
        align: 'right',
      })),
    ],
    rows: rows.map(({ eticheta, agregat, eliminari, consolidat: rest, total }): StyledRow => ({
      cells: [
        eticheta,
        fmtWhole(agregat),
        eliminari === 0 ? '—' : `\u2212${fmtWhole(eliminari)}`,
        fmtWhole(rest),
      ],
      ...(total && { fill: pdfPalette.gray100, style: { face: 'Bold' } }),
    })),
    size: 8,
  });
  await drawList(pdf, consolidat.note, { face: 'Italic', size: 7.5, colour: pdfPalette.gray500, after: 1 });
}

/**
 * Typed by the kinds of alert, so a new kind does not compile until it has a colour.
 */
const alertColours: Record<GroupAlert['tip'], string> = {
  preturi_transfer: pdfPalette.danger,
  verificari: pdfPalette.danger,
  grup_tva: pdfPalette.warning,
  dependenta: pdfPalette.warning,
};

async function drawAlerts(pdf: Pdf, { alerte }: GroupReport): Promise<void> {
  heading(pdf, 'Alerte de grup', 12);
  if (alerte.length === 0) paragraph(pdf, 'Nicio alertă pe această perioadă.');
  // A list takes one colour, so each alert is drawn as a list of its own.
  for (const { tip, mesaj } of alerte) await drawList(pdf, [mesaj], { colour: alertColours[tip] });
}

/**
 * Keeps a group with many differences from filling page after page; the rest is only counted.
 */
const shownFindings = 25;

async function drawMirror(pdf: Pdf, { oglinda, facturi_comparate }: GroupReport): Promise<void> {
  heading(pdf, 'Verificarea în oglindă (intragrup)', 12);
  // Tested before the findings: with nothing compared there are no findings either, and the
  // success message below would claim an agreement that nobody checked.
  if (facturi_comparate === 0) {
    paragraph(pdf, 'Nu există facturi intragrup de comparat pe această perioadă.');
    return;
  }
  if (oglinda.length === 0) {
    const allClear = 'Toate facturile intragrup au corespondent în declarația partenerului.';
    paragraph(pdf, allClear, { colour: pdfPalette.success });
    return;
  }
  const texts = oglinda.slice(0, shownFindings).map(({ detaliu }) => detaliu);
  await drawList(pdf, texts, { size: 8.5, colour: darkRed });
  // With 30 findings, 25 are listed and the closing line speaks of 5 more; with 25 or fewer there
  // is no such line.
  const rest = oglinda.length - shownFindings;
  if (rest <= 0) return;
  const more = `… și încă ${counted(rest, 'diferență', 'diferențe')} (vezi aplicația).`;
  paragraph(pdf, more, { face: 'Italic', size: 8, colour: pdfPalette.gray500 });
}

async function drawOpenBalances(pdf: Pdf, { solduri_reciproce, intragrup }: GroupReport): Promise<void> {
  // Balances whose difference is explained by invoices in transit are already marked ok and do not
  // appear.
  const open = solduri_reciproce.filter(({ ok }) => !ok);
  if (open.length === 0) return;
  heading(pdf, 'Solduri reciproce neînchise', 12);
  // Falls back to the code where the report has no name for it.
  const nameOf = (cui: string) => intragrup.denumiri[cui] ?? cui;
  const texts = open.map(
    ({ creditor, debitor, creanta, datorie, diferenta }) =>
      `${nameOf(creditor)} are creanță ${fmtNum(creanta)} lei pe ${nameOf(debitor)}, care înregistrează datorie ${fmtNum(datorie)} lei (diferență ${fmtNum(diferenta)}).`,
  );
  await drawList(pdf, texts, { size: 8.5, colour: darkRed });
}

/**
 * Declared below the functions that use it, which works because they run only after the module has
 * loaded.
 */
const darkRed = '#991b1b';

/**
 * Null means that the ratio could not be told and prints as a dash, while a true 0 is printed as a
 * number.
 */
const ratio = (value: number | null) => (value === null ? '—' : fmtNum(value));
