import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { Worker } from 'node:worker_threads';
import { messageOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { Refusal } from '../../utils/refusal.ts';
import { placesFor } from '../work/placesFor.ts';
import { decodedInTurns } from './longText.ts';

/** A cell as it is stored: a number stays one, an empty cell is null. */
export type TableCell = string | number | null;

/**
 * For work on the rows of a workbook's first sheet, or of a text with separators; null for a workbook without sheets.
 * The content says what a file is: many programs call a page or a text ".xls". It takes many times its size: one
 * file is read at a time, and the next comes into memory once nobody works on this one.
 */
export function withTable<Result>(
  path: string,
  work: (table: TableCell[][] | null) => Promise<Result>,
): Promise<Result> {
  return reading.use(async () => work(await tableOf(await readFile(path))));
}

const reading = placesFor(1);

async function tableOf(bytes: Uint8Array): Promise<TableCell[][] | null> {
  const start = Buffer.from(bytes.subarray(0, 100)).toString('latin1');
  const isPage = /^(?:\xef\xbb\xbf)?\s*</.test(start);
  // Compressed, of the older kind, or of the oldest.
  const isWorkbook = /^(?:PK|\xd0\xcf)/.test(start) || (bytes[0] === 9 && Number(bytes[1]) < 9);
  try {
    if (!isPage && !isWorkbook) return await separatedRows(await decoded(bytes));
    const rows = await firstSheet(isPage ? await decoded(bytes) : bytes);
    if (rows && rows.length > mostRows) throw tooManyRows();
    return rows;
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
/** What stands further to the right or is longer tells of no partner, and would be looked through again and again. */
const mostColumns = 500;
const longestText = 500;
/** A workbook stores a text once, however many cells have it. */
const mostLetters = 20_000_000;
const tooManyRows = () => new Refusal(413, 'Lista are mai mult de 100.000 de rânduri.');
const tooLarge = () =>
  new Refusal(413, 'Fișierul despachetat depășește 100 MB. Salvați numai lista, ca .csv.');
const tooManyLetters = () => new Refusal(413, 'Lista are mai mult de 20 de milioane de litere.');
const tooManyCells = () => new Refusal(413, 'Lista are un rând cu mai mult de 16.384 de celule.');

/**
 * In a thread of its own: a large workbook takes seconds, in which nobody else would be answered. Its rows come in
 * parts, since they are copied.
 */
async function firstSheet(content: Uint8Array | string): Promise<TableCell[][] | null> {
  const worker = new Worker(reader, {
    eval: true,
    workerData: {
      content,
      mostRows,
      mostColumns,
      longestText,
      mostLetters,
      mostBytes: 100 * 1024 ** 2,
      cellsInOneGo,
      library: createRequire(import.meta.url).resolve('@e965/xlsx'),
    },
    resourceLimits: { maxOldGenerationSizeMb: 640 },
  });
  const ended = new AbortController();
  worker.once('exit', () => ended.abort());
  const tooLong = setTimeout(() => void worker.terminate(), 50_000);
  const rows: TableCell[][] = [];
  try {
    for (;;) {
      const [part] = (await once(worker, 'message', ended)) as [
        TableCell[][] | 'end' | 'no sheet' | 'too large' | 'too many letters',
      ];
      if (part === 'no sheet') return null;
      if (part === 'too large') throw tooLarge();
      if (part === 'too many letters') throw tooManyLetters();
      if (part === 'end') return rows;
      rows.push(...part);
      await turnOfEventLoop();
      worker.postMessage('next');
    }
  } finally {
    clearTimeout(tooLong);
    void worker.terminate();
  }
}

/**
 * Amounts of a page stay as it writes them (raw). A small archive can unpack to more than the server has room for, and
 * a short text can stand in every cell: both are counted where they come into being.
 */
const reader = `
  const { parentPort, workerData } = require('node:worker_threads');
  const zlib = require('node:zlib');
  const { content, mostRows, mostColumns, longestText, mostLetters } = workerData;
  const { mostBytes, cellsInOneGo, library } = workerData;
  const { CFB, read } = require(library);
  const isPage = typeof content === 'string';

  let room = mostBytes;
  const take = (size) => {
    room -= size;
    if (room < 0) throw new Error('too large');
  };
  class InflateRaw extends zlib.InflateRaw {
    constructor() {
      super({ maxOutputLength: Math.max(1, room) });
    }
    get bytesRead() {
      return this.bytesWritten;
    }
    _processChunk(...input) {
      try {
        const unpacked = super._processChunk(...input);
        take(unpacked.length);
        return unpacked;
      } catch (error) {
        if (error.code === 'ERR_BUFFER_TOO_LARGE') room = -1;
        throw error;
      }
    }
  }
  CFB.utils.use_zlib({ ...zlib, InflateRaw });

  let letters = 0;
  const valueOf = (cell) => {
    const value = cell && cell.t !== 'e' ? cell.v : null;
    const kept = typeof value === 'number' ? value : value == null ? null : String(value).slice(0, longestText);
    take(8);
    if (typeof kept === 'string') letters += kept.length;
    if (letters > mostLetters) throw new Error('too many letters');
    return kept;
  };
  function* parts() {
    const { Sheets, SheetNames } = read(isPage ? content : Buffer.from(content), {
      type: isPage ? 'string' : 'buffer', raw: isPage, dense: true, sheets: 0,
      cellText: false, cellHTML: false, cellFormula: false,
    });
    if (room < 0) throw new Error('too large');
    const sheet = Sheets[SheetNames[0]];
    if (!sheet) return yield 'no sheet';
    room = mostBytes;
    let part = [];
    let cells = 0;
    for (const row of (sheet['!data'] ?? []).slice(0, mostRows + 1)) {
      part.push(Array.from((row ?? []).slice(0, mostColumns), valueOf));
      cells += 1 + part.at(-1).length;
      if (cells < cellsInOneGo) continue;
      yield part;
      [part, cells] = [[], 0];
    }
    yield part;
    yield 'end';
  }
  const next = parts();
  const send = () => {
    try {
      parentPort.postMessage(next.next().value);
    } catch (error) {
      if (room >= 0 && letters <= mostLetters) throw error;
      parentPort.postMessage(room < 0 ? 'too large' : 'too many letters');
    }
  };
  parentPort.on('message', send);
  send();
`;

/** Without a byte-order mark it is UTF-8, or else the code page of Romanian Windows. */
async function decoded(bytes: Uint8Array): Promise<string> {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decodedInTurns(bytes, new TextDecoder('utf-16le'));
  try {
    return await decodedInTurns(bytes, new TextDecoder('utf-8', { fatal: true }));
  } catch {
    return decodedInTurns(bytes, new TextDecoder('windows-1250'));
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
    rows.push(row.slice(0, mostColumns));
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
