/*
 * Draws the financial part of a company's PDF: the risk score with its findings, a table of
 * figures, line charts and the Altman cards. Each exported function draws one section at the
 * document's current height and leaves doc.y below it, so the order of calls is the order on the
 * page. A section without data returns before its title, which keeps empty headings out. The fixed
 * heights passed to title and the steps added to doc.y belong to the shapes drawn here and must
 * change with them.
 */
import type { AltmanYear, BilantIndicators, FinancialRisk } from '../../../../contract/bilant.ts';
import {
  drawLinePanels,
  drawTable,
  ensureSpace,
  fmt,
  type LinePanel,
  paragraph,
  type Pdf,
  pdfPalette,
  roundRect,
  write,
} from '../../../base/documents/pdf.ts';
import { title } from './standing.ts';

/* What a company's filed statements say. */

type Figure = {
  /**
   * Keeps the names whose value is a number or null, so that a text such as the company name
   * cannot become a row of the table.
   */
  [Name in keyof BilantIndicators]: BilantIndicators[Name] extends number | null ? Name : never;
}[keyof BilantIndicators];

/**
 * The order here is the order of the table. A colour applies to values above zero, so a loss of 0
 * is not painted red.
 */
const rows: [label: string, figure: Figure, colour?: string][] = [
  ['Cifra de afaceri', 'cifraAfaceri'],
  ['Venituri totale', 'venituriTotale'],
  ['Cheltuieli totale', 'cheltuieliTotale'],
  ['Profit brut', 'profitBrut', pdfPalette.success],
  ['Pierdere brută', 'pierdereBruta', pdfPalette.danger],
  ['Profit net', 'profitNet', pdfPalette.success],
  ['Pierdere netă', 'pierdereNeta', pdfPalette.danger],
  ['Active imobilizate', 'activeImobilizate'],
  ['Active circulante', 'activeCirculante'],
  ['Stocuri', 'stocuri'],
  ['Creanțe', 'creante'],
  ['Casa și conturi', 'casaSiConturi'],
  ['Datorii', 'datorii'],
  ['Capitaluri', 'capitaluri'],
  ['Nr. mediu salariați', 'nrMediuSalariati'],
];

/**
 * There is no grey look; drawRisk uses the warning look in its place.
 */
const riskLooks = {
  success: { fill: '#dcfce7', text: '#166534', bar: '#22c55e' },
  warning: { fill: '#fef3c7', text: '#92400e', bar: '#eab308' },
  danger: { fill: '#fee2e2', text: '#991b1b', bar: '#ef4444' },
};

const findings = {
  success: { sign: '✓', colour: pdfPalette.success },
  warning: { sign: '⚠', colour: pdfPalette.warning },
  danger: { sign: '✗', colour: pdfPalette.danger },
};

/**
 * A null score means that there was nothing to judge, and the section is left out.
 */
export function drawRisk(pdf: Pdf, risk: FinancialRisk): void {
  if (risk.score === null) return;
  // The height grows with the findings, 14 for each as in drawLine: three of them ask for 85 + 42
  // = 127.
  title(pdf, 'Evaluare risc financiar', 85 + 14 * risk.details.length);
  const { doc, left, width } = pdf;
  const look = risk.color === 'gray' ? riskLooks.warning : riskLooks[risk.color];
  // Capped so that the bar below cannot run past its track.
  const score = Math.min(100, risk.score);
  roundRect(pdf, left, doc.y, 70, 18, 9, look.fill);
  const level = { face: 'Bold', size: 9, colour: look.text, align: 'center', width: 62 } as const;
  write(pdf, risk.level, left + 4, doc.y + 4.5, level);
  write(pdf, `Scor: ${score}/100`, left + 80, doc.y + 4.5, { face: 'Bold' });
  // The shapes and texts above are placed by coordinates, so the position is moved by hand: 18 for
  // the badge and 7 of space.
  doc.y += 25;
  roundRect(pdf, left, doc.y, width, 6, 3, pdfPalette.gray200);
  // The bar lies over the grey track and must be drawn after it. A score of 40 covers 40% of the
  // width; at 0 there is no bar.
  if (score > 0) roundRect(pdf, left, doc.y, (width * score) / 100, 6, 3, look.bar);
  doc.y += 14;
  for (const { type, text } of risk.details) {
    const { sign, colour } = findings[type];
    drawLine(pdf, sign, text, colour);
  }
}

function drawLine(pdf: Pdf, sign: string, text: string, colour: string): void {
  // Space is asked for before doc.y is read, since a new page changes it. The sign and its text
  // then start at the same height.
  ensureSpace(pdf, 14);
  write(pdf, sign, pdf.left, pdf.doc.y, { colour });
  // The indent keeps the text, wrapped lines included, clear of the sign.
  paragraph(pdf, text, { colour, indent: 14, after: 2 });
}

/**
 * Must be awaited before the next section is drawn, since the table is finished asynchronously and
 * moves the position.
 */
export async function drawFigures(pdf: Pdf, years: BilantIndicators[]): Promise<void> {
  // A row stays when at least one year has a value other than 0 or null. Turnover thus disappears
  // for a company whose years all lack it.
  const told = rows.filter(([, figure]) => years.some((year) => year[figure]));
  if (told.length === 0) return;
  title(pdf, 'Date financiare', 60);
  await drawTable(pdf, {
    greyHead: true,
    size: 8,
    rowHeight: 18,
    columns: [
      { header: 'Indicator', width: 130 },
      ...years.map(({ an }) => ({ header: String(an), align: 'right' as const })),
    ],
    rows: told.map(([label, figure, colour]) => [
      label,
      ...years.map((year) => {
        // A null in a row that another year keeps is shown as 0.
        const value = year[figure] ?? 0;
        const unit = figure === 'nrMediuSalariati' ? '' : ' lei';
        return { text: whole(value) + unit, ...(colour && value > 0 ? { colour } : {}) };
      }),
    ]),
  });
}

