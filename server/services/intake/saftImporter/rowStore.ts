import type { Database, Value } from '../../../config/database.ts';
import { columnsOf, type Mapping, type Row } from './records.ts';

/** Where the rows of an import go while its file is being read. */
export interface RowStore {
  /** One part of the file: `read` calls `add` for what it brings, and all of that is stored afterwards. */
  store(read: () => void): Promise<void>;
  add(mapping: Mapping, row: Row, lines: Row[]): void;
}

export function rowStore(db: Database, importId: number): RowStore {
  return db._insertRows ? storeOnSqlite(db, importId) : storeOnMysql(db, importId);
}

/** Each row is written at once: rows that wait cost more in memory than their writing. */
function storeOnSqlite(db: Database, importId: number): RowStore {
  let insertOf: (mapping: Mapping) => (row: Row) => number;
  return {
    async store(read) {
      await db._insertRows?.((insertInto) => {
        const inserts = new Map<Mapping, (row: Row) => number>();
        insertOf = (mapping) => {
          const known = inserts.get(mapping);
          if (known) return known;
          const insert = insertInto(mapping.table ?? '', columnsOf(mapping));
          inserts.set(mapping, insert);
          return insert;
        };
        read();
      });
    },
    add(mapping, row, lines) {
      row[0] = importId;
      const id = mapping.table ? insertOf(mapping)(row) : null;
      if (!mapping.lines) return;
      const insert = insertOf(mapping.lines);
      for (const line of lines) {
        setParents(mapping.lines, line, importId, id);
        insert(line);
      }
    },
  };
}

/** Rows go in statements of many, and the ids of those with lines are read back. */
function storeOnMysql(db: Database, importId: number): RowStore {
  const waiting = new Map<Mapping, { rows: Row[]; lines: Row[][] }>();
  /** The highest row id so far of each table whose lines refer to it. */
  const lastIds = new Map<Mapping, number>();
  return {
    async store(read) {
      read();
      for (const [mapping, { rows, lines }] of waiting) {
        if (mapping.table) await db.bulkInsert(mapping.table, columnsOf(mapping), rows, rowsPerStatement);
        if (!mapping.lines?.table) continue;
        const ids = mapping.table ? await newIds(mapping) : [];
        for (const [i, ofRow] of lines.entries()) {
          for (const line of ofRow) setParents(mapping.lines, line, importId, ids[i] ?? null);
        }
        await db.bulkInsert(mapping.lines.table, columnsOf(mapping.lines), lines.flat(), rowsPerStatement);
      }
      waiting.clear();
    },
    add(mapping, row, lines) {
      let entry = waiting.get(mapping);
      if (!entry) waiting.set(mapping, (entry = { rows: [], lines: [] }));
      row[0] = importId;
      entry.rows.push(row);
      entry.lines.push(lines);
    },
  };

  /** Row ids rise in the order of insertion, so the n-th new id is that of the n-th row. */
  async function newIds(mapping: Mapping): Promise<number[]> {
    const found = await db.all<{ id: number }>(
      `SELECT id FROM ${mapping.table} WHERE import_id = ? AND id > ? ORDER BY id`,
      [importId, lastIds.get(mapping) ?? 0],
    );
    const ids = found.map(({ id }) => id);
    lastIds.set(mapping, ids.at(-1) ?? 0);
    return ids;
  }
}

/** Longer statements are slower to put together than they save on the way. */
const rowsPerStatement = 100;

function setParents(mapping: Mapping, line: Row, importId: number, parentId: Value): void {
  line[0] = importId;
  if (mapping.parent) line[1] = parentId;
}
