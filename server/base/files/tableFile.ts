import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { Worker } from 'node:worker_threads';
import { messageOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { Refusal } from '../../utils/refusal.ts';
import { zipEntries } from '../documents/zip.ts';
import { placesFor } from '../work/background.ts';

/** A cell as it is stored: a number stays one, an empty cell is null. */
export type TableCell = string | number | null;

/**
 * The rows of a workbook's first sheet, or of a text with separators; null for a workbook without sheets.
 * The content says what a file is: many programs call a page or a text ".xls". A workbook takes many times its
 * size: one file is read at a time, and only then comes into memory.
 */
export function readTable(path: string): Promise<TableCell[][] | null> {
  return reading.use(async () => tableOf(await readFile(path)));
}

const reading = placesFor(1);

async function tableOf(bytes: Uint8Array): Promise<TableCell[][] | null> {
  const start = Buffer.from(bytes.subarray(0, 100)).toString('latin1');
  const isPage = /^(?:\xef\xbb\xbf)?\s*</.test(start);
  // Compressed, of the older kind, or of the oldest.
  const isWorkbook = /^(?:PK|\xd0\xcf)/.test(start) || (bytes[0] === 9 && Number(bytes[1]) < 9);
  try {
    if (!isPage && !isWorkbook) return await separatedRows(decoded(bytes));
    if (start.startsWith('PK')) await expectOrdinarySize(Buffer.from(bytes));
    const rows = await firstSheet(isPage ? decoded(bytes) : bytes);
    if (rows && rows.length > mostRows) throw tooManyRows();
    return rows && rows.map((row) => row.map(valueOf));
  } catch (error) {
    if (error instanceof Refusal) throw error;
    console.error('[Table]', messageOf(error));
    throw new Refusal(400, 'Fișierul nu poate fi citit. Salvați-l din nou ca .xlsx sau .csv, fără parolă.');
  }
}

/** Whoever works on the table does so at once, and everybody else waits. */
const mostRows = 100_000;
/** No workbook has more; a file that is one single line would keep whoever looks for its columns busy. */
const mostCells = 16_384;
/** Nor has a cell of one more signs; whoever looks for its name would read it again and again. */
const longestText = 32_767;
const tooManyRows = () => new Refusal(413, 'Lista are mai mult de 100.000 de rânduri.');
const tooManyCells = () => new Refusal(413, 'Lista are un rând cu mai mult de 16.384 de celule.');

/** A small archive can unpack to more than the server has room for. */
async function expectOrdinarySize(archive: Buffer): Promise<void> {
  const tooLarge = () =>
    new Refusal(413, 'Fișierul despachetat depășește 100 MB. Salvați numai lista, ca .csv.');
  let room = 100 * 1024 ** 2;
  for await (const { content } of zipEntries(archive, room, tooLarge)) {
    room -= content.length;
    if (room < 0) throw tooLarge();
  }
}

/** In a thread of its own: a large workbook takes seconds, in which nobody else would be answered. */
async function firstSheet(content: Uint8Array | string): Promise<unknown[][] | null> {
  const worker = new Worker(reader, {
    eval: true,
    workerData: { content, mostRows, library: createRequire(import.meta.url).resolve('@e965/xlsx') },
    resourceLimits: { maxOldGenerationSizeMb: 1024 },
  });
  const ended = new AbortController();
  worker.once('exit', () => ended.abort());
  const tooLong = setTimeout(() => void worker.terminate(), 50_000);
  try {
    const [rows] = (await once(worker, 'message', ended)) as [unknown[][] | null];
    return rows;
  } finally {
    clearTimeout(tooLong);
    void worker.terminate();
  }
}

// Amounts of a page stay as it writes them (raw).
const reader = `
  const { parentPort, workerData } = require('node:worker_threads');
  const { content, mostRows, library } = workerData;
  const isPage = typeof content === 'string';
  const { Sheets, SheetNames } = require(library).read(isPage ? content : Buffer.from(content), {
    type: isPage ? 'string' : 'buffer', raw: isPage, dense: true, sheets: 0,
  });
  const sheet = Sheets[SheetNames[0]];
  const valueIn = (cell) => (cell && cell.t !== 'e' ? cell.v : null);
  const rowOf = (row) => Array.from(row ?? [], valueIn);
  parentPort.postMessage(sheet ? Array.from((sheet['!data'] ?? []).slice(0, mostRows + 1), rowOf) : null);
`;

function valueOf(value: unknown): TableCell {
  if (typeof value === 'number') return value;
  return value === null || value === undefined ? null : String(value).slice(0, longestText);
}

/** Without a byte-order mark it is UTF-8, or else the code page of Romanian Windows. */
function decoded(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1250').decode(bytes);
  }
}

/** Quotes hold a cell together that has separators or line breaks of its own. */
async function separatedRows(text: string): Promise<TableCell[][]> {
  const told = /^sep=([;,\t])\r?\n/.exec(text);
  const content = told ? text.slice(told[0].length) : text;
  const separator = told?.[1] ?? separatorOf(content);
  const rest = `[^${separator}\\r\\n]*`;
  const cell = new RegExp(`(?:"([^"]*(?:""[^"]*)*)"${rest}|(${rest}))(${separator}|\\r\\n?|\\n|$)`, 'y');
  const rows: TableCell[][] = [];
  let row: TableCell[] = [];
  let cells = 0;
  while (cell.lastIndex < content.length) {
    const [, quoted, bare = '', end] = cell.exec(content) ?? [];
    row.push((quoted?.replaceAll('""', '"') ?? bare).slice(0, longestText) || null);
    if ((cells += 1) % cellsInOneGo === 0) await turnOfEventLoop();
    if (row.length > mostCells) throw tooManyCells();
    if (end === separator && cell.lastIndex < content.length) continue;
    if (rows.length === mostRows) throw tooManyRows();
    rows.push(row);
    row = [];
  }
  return rows;
}

const cellsInOneGo = 50_000;

/** Whichever stands most often in the first lines; a comma may also be in names and amounts. */
function separatorOf(text: string): string {
  const lines = text.slice(0, 10_000).replace(/"(?:[^"]|"")*"/g, '');
  const counts = [';', '\t', ','].map((sign) => ({ sign, count: lines.split(sign).length }));
  return counts.reduce((most, one) => (one.count > most.count ? one : most)).sign;
}
