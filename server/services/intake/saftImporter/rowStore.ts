import type { Database, Value } from '../../../config/database.ts';
import type { InsertInto } from '../../../config/database/handle.ts';
import { sqlValues } from '../../../config/database/sqlText.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { columnsOf, type Mapping, type Row } from './records.ts';

/** Where the rows of an import go while its file is being read. */
export interface RowStore {
  /** One part of the file: `read` calls `add` for what it brings, and all of that is stored. */
  store(read: () => void): Promise<void>;
  add(mapping: Mapping, row: Row, lines: Row[]): void;
}

/** Every row is in the database when this has settled. */
export function storingRows<T>(
  db: Database,
  importId: number,
  work: (rows: RowStore) => Promise<T>,
): Promise<T> {
  const start = (writer: Writer) => work(rowStore(importId, writer));
  return db._sendText ? db._sendText((send) => writingText(send, start)) : start(sqliteWriter(db));
}

/** How a database takes rows; what `row` answers is what the row's lines refer to it by. */
interface Writer {
  /** `write` awaits nothing and calls the other two. */
  inOneGo(write: () => void): Promise<void>;
  row(mapping: Mapping, row: Row): Value;
  line(mapping: Mapping, line: Row, parent: Value): void;
}

/** More would hold everybody up: some programs book a month's sales in one entry. */
const rowsInOneGo = 5000;

function rowStore(importId: number, writer: Writer): RowStore {
  /** What the present go has no room for. */
  let later: Generator[] = [];
  let room = 0;

  return {
    async store(read) {
      room = rowsInOneGo;
      await writer.inOneGo(read);
      while (later.length > 0) {
        await turnOfEventLoop();
        room = rowsInOneGo;
        await writer.inOneGo(() => {
          const unfinished = later.findIndex((rows) => !finishes(rows));
          later = unfinished === -1 ? [] : later.slice(unfinished);
        });
      }
    },
    add(mapping, row, lines) {
      const rows = written(mapping, row, lines);
      if (later.length > 0 || !finishes(rows)) later.push(rows);
    },
  };

  /** Writes one row at a time. */
  function* written(mapping: Mapping, row: Row, lines: Row[]): Generator {
    row[0] = importId;
    const parent = mapping.table ? writer.row(mapping, row) : null;
    if (!mapping.lines) return;
    for (const line of lines) {
      yield;
      line[0] = importId;
      writer.line(mapping.lines, line, parent);
    }
  }

  function finishes(rows: Generator): boolean {
    for (; room > 0; room -= 1) if (rows.next().done) return true;
    return false;
  }
}

/** Each row is written at once: rows that wait cost more in memory than their writing. */
function sqliteWriter(db: Database): Writer {
  let inserts = new Map<Mapping, (row: Row) => number>();
  let insertInto: InsertInto;
  const row = (mapping: Mapping, values: Row) => {
    let insert = inserts.get(mapping);
    if (!insert) inserts.set(mapping, (insert = insertInto(mapping.table ?? '', columnsOf(mapping))));
    return insert(values);
  };
  return {
    async inOneGo(write) {
      await db._insertRows?.((given) => {
        insertInto = given;
        inserts = new Map();
        write();
      });
    },
    row,
    line(mapping, line, parent) {
      if (mapping.parent) line[1] = parent;
      row(mapping, line);
    },
  };
}

/**
 * Rows become SQL text as they come, and one go is stored while the next is read. The ids that a statement
 * gives follow one another, so lines refer to their parent by the first and its place in the statement.
 */
async function writingText<T>(
  send: (sql: string) => Promise<void>,
  work: (writer: Writer) => Promise<T>,
): Promise<T> {
  const rows = new Map<Mapping, Insert>();
  /** They go after the rows that they refer to. */
  const lines = new Map<Mapping, Insert>();
  let length = 0;
  let texts = ['SET @step = @@auto_increment_increment'];
  let statements = 0;
  let sending = Promise.resolve();

  try {
    return await work({
      async inOneGo(write) {
        write();
        await turnOfEventLoop();
        endText();
        const ready = texts;
        texts = [];
        await sending;
        sending = sendAll(ready);
        // Whoever waits for it next hears of its failure.
        sending.catch(() => undefined);
      },
      row: (mapping, row) => add(rows, mapping, sqlValues(row)),
      line(mapping, line, parent) {
        const values = mapping.parent ? `${line[0]},${parent},${sqlValues(line.slice(2))}` : sqlValues(line);
        add(lines, mapping, values);
      },
    });
  } finally {
    await sending;
  }

  function add(inserts: Map<Mapping, Insert>, mapping: Mapping, values: string): string {
    let insert = inserts.get(mapping);
    if (!insert) {
      const into = `INSERT INTO ${mapping.table} (${columnsOf(mapping).join(', ')}) VALUES `;
      insert = { into, rows: [], firstId: `@first${(statements += 1)}` };
      inserts.set(mapping, insert);
    }
    const { firstId, rows } = insert;
    rows.push(values);
    const reference = `${firstId}+${rows.length - 1}*@step`;
    length += values.length;
    if (length > textLength) endText();
    return reference;
  }

  function endText(): void {
    if (length === 0) return;
    const inserts = [...rows.values(), ...lines.values()];
    const all = inserts.map(
      ({ into, rows, firstId }) => `${into}(${rows.join('),(')});SET ${firstId}=LAST_INSERT_ID();`,
    );
    texts.push(`${all.join('')}COMMIT AND CHAIN`);
    rows.clear();
    lines.clear();
    length = 0;
  }

  async function sendAll(ready: string[]): Promise<void> {
    for (const text of ready) await send(text);
  }
}

interface Insert {
  into: string;
  /** The values of each. */
  rows: string[];
  /** The variable that holds the id of its first row from then on. */
  firstId: string;
}

/** Servers take texts several times as long. */
const textLength = 1_000_000;
