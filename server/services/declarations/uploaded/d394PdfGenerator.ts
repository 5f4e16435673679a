/*
 * Draws the analysis of one stored declaration as a PDF: a cover head, numbered sections of
 * tables, boxes and bars, and a closing note. `generateD394Pdf` gathers the figures first and then
 * runs the drawing functions strictly one after another, because they share one document and each
 * goes on where the one before left its vertical position. The figures come ready from the report
 * queries; what is worked out here is the VAT difference, the change between the last two periods
 * and the lengths of bars.
 */
import type PDFDocument from 'pdfkit';
import { counted } from '../../../../contract/counts.ts';
import type {
  DeclarationEvolution,
  DeclarationReport,
  PartnerRotationMonth,
} from '../../../../contract/declarationReports.ts';
import {
  closingNote,
  drawBars,
  drawCoverHead,
  drawStatBoxes,
  drawTable,
  ensureSpace,
  fmt,
  fmtPct,
  hLine,
  houseFooter,
  moveDown,
  openPdf,
  paragraph,
  type Pdf,
  pdfPalette,
  roundRect,
  section,
  subtitle,
  type TableCell,
  type TableColumn,
  trunc,
  write,
} from '../../../base/documents/pdf.ts';
import { romanianDate, withShownDays } from '../../../utils/clock.ts';
import { getEvolutieData, getParteneriNouRecurenti, getReportData, periodLabel } from './d394Reports.ts';

const { primary, success, warning, danger, purple } = pdfPalette;

/** The analysis of one declaration, with what came before it of the same company. */
export async function generateD394Pdf(importId: number): Promise<InstanceType<typeof PDFDocument>> {
  const { import: declaration, ...report } = await getReportData(importId);
  const { cui, user_id: userId, tip_declaratie, company_name: company } = declaration;
  // An empty type counts as D394, and the same value goes into the titles and into the search for
  // the company's other declarations.
  const type = tip_declaratie || 'D394';
  const series = { cui, userId, type };
  // Both queries run before the PDF is opened, so an error in them leaves no half-drawn document
  // behind.
  const evolution = await getEvolutieData(series);
  const rotation = await getParteneriNouRecurenti(series);

  const period = periodLabel(declaration);
  const pdf = await openPdf({
    title: `Raport ${type} — ${company || 'N/A'}`,
    author: 'Delmaro',
    footer: houseFooter(`${company || type} — ${period}`, 'Raport generat de Corvanta'),
  });
  drawCoverHead(pdf, `RAPORT ANALITIC ${type}`, company || 'N/A');
  const facts = [`CUI: ${cui || 'N/A'}`, `Perioada: ${period}`, `Generat: ${withShownDays(romanianDate())}`];
  paragraph(pdf, facts.join('  ·  '), { size: 8, colour: pdfPalette.gray500, after: 6 });
  hLine(pdf);

  drawSummary(pdf, report, type);
  // Each section with a table must be awaited: the table is drawn asynchronously, and the next
  // section would otherwise start before it has ended and write over it.
  await drawBalance(pdf, report);
  await drawSynthesis(pdf, report);
  await drawRates(pdf, report);
  await drawTopPartners(pdf, report);
  await drawConcentration(pdf, report);
  await drawPartnerTypes(pdf, report);
  // A single month has nothing to be compared with. The section numbers are fixed in the headings,
  // so leaving this one out makes the report go from 7 straight to 9.
  if (evolution && evolution.months.length > 1) await drawEvolution(pdf, evolution);
  if (rotation) await drawRotation(pdf, rotation);
  closingNote(
    pdf,
    `Acest raport a fost generat automat de Corvanta pe baza datelor din declarația ${type}. Verificați ` +
      'corectitudinea datelor sursă.',
  );
  return pdf.doc;
}

/**
 * The width is a share of the table's width. The columns of each table here add up to 1, which a
 * new or widened column has to respect.
 */
const text = (header: string, width: number): TableColumn => ({ header, width });
const figure = (header: string, width: number): TableColumn => ({ header, width, align: 'right' });
/**
 * Cells are matched to columns by position, so the two lists must change together. The returned
 * promise has to be awaited before anything else is drawn.
 */
const table = (pdf: Pdf, columns: TableColumn[], rows: TableCell[][], totals?: TableCell[]) =>
  drawTable(pdf, { columns, rows, totals, headHeight: 22, repeatHead: false });
