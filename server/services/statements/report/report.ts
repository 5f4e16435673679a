import {
  drawBars,
  drawTable,
  ensureSpace,
  fmt,
  fmtPct,
  houseFooter,
  moveDown,
  openPdf,
  pdfPalette,
  section,
  subtitle,
  type Pdf,
  type TableCell,
  type TableColumn,
} from '../../../base/documents/pdf.ts';
import { round2 } from '../../../utils/money.ts';
import type { AccountSum, SaftReportData } from './reportData.ts';
import { reportFigures, type ReportFigures } from './reportFigures.ts';
import { t, type Language, type Texts } from './texts/index.ts';

/** A report under the pen: what every page of it is drawn from. */
export interface Report {
  pdf: Pdf;
  lang: Language;
  t: <Key extends keyof Texts>(key: Key) => Texts[Key];
  data: SaftReportData;
  figures: ReportFigures;
  period: string;
}

export async function openReport(data: SaftReportData, lang: Language): Promise<Report> {
  const text: Report['t'] = (key) => t(lang, key);
  const { imp } = data;
  const period = periodLabel(imp);
  const pdf = await openPdf({
    title: `${text('title')} — ${imp.company_name || 'N/A'}`,
    author: 'Delmaro',
    language: lang,
    footer: houseFooter(
      `${imp.company_name || 'Corvanta'} — ${period}`,
      text('footerGenerated'),
      text('page'),
    ),
  });
  return { pdf, lang, t: text, data, figures: reportFigures(data), period };
}

/** As the file tells it, a single month once; else from its months, where "?" stands for what is missing. */
export function periodLabel(imp: SaftReportData['imp']): string {
  if (imp.perioada && imp.perioada !== '/ - /') return [...new Set(imp.perioada.split(' - '))].join(' - ');
  const month = (number: number | null, year: number | null) =>
    `${number ? String(number).padStart(2, '0') : '?'}/${year || '?'}`;
  return `${month(imp.period_start, imp.period_start_year)} — ${month(imp.period_end, imp.period_end_year)}`;
}

export const lei = (amount: number) => `${fmt(amount)} RON`;

/** Above zero with its sign, as changes are written. */
export const signed = (amount: number) => `${round2(amount) > 0 ? '+' : ''}${fmt(amount)}`;

/** A share of the revenues; "-" where there are none. */
export const margin = ({ totalVenituri }: ReportFigures, share: number) =>
  fmtPct(totalVenituri > 0 ? share : null);

/** The colour of a figure that is good above zero. */
export const goodAbove = (amount: number) => (amount >= 0 ? pdfPalette.success : pdfPalette.danger);

/** Opens a section on the page where its boxes and its first table have room. */
export function openSection({ pdf }: Report, title: string, about: string | null, rows: number): void {
  ensureSpace(pdf, 110 + roomFor(rows));
  section(pdf, title);
  if (about !== null) subtitle(pdf, about);
}

/** The words above a table, on the page where the table begins. */
export function caption({ pdf }: Report, text: string, rows: number): void {
  ensureSpace(pdf, 20 + roomFor(rows));
  moveDown(pdf, 3);
  subtitle(pdf, text);
}

/** A short table stays whole; a long one has room to begin. */
function roomFor(rows: number): number {
  const height = 26 + 15 * (rows + 1);
  return height <= 250 ? height : 90;
}

/** A table of the report; rows that begin with "TOTAL" stand out. */
export async function table(
  { pdf }: Report,
  columns: [header: string, width: number | undefined, align?: TableColumn['align']][],
  rows: TableCell[][],
  totals?: TableCell[],
): Promise<void> {
  await drawTable(pdf, {
    // Names are told whole.
    columns: columns.map(([header, width, align]) => ({ header, width, align, wrap: align === undefined })),
    rows: rows.map((cells) =>
      cells.some((cell) => typeof cell === 'string' && /^(TOTAL|=)/.test(cell))
        ? { cells, style: { face: 'Bold' } }
        : cells,
    ),
    totals,
  });
}

/** Accounts with one amount each. */
export async function accountTable(
  report: Report,
  header: 'valueRON' | 'toPayRON' | 'toRecoverRON',
  accounts: AccountSum[],
  total?: [label: string, amount: number],
): Promise<void> {
  const { t: text } = report;
  await table(
    report,
    [
      [text('account'), 0.12],
      [text('description'), 0.58],
      [text(header), 0.3, 'right'],
    ],
    accounts.map(({ account_id, account_description, sold }) => [account_id, account_description, fmt(sold)]),
    total && ['', total[0], fmt(total[1])],
  );
}

/** Amounts of accounts beside each other: of very many accounts, the largest. */
export function drawAccountBars(report: Report, title: string, accounts: AccountSum[]): void {
  const most = 15;
  const shown =
    accounts.length > most ? [...accounts].sort((a, b) => b.sold - a.sold).slice(0, most) : accounts;
  const bars = shown.map(({ account_id, account_description, sold }) => ({
    label: `${account_id} ${account_description ?? ''}`,
    // One below zero shows a stub beside its amount.
    value: Math.max(0, sold),
    text: fmt(sold),
  }));
  drawBars(report.pdf, bars, pdfPalette.primary, 180, title);
}

/** Accounts with what they open and close with, and the change between. */
export async function balanceTable(
  report: Report,
  accounts: { account_id: string; account_description: string | null; opening: number; closing: number }[],
  total?: { label: string; opening: number; closing: number },
): Promise<void> {
  const { t: text } = report;
  const amounts = ({ opening, closing }: { opening: number; closing: number }) => [
    fmt(opening),
    fmt(closing),
    signed(closing - opening),
  ];
  await table(
    report,
    [
      [text('account'), 0.09],
      [text('description'), 0.35],
      [text('openingBalance'), 0.19, 'right'],
      [text('closingBalance'), 0.19, 'right'],
      [text('variation'), 0.18, 'right'],
    ],
    accounts.map((account) => [account.account_id, account.account_description, ...amounts(account)]),
    total && ['', total.label, ...amounts(total)],
  );
}
