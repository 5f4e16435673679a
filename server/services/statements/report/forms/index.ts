/*
 * Draws four financial statements into an open PDF, one after another, each beginning on a new
 * page. The figures come from row maps in the report data, which hold an opening and a closing
 * amount under each row number. F10 and F20 join them to fixed line tables through `withValues`,
 * and F30 works out its own lines; these three share `drawForm`, while F40 sums groups of fixed
 * assets and draws plain tables. All of it writes to the same document, so the drawing functions
 * have to be awaited in turn.
 */
import {
  drawTable,
  fmt,
  moveDown,
  newPage,
  paragraph,
  pause,
  type Pdf,
} from '../../../../base/documents/pdf.ts';
import { currentYear } from '../../../../utils/clock.ts';
import { figure } from '../../../corelatii/texts.ts';
import { fixedAssetsOf, together } from '../../fixedAssets.ts';
import { firstDayOf, lastDayOf, resultHeadings } from '../../period.ts';
import type { BalanceType, Statement } from '../../statementRows.ts';
import type { SaftReportData } from '../reportData.ts';
import {
  drawFormHeader,
  drawFormRow,
  drawFormSection,
  drawFormTitle,
  type FormHead,
  type FormLabel,
  type FormValues,
} from './drawing.ts';
import { f10Lines, f20Lines, type FormLine, type FormRow } from './lines.ts';

/* The statements in the look of the official forms, in Romanian whatever the report's language. */

type Line = string | (FormLabel & { values: FormValues });

/** The abridged balance sheet. */
export async function drawF10(pdf: Pdf, data: SaftReportData): Promise<void> {
  const { start, end } = formDates(data);
  const { f10, loans } = data.forms;
  const valueOf = ({ rows }: FormRow, side: BalanceType) => sumOfRows(f10, rows, side);
  await drawForm(
    pdf,
    {
      title: 'BILANȚ prescurtat',
      subtitle: `la data de ${end}  ·  (formulele de calcul se referă la Nr.rd. din col. B)`,
      company: companyOf(data),
      headings: [start, end],
    },
    withValues(f10Lines, (row) => [valueOf(row, 'opening'), valueOf(row, 'closing')]),
  );
  if (loans === 0) return;
  moveDown(pdf, 6);
  paragraph(
    pdf,
    `Rândul 11 cuprinde tot ce se datorează din împrumuturi și leasing, ${figure(loans)} lei: fișierul SAF-T nu spune ce rate se plătesc peste mai mult de un an (rândul 14).`,
    { size: 7.5 },
  );
}

/** The profit-and-loss account. */
export async function drawF20(pdf: Pdf, data: SaftReportData): Promise<void> {
  const { headings, end } = formDates(data);
  const valueOf = ({ rows }: FormRow, side: BalanceType) => sumOfRows(data.forms.f20, rows, side);
  await drawForm(
    pdf,
    {
      title: 'CONTUL DE PROFIT ȘI PIERDERE',
      subtitle: `la data de ${end}  ·  date din jurnalul contabil (GLE)`,
      company: companyOf(data),
      headings,
    },
    withValues(f20Lines, (row) => [valueOf(row, 'opening'), valueOf(row, 'closing')]),
  );
}

/** What became of the profit. */
export async function drawF30(pdf: Pdf, data: SaftReportData): Promise<void> {
  const valueOf = (rd: number) => data.forms.f10.get(rd)?.closing ?? 0;
  const [profit, loss, carriedProfit, carriedLoss] = [valueOf(80), valueOf(81), valueOf(78), valueOf(79)];
  // With a profit of 100, no loss, 50 carried over as profit and 20 as loss, 130 is left to
  // distribute; if row 82 holds 30, the last line shows 100.
  const toDistribute = profit - loss + carriedProfit - carriedLoss;
  const distributed = valueOf(82);
  // The order matters: the printed numbers come from the position in this list, and the labels
  // cite those numbers in their formulas.
  const rows: [label: string, value: number, total?: boolean][] = [
    ['Profitul exercițiului financiar (ct. 121 sold C)', profit],
    ['Pierderea exercițiului financiar (ct. 121 sold D)', loss],
    ['Profitul reportat nerepartizat (ct. 117 sold C)', carriedProfit],
    ['Pierderea reportată neacoperită (ct. 117 sold D)', carriedLoss],
    ['TOTAL DE REPARTIZAT (rd. 01 − 02 + 03 − 04)', toDistribute, true],
    ['Repartizări din profit (ct. 129)', distributed],
    ['Profit nerepartizat / pierdere neacoperită (rd. 05 − 06)', toDistribute - distributed, true],
  ];
  // The index gives "01" to "07"; the fixed zero in front would be wrong from a tenth row on. The
  // first value is null because F30 has one column of amounts, under the second heading.
  await drawForm(
    pdf,
    {
      title: 'F30 — REPARTIZAREA PROFITULUI',
      subtitle: subtitleOf(data),
      headings: ['', 'Sume (RON)'],
    },
    rows.map(([label, value, total], index) => ({
      rd: `0${index + 1}`,
      label,
      total,
      values: [null, value],
    })),
  );
}

/** By their rows of the balance sheet, whose values are what is left of them. */
const fixedAssets: [name: string, firstRow: number, lastRow: number][] = [
  ['Imobilizări necorporale', 1, 6],
  ['Imobilizări corporale', 8, 16],
  ['Imobilizări financiare', 18, 23],
];

