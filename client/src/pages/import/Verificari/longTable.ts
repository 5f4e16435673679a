import type { Column } from '../../../ui/index.ts';

export interface TableRow {
  index: number;
  cells: string[];
}

interface LongTable {
  before: string;
  columns: Column<TableRow>[];
  rows: TableRow[];
  after: string;
}

const longFrom = 200;

/**
 * Some results list thousands of accounts or partners. Such a table is taken out of the details as text,
 * for a table that draws only the rows in view; null when there is none of that length.
 */
export function readLongTable(html: string): LongTable | null {
  const start = html.indexOf('<table');
  const end = html.lastIndexOf('</table>');
  if (start < 0 || end < start || html.split('<tr', longFrom + 2).length < longFrom + 2) return null;

  // Parsed on its own, nothing in it runs or loads.
  const table = new DOMParser().parseFromString(html.slice(start, end), 'text/html');
  for (const lineBreak of table.querySelectorAll('br')) lineBreak.replaceWith('\n');
  const textOf = (cell: Element) => cell.textContent.trim();
  const rows = [...table.querySelectorAll('tbody tr')];
  return {
    before: html.slice(0, start),
    columns: [...table.querySelectorAll('thead th')].map((head, index) => {
      const isBad = rows[0]?.children[index]?.classList.contains('diff') ?? false;
      return {
        key: String(index),
        label: textOf(head),
        value: ({ cells }) => cells[index],
        kind: head.classList.contains('num') ? 'number' : 'text',
        bad: () => isBad,
      };
    }),
    rows: rows.map((row, index) => ({ index, cells: [...row.children].map(textOf) })),
    after: html.slice(end + '</table>'.length),
  };
}