/**
 * A line needs two points, so a single year gets no charts.
 */
export function drawCharts(pdf: Pdf, years: BilantIndicators[]): void {
  if (years.length < 2) return;
  // Drops panels in which every value is 0. A negative value counts as content, so a year of pure
  // loss still has its profit line.
  const panels = panelsOf(years).filter(({ series }) => series.some(({ values }) => values.some(Boolean)));
  if (panels.length === 0) return;
  // The title with its first row.
  title(pdf, 'Grafice', 175);
  drawLinePanels(pdf, panels);
}

function panelsOf(years: BilantIndicators[]): LinePanel[] {
  const labels = years.map(({ an }) => String(an));
  // Builds a series with one value per year, in the same order as the labels; the two must keep
  // the same length.
  const line = (name: string, colour: string, valueOf: (year: BilantIndicators) => number) => ({
    name,
    colour,
    values: years.map(valueOf),
  });
  // Profit and loss are filed as two figures that are not negative here, so the profit line shows
  // their difference: profit 0 and loss 100 give -100.
  return [
    {
      title: 'Venituri, Cheltuieli, Profit',
      labels,
      series: [
        line('Venituri totale', '#3b82f6', (year) => year.venituriTotale),
        line('Cheltuieli totale', '#ef4444', (year) => year.cheltuieliTotale),
        line('Profit brut', '#22c55e', (year) => year.profitBrut - year.pierdereBruta),
      ],
    },
    {
      title: 'Nr. mediu salariați',
      labels,
      isCount: true,
      series: [line('Nr. mediu salariați', '#8b5cf6', (year) => year.nrMediuSalariati)],
    },
    { title: 'Datorii', labels, series: [line('Datorii', '#f59e0b', (year) => year.datorii)] },
    {
      title: 'Active imobilizate & Stocuri',
      labels,
      series: [
        line('Active imobilizate', '#06b6d4', (year) => year.activeImobilizate),
        line('Stocuri', '#f97316', (year) => year.stocuri),
      ],
    },
    {
      title: 'Casa și conturi la bănci',
      labels,
      series: [line('Casa și conturi', '#22c55e', (year) => year.casaSiConturi)],
    },
  ];
}

const altmanLooks = {
  success: { border: '#22c55e', fill: '#f0fdf4', text: '#166534' },
  warning: { border: '#eab308', fill: '#fefce8', text: '#854d0e' },
  danger: { border: '#ef4444', fill: '#fef2f2', text: '#991b1b' },
  gray: { border: '#9ca3af', fill: '#f9fafb', text: '#6b7280' },
};

/**
 * Places the years side by side as cards of equal width, then the legend below them.
 */
export function drawAltman(pdf: Pdf, years: AltmanYear[]): void {
  if (years.length === 0) return;
  title(pdf, 'Scor Altman Z', 125);
  const { doc } = pdf;
  // Kept once for the whole row, so that the cards stay level whatever the writing does to doc.y.
  const top = doc.y;
  // The gaps of 10 are taken off before dividing. With 500 to fill, five years would get (500 -
  // 40) / 5 = 92 and are held to 90, while six get 75.
  const width = Math.min(90, (pdf.width - (years.length - 1) * 10) / years.length);
  for (const [place, year] of years.entries()) {
    const x = pdf.left + place * (width + 10);
    const look = altmanLooks[year.color];
    doc.lineWidth(1).roundedRect(x, top, width, 70, 5).fillAndStroke(look.fill, look.border);
    const line = { colour: look.text, align: 'center', width: width - 8 } as const;
    write(pdf, String(year.an), x + 4, top + 5, { ...line, size: 8 });
    // companyReport filters out years without a score, so the 0 is there for the type and for
    // other callers.
    write(pdf, fmt(year.zScore ?? 0), x + 4, top + 15, { ...line, face: 'Bold', size: 16 });
    write(pdf, `Zona ${year.zona}`, x + 4, top + 35, { ...line, size: 7 });
    const factors = [year.x1, year.x2, year.x3, year.x4, year.x5].map(
      (factor, index) => `X${index + 1}=${fmt(factor)}`,
    );
    // Three factors on one line and two on the next, since five would not fit the narrow card.
    write(pdf, factors.slice(0, 3).join(' '), x + 4, top + 48, { ...line, size: 5.5 });
    write(pdf, factors.slice(3).join(' '), x + 4, top + 56, { ...line, size: 5.5 });
  }
  // 70 for the card and 6 of space, counted from the top of the row and not from the last text
  // written.
  doc.y = top + 76;
  const zones = "Z' > 2,9 = Zona sigură  |  1,23 < Z' < 2,9 = Zona gri  |  Z' < 1,23 = Zona pericol";
  paragraph(pdf, zones, { face: 'Italic', size: 7, colour: pdfPalette.gray500 });
}

/**
 * Rounds to whole units and groups the thousands even in four-digit numbers: 1234.5 becomes
 * "1.235".
 */
function whole(value: number): string {
  return Math.round(value).toLocaleString('ro-RO', { useGrouping: 'always' });
}
