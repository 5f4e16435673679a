import { Refusal } from '../../utils/refusal.ts';

/** A cell as it is stored: a number stays one, an empty cell is null. */
export type TableCell = string | number | null;

/**
 * The rows of a workbook's first sheet, or of a text with separators; null for a workbook without sheets.
 * The content says what a file is: many programs call a page or a text ".xls".
 */
export async function readTable(bytes: Uint8Array): Promise<TableCell[][] | null> {
  const isBinary =
    startsLike(bytes, 'PK') || startsLike(bytes, '\xd0\xcf') || /^\t[\0-\b]/.test(beginningOf(bytes));
  const isMarkup = /^(?:\xef\xbb\xbf)?\s*</.test(beginningOf(bytes));
  if (!isBinary && !isMarkup) return separatedRows(decoded(bytes));
  try {
    return await firstSheet(isBinary ? bytes : decoded(bytes));
  } catch {
    throw new Refusal(400, 'Fișierul nu poate fi citit. Salvați-l din nou ca .xlsx sau .csv, fără parolă.');
  }
}

const beginningOf = (bytes: Uint8Array) => Buffer.from(bytes.subarray(0, 100)).toString('latin1');
const startsLike = (bytes: Uint8Array, mark: string) => beginningOf(bytes).startsWith(mark);

async function firstSheet(content: Uint8Array | string): Promise<TableCell[][] | null> {
  // Large, and needed by few requests.
  const { read, set_cptable } = await import('@e965/xlsx');
  set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'));
  const isText = typeof content === 'string';
  const { Sheets, SheetNames } = read(content, {
    type: isText ? 'string' : 'buffer',
    // Amounts of a page stay as it writes them.
    raw: isText,
    dense: true,
    sheets: 0,
  });
  const sheet = Sheets[SheetNames[0] ?? ''];
  if (!sheet) return null;
  return Array.from(sheet['!data'] ?? [], (row = []) =>
    Array.from(row, (cell) => (cell && cell.t !== 'e' ? valueOf(cell.v) : null)),
  );
}

function valueOf(value: unknown): TableCell {
  return typeof value === 'number' || typeof value === 'string'
    ? value
    : value === undefined
      ? null
      : String(value);
}

/** Without a byte-order mark it is UTF-8, or else the code page of Romanian Windows. */
function decoded(bytes: Uint8Array): string {
  if (startsLike(bytes, '\xff\xfe')) return new TextDecoder('utf-16le').decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1250').decode(bytes);
  }
}

/** Quotes hold a cell together that has separators or line breaks of its own. */
function separatedRows(text: string): TableCell[][] {
  const told = /^sep=([;,\t])\r?\n/.exec(text);
  const content = told ? text.slice(told[0].length) : text;
  const separator = told?.[1] ?? separatorOf(content);
  const rest = `[^${separator}\\r\\n]*`;
  const cell = new RegExp(`(?:"((?:[^"]|"")*)"${rest}|(${rest}))(${separator}|\\r\\n?|\\n|$)`, 'y');
  const rows: TableCell[][] = [];
  let row: TableCell[] = [];
  while (cell.lastIndex < content.length) {
    const [, quoted, bare = '', end] = cell.exec(content) ?? [];
    row.push((quoted?.replaceAll('""', '"') ?? bare) || null);
    if (end === separator && cell.lastIndex < content.length) continue;
    rows.push(row);
    row = [];
  }
  return rows;
}

/** Whichever stands most often in the first lines; a comma may also be in names and amounts. */
function separatorOf(text: string): string {
  const lines = text.slice(0, 10_000).replace(/"(?:[^"]|"")*"/g, '');
  const counts = [';', '\t', ','].map((sign) => ({ sign, count: lines.split(sign).length }));
  return counts.reduce((most, one) => (one.count > most.count ? one : most)).sign;
}
