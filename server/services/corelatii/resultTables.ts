/*
 * Turns rows of differences into folded HTML tables for the details of a result. Each exported
 * builder supplies the headings, a function that writes one row's cells, and advice built from all
 * rows; `collapsibleTable` puts them together and limits how many rows are written. The amounts
 * are shown as they come: nothing is reckoned here.
 */
import { fmtNum } from '../../utils/money.ts';
import { buildSuggestions } from './advice.ts';
import type { Rule } from './rules/rule.ts';
import { andMore, counted, markup } from './texts.ts';

/** Accounts whose opening balance plus turnover does not give the closing balance; "" without rows. */
export function buildBalanceEquationTable(rows: BalanceEquationRow[], rule: Rule): string {
  const titles = ['SI net', 'Rulaj D', 'Rulaj C', 'SF așteptat', 'SF găsit', 'Diferență'];
  // `plainText` in resultGroups.ts looks for the ending " — click pentru detalii" word for word to
  // replace it with a colon, so the two must change together.
  return collapsibleTable({
    summary: `Există ${counted(rows.length, 'cont', 'conturi')} cu Sold inițial + Rulaj ≠ Sold final — click pentru detalii`,
    head: `<th>Cont</th><th>Denumire</th>${titles.map((title) => `<th class="num">${title}</th>`).join('')}`,
    rows,
    cells(row) {
      // In the order of `titles`; the difference follows separately because its cell has a class
      // of its own.
      const amounts = [row.netOpening, row.rulajDebit, row.rulajCredit, row.expected, row.actual];
      return (
        nameCells(row) +
        amounts.map((amount) => `<td class="num">${fmtNum(amount)}</td>`).join('') +
        `<td class="num diff">${fmtNum(row.diff)}</td>`
      );
    },
    suggestions: buildSuggestions(rule, rows),
  });
}

/** Closing balances of the previous period against this period's opening ones; "" without rows. */
export function buildContinuityTable(
  rows: ContinuityRow[],
  prevPeriod: string,
  currPeriod: string,
  firstColLabel: string,
  summaryText: string,
  rule: Rule,
): string {
  // The title goes in as HTML, so callers pass periods through `markup` first.
  const balanceHead = (title: string) => `<th class="num">${title}<br><small>(D / C)</small></th>`;
  const balances = (debit: number, credit: number) => `${fmtNum(debit)} D<br>${fmtNum(credit)} C`;
  return collapsibleTable({
    summary: markup`${summaryText}`,
    head:
      markup`<th>${firstColLabel}</th><th>Denumire</th>` +
      balanceHead(markup`Sold final ${prevPeriod}`) +
      balanceHead(markup`Sold inițial ${currPeriod}`) +
      balanceHead('Diferență'),
    rows,
    cells: (row) =>
      nameCells(row) +
      `<td class="num">${balances(row.sfDebit, row.sfCredit)}</td>` +
      `<td class="num">${balances(row.siDebit, row.siCredit)}</td>` +
      `<td class="num diff">${balances(row.diffDebit, row.diffCredit)}</td>`,
    suggestions: buildSuggestions(rule, rows),
  });
}

export interface BalanceEquationRow {
  account_id: string;
  description: string | null;
  netOpening: number;
  rulajDebit: number;
  rulajCredit: number;
  expected: number;
  actual: number;
  /**
   * Expected less actual in the test's rows: 0 and 1 give -1.
   */
  diff: number;
}

/** `account_id` holds the partner's code where partners are compared. */
export interface ContinuityRow {
  account_id: string;
  description: string | null;
  sfDebit: number;
  sfCredit: number;
  siDebit: number;
  siCredit: number;
  diffDebit: number;
  diffCredit: number;
}

function nameCells(row: { account_id: string; description: string | null }): string {
  return markup`<td class="mono">${row.account_id}</td><td>${row.description}</td>`;
}

/** All parts are HTML. */
function collapsibleTable<Row>({
  summary,
  head,
  rows,
  cells,
  suggestions,
}: {
  summary: string;
  head: string;
  rows: readonly Row[];
  cells: (row: Row) => string;
  suggestions: string;
}): string {
  // Without rows the advice is dropped too, although the caller has already built it.
  if (rows.length === 0) return '';
  const written = rows.slice(0, mostRows).map((row) => cells(row));
  // Of 10,500 rows, 10,000 are written and this one cell speaks of the other 500.
  if (rows.length > mostRows) written.push(`<td>${andMore(rows.length - mostRows)}</td>`);
  // Other code reads this shape: `withAdviceApart` knows a folded table by its leading `<details`,
  // and `plainDetails` breaks lines at the closing row and summary tags.
  return (
    `<details class="cv-details"><summary class="cv-summary">${summary}</summary>` +
    `<table class="cv-table"><thead><tr>${head}</tr></thead>` +
    `<tbody><tr>${written.join('</tr><tr>')}</tr></tbody></table>` +
    `${suggestions}</details>`
  );
}

/** A file may list hundreds of thousands of accounts and partners. */
const mostRows = 10_000;