const lei = (amount: number) => `${fmt(amount)} RON`;

/**
 * The difference is the collected VAT less the deducted VAT: 1900 and 700 give 1200, and it turns
 * negative when more was deducted. The note below the boxes keeps it from being read as VAT to
 * pay.
 */
function drawSummary(pdf: Pdf, { totals }: DeclarationReport, type: string): void {
  const { totalOps, totalParteneri, tvaColectat, tvaDedus } = totals;
  section(pdf, '1. Sumar General');
  drawStatBoxes(pdf, [
    { label: 'Operațiuni', value: String(totalOps), colour: primary },
    { label: 'Parteneri', value: String(totalParteneri), colour: primary },
    { label: 'TVA colectat', value: lei(tvaColectat), colour: success },
    { label: 'TVA dedus', value: lei(tvaDedus), colour: danger },
    { label: 'Diferență TVA', value: lei(tvaColectat - tvaDedus), colour: warning },
  ]);
  const note = `⚠ Include numai facturile din declarația ${type} și nu reprezintă TVA de plată.`;
  paragraph(pdf, note, { face: 'Italic', size: 7, colour: pdfPalette.gray500, after: 4 });
}

async function drawBalance(pdf: Pdf, { balantaTva, totals }: DeclarationReport): Promise<void> {
  // The amounts of the total row come from the balance itself, its number of operations from the
  // general totals.
  const { rows, totalBaza, totalTva } = balantaTva;
  section(pdf, '2. Balanță TVA');
  subtitle(pdf, 'Sumar pe tipuri de operațiuni — bază impozabilă și TVA');
  await table(
    pdf,
    [
      text('Tip operațiune', 0.4),
      figure('Nr. op.', 0.14),
      figure('Bază impozabilă', 0.26),
      figure('TVA', 0.2),
    ],
    rows.map(({ label, count, baza, tva }) => [label, count, fmt(baza), fmt(tva)]),
    ['TOTAL', totals.totalOps, fmt(totalBaza), fmt(totalTva)],
  );
  // A bar cannot have a negative length, and corrections can push a base below zero. A base of
  // -500 gets a bar of 500, while its text keeps the minus sign.
  const bars = rows.map(({ label, baza }) => ({ label, value: Math.abs(baza), text: fmt(baza) }));
  drawBars(pdf, bars, primary, 130);
}

async function drawSynthesis(pdf: Pdf, { sintezaTipuri }: DeclarationReport): Promise<void> {
  section(pdf, '3. Sinteză pe Tipuri Operațiuni + Cote TVA');
  subtitle(pdf, 'Detalierea fiecărui tip de operație cu cota TVA aferentă');
  await table(
    pdf,
    [
      text('Tip', 0.14),
      figure('Cotă %', 0.1),
      figure('Nr. op.', 0.12),
      figure('Bază', 0.27),
      figure('TVA', 0.24),
      figure('Partn.', 0.13),
    ],
    sintezaTipuri.map(({ tip, cota, count, baza, tva, parteneri }) => [
      tip,
      `${cota}%`,
      count,
      fmt(baza),
      fmt(tva),
      parteneri,
    ]),
  );
}

async function drawRates(pdf: Pdf, { distributieCote }: DeclarationReport): Promise<void> {
  section(pdf, '4. Distribuție pe Cote TVA');
  await table(
    pdf,
    [
      text('Cotă TVA', 0.13),
      figure('Nr. op.', 0.13),
      figure('Bază impozabilă', 0.28),
      figure('TVA', 0.26),
      figure('% din total', 0.2),
    ],
    distributieCote.map(({ cota, count, baza, tva, procent }) => [
      `${cota}%`,
      count,
      fmt(baza),
      fmt(tva),
      fmtPct(procent),
    ]),
  );
  // Unlike the bases in the balance, a negative share gets an empty bar rather than one of its
  // absolute size. The text still shows the true percentage.
  const bars = distributieCote.map(({ cota, procent }) => ({
    label: `${cota}%`,
    value: Math.max(0, procent),
    text: fmtPct(procent),
  }));
  drawBars(pdf, bars, primary, 50);
}

/**
 * Draws the partners in the order in which the report gives them: the ranking and the limit of
 * twenty are not applied here. The rank is just the position plus one, and long names are cut at
 * 38 characters to suit their column.
 */