/** How the fixed assets and their depreciation went over the period. */
export async function drawF40(pdf: Pdf, data: SaftReportData): Promise<void> {
  drawFormTitle(pdf, {
    title: 'F40 — SITUAȚIA ACTIVELOR IMOBILIZATE',
    subtitle: subtitleOf(data),
  });
  const groups = fixedAssetsOf(data);
  const rows = fixedAssets.map(([name, first, last]) => {
    // False comes before true so that the gross values land in the first name and what lowers them
    // in the second.
    const [gross, lowered] = [false, true].map((lowers) => {
      // Both ends of the range count. Rows 7, 17 and 24 lie outside the three ranges; the abridged
      // balance sheet reads its totals for these kinds there.
      const ofKind = groups.filter(
        (group) => group.lowers === lowers && group.rd >= first && group.rd <= last,
      );
      // This order is that of the table columns, and `netOf` relies on it: place 0 is the opening
      // amount, place 3 the closing one.
      const { opening, increases, decreases, closing } = together(ofKind);
      return [opening, increases, decreases, closing];
    });
    return { name, gross: gross ?? [], lowered: lowered ?? [] };
  });
  // Gross 1000 and 1200 with 300 and 450 to take off give 700 at the start and 750 at the end.
  const netOf = ({ gross, lowered }: (typeof rows)[number]) =>
    [0, 3].map((place) => (gross[place] ?? 0) - (lowered[place] ?? 0));
  // Each function must return as many amounts as its table has headings, in the same order, since
  // cells and totals are matched by place.
  const tables: [title: string, headings: string[], valuesOf: (row: (typeof rows)[number]) => number[]][] = [
    ['I. VALORI BRUTE', ['Sold inițial', 'Creșteri', 'Reduceri', 'Sold final'], ({ gross }) => gross],
    [
      'II. AMORTIZĂRI ȘI AJUSTĂRI',
      ['Sold inițial', 'Amortizare', 'Reduceri', 'Sold final'],
      ({ lowered }) => lowered,
    ],
    ['III. VALORI NETE', ['Valoare netă inițială', 'Valoare netă finală'], netOf],
  ];
  for (const [title, headings, valuesOf] of tables) {
    paragraph(pdf, title, { face: 'Bold', size: 8, after: 3 });
    const values = rows.map(valuesOf);
    const width = headings.length === 2 ? 0.25 : 0.16;
    // Totals are summed from the numbers, before `fmt` turns them into text.
    await drawTable(pdf, {
      columns: [
        { header: 'Element' },
        ...headings.map((header) => ({ header, width, align: 'right' as const })),
      ],
      rows: rows.map(({ name }, index) => [name, ...(values[index] ?? []).map(fmt)]),
      totals: [
        'TOTAL',
        ...headings.map((_heading, place) => fmt(values.reduce((sum, row) => sum + (row[place] ?? 0), 0))),
      ],
    });
    moveDown(pdf, 6);
  }
}

/** The four forms, each on a new page. */
export async function drawForms(pdf: Pdf, data: SaftReportData): Promise<void> {
  for (const draw of [drawF10, drawF20, drawF30, drawF40]) {
    newPage(pdf);
    // Without the await, the next form would open its page while this one still has lines to draw,
    // as `drawForm` pauses between them.
    await draw(pdf, data);
  }
}

async function drawForm(pdf: Pdf, head: FormHead, lines: Line[]): Promise<void> {
  drawFormTitle(pdf, head);
  drawFormHeader(pdf, head.headings);
  for (const line of lines) {
    if (typeof line === 'string') drawFormSection(pdf, head, line);
    else drawFormRow(pdf, head, line, line.values);
    await pause(pdf);
  }
}

function withValues(lines: FormLine[], valuesOf: (row: FormRow) => FormValues): Line[] {
  // The line is copied, so the shared line tables never carry the values of one report into the
  // next.
  return lines.map((line) => (typeof line === 'string' ? line : { ...line, values: valuesOf(line) }));
}

/** A row below zero is taken off. */
function sumOfRows(statement: Statement, rows: number[], side: BalanceType): number {
  // The sign tells whether to add or take off, the absolute value which row to read: [36, -301]
  // with 900 and 200 gives 700. A row that the statement lacks counts as zero.
  return rows.reduce((sum, rd) => sum + Math.sign(rd) * (statement.get(Math.abs(rd))?.[side] ?? 0), 0);
}

function formDates({ imp }: SaftReportData) {
  // A missing or zero end month becomes December and a missing year the current one, in a copy
  // that leaves the import record as it was.
  const period = {
    ...imp,
    period_end: imp.period_end || 12,
    period_end_year: imp.period_end_year || currentYear(),
  };
  const { c1, c2 } = resultHeadings(period);
  return {
    year: period.period_end_year,
    start: firstDayOf(period),
    end: lastDayOf(period),
    headings: [c1, c2] satisfies FormHead['headings'],
  };
}

const companyOf = ({ imp }: SaftReportData) => `${imp.company_name || 'N/A'}  ·  CUI ${imp.cui || 'N/A'}`;
const subtitleOf = (data: SaftReportData) => `${companyOf(data)}  ·  ${formDates(data).year}`;