async function drawTopPartners(pdf: Pdf, { topParteneri }: DeclarationReport): Promise<void> {
  section(pdf, '5. Top 20 Parteneri');
  subtitle(pdf, 'Clasificare după valoarea bazei impozabile (valoare absolută)');
  await table(
    pdf,
    [
      { header: '#', width: 0.05, align: 'center' },
      text('Partener', 0.35),
      text('CUI', 0.14),
      figure('Bază impozabilă', 0.22),
      figure('TVA', 0.16),
      figure('Fact.', 0.08),
    ],
    topParteneri.map(({ cui, den, baza, tva, nrFact }, index) => [
      index + 1,
      trunc(den, 38),
      cui,
      fmt(baza),
      fmt(tva),
      nrFact,
    ]),
  );
}

/**
 * The boxes and the note speak of all partners, while the table shows no more than the first 15
 * rows. The cumulative percentages were worked out before this cut, so it does not change them. If
 * 8 partners of 40 make up 80% of the volume, the concentration is 20%.
 */
async function drawConcentration(pdf: Pdf, { concentrarePareto }: DeclarationReport): Promise<void> {
  const { totalParteneri, pareto80Count, pareto80Pct, rows } = concentrarePareto;
  section(pdf, '6. Concentrare Parteneri (Pareto 80/20)');
  drawStatBoxes(pdf, [
    { label: 'Total parteneri', value: String(totalParteneri), colour: primary },
    { label: 'Parteneri pentru 80%', value: String(pareto80Count), colour: warning },
    { label: 'Concentrare', value: `${fmtPct(pareto80Pct)} din parteneri`, colour: danger },
  ]);
  const note = `Doar ${counted(pareto80Count, 'partener', 'parteneri')} (${fmtPct(pareto80Pct)}) generează 80% din volumul total.`;
  paragraph(pdf, note, { face: 'Italic', size: 8, colour: pdfPalette.gray600, after: 6 });
  await table(
    pdf,
    [
      { header: '#', width: 0.05, align: 'center' },
      text('Partener', 0.41),
      figure('Bază impozabilă', 0.24),
      figure('% individual', 0.15),
      figure('% cumulativ', 0.15),
    ],
    rows
      .slice(0, 15)
      .map(({ den, baza, pct, cumulativePct }, index) => [
        index + 1,
        trunc(den, 42),
        fmt(baza),
        fmtPct(pct),
        fmtPct(cumulativePct),
      ]),
  );
}

async function drawPartnerTypes(pdf: Pdf, { analizaTipPartener }: DeclarationReport): Promise<void> {
  section(pdf, '7. Analiză Tip Partener');
  await table(
    pdf,
    [
      text('Tip partener', 0.32),
      figure('Nr. operațiuni', 0.14),
      figure('Parteneri unici', 0.14),
      figure('Bază impozabilă', 0.22),
      figure('TVA', 0.18),
    ],
    analizaTipPartener.map(({ label, count, parteneri, baza, tva }) => [
      label,
      count,
      parteneri,
      fmt(baza),
      fmt(tva),
    ]),
  );
  // The length of a bar follows the base, but its text tells the number of partners, so a long bar
  // may well stand beside a small number.
  const bars = analizaTipPartener.map(({ label, baza, parteneri }) => ({
    label,
    value: Math.abs(baza),
    text: counted(parteneri, 'partener', 'parteneri'),
  }));
  drawBars(pdf, bars, purple, 160);
}

async function drawEvolution(pdf: Pdf, { companyName, cui, months }: DeclarationEvolution): Promise<void> {
  section(pdf, '8. Evoluție Lunară');
  subtitle(pdf, `Comparație între perioadele încărcate pentru ${companyName || 'N/A'} (CUI: ${cui})`);
  await table(
    pdf,
    [
      text('Perioadă', 0.13),
      figure('Bază impozabilă', 0.23),
      figure('TVA', 0.2),
      figure('Partn.', 0.11),
      figure('Op.', 0.11),
      figure('Erori', 0.11),
      figure('Avert.', 0.11),
    ],
    months.map(({ label, totalBaza, totalTva, parteneri, operatiuni, errors, warnings }) => [
      label,
      fmt(totalBaza),
      fmt(totalTva),
      parteneri,
      operatiuni,
      errors,
      warnings,
    ]),
  );
  // Expects the months from the oldest to the newest, as the last two are compared. With fewer
  // than two months `last` is undefined and the note is left out.
  const [before, last] = months.slice(-2);
  if (before && last) {
    const [base, vat] = [
      changeOf(before.totalBaza, last.totalBaza),
      changeOf(before.totalTva, last.totalTva),
    ];
    const note = `Variație față de luna precedentă: Bază ${base}%  ·  TVA ${vat}%`;
    paragraph(pdf, note, { face: 'Italic', size: 8, colour: pdfPalette.gray600, after: 6 });
  }
  const bars = months.map(({ label, totalBaza }) => ({
    label,
    value: Math.abs(totalBaza),
    text: fmt(totalBaza),
  }));
  drawBars(pdf, bars, primary, 60);
}

/** "+12,5" or "-3,0", in percent. */
function changeOf(before: number, now: number): string {
  // Dividing by the absolute value makes the sign follow the direction even from a negative start:
  // from -200 to -100 is +50, not -50. From zero no percentage can be worked out, so the change is
  // given as 0.
  const change = before === 0 ? 0 : ((now - before) / Math.abs(before)) * 100;
  const written = Math.abs(change).toFixed(1).replace('.', ',');
  // The sign is chosen after rounding: -0,04 is written "0,0" and gets a plus, so "-0,0" never
  // appears. From 800 to 900 gives "+12,5".
  return `${change < 0 && written !== '0,0' ? '-' : '+'}${written}`;
}

/**
 * Expects the oldest month first. That month has none before it to compare with, so its partners
 * all stand as new, without a plus, and the last two columns get a dash. The bars below the table
 * therefore begin with the second month.
 */
async function drawRotation(pdf: Pdf, months: PartnerRotationMonth[]): Promise<void> {
  section(pdf, '9. Parteneri Noi vs. Recurenți');
  await table(
    pdf,
    [
      text('Perioadă', 0.2),
      ...['Total', 'Noi', 'Recurenți', 'Pierduți'].map((header) => figure(header, 0.2)),
    ],
    months.map(({ label, total, noi, recurenti, pierduti }, index) =>
      index === 0
        ? [label, total, total, '-', '-']
        : [label, total, `+${noi}`, recurenti, pierduti > 0 ? `-${pierduti}` : '0'],
    ),
  );
  const small = { size: 7, colour: pdfPalette.gray700 };
  const { doc, left, width } = pdf;
  // Of the 180 points kept free, the label takes the first 60 on the left. The counts start 8
  // points after the longest bar, at 68 plus `room`, which leaves 112 for their width of 110.
  const room = width - 180;
  for (const { label, total, noi, recurenti } of months.slice(1)) {
    // Must come before `y` is read, since a page break moves the position to the top of a new
    // page.
    ensureSpace(pdf, 18);
    const { y } = doc;
    write(pdf, label, left, y + 3, { ...small, width: 55 });
    let x = left + 60;
    for (const [count, colour] of [
      [recurenti, primary],
      [noi, success],
    ] as const) {
      // Without this, the minimum length below would draw a sliver for nobody. It also avoids
      // dividing zero by zero in a month without partners.
      if (count === 0) continue;
      // With a `room` of 300 and 20 partners, 15 recurring ones take 225 points and 5 new ones the
      // next 75. Very small shares still get 2 points, so that they stay visible.
      const length = Math.max(2, (count / total) * room);
      roundRect(pdf, x, y, length, 12, 3, colour);
      x += length;
    }
    const counts = `${recurenti} rec. + ${noi} noi`;
    write(pdf, counts, left + 68 + room, y + 3, { ...small, colour: pdfPalette.gray500, width: 110 });
    // The position is set from the row's own `y`, so that whatever the texts did to it, each row
    // is 18 points high.
    doc.y = y + 18;
  }
  // Keeps the legend in one piece on its page. Its colours must be the ones used for the bars
  // above.
  ensureSpace(pdf, 18);
  const { y } = doc;
  for (const [index, [name, colour]] of [
    ['Recurenți', primary] as const,
    ['Noi', success] as const,
  ].entries()) {
    // Entries are 70 points apart: the squares stand at 60 and 130 from the left edge, each name
    // 14 points after the start of its square.
    roundRect(pdf, left + 60 + index * 70, y, 10, 10, 2, colour);
    write(pdf, name, left + 74 + index * 70, y + 1, small);
  }
  moveDown(pdf, 18);
}
