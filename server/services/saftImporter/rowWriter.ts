import type { Database } from '../../config/database.ts';
import { columnsOf, type Mapping, type Row } from './records.ts';

/** Keeps the rows of an import until there are enough of them to be worth a write. */
export function rowWriter(db: Database, importId: number) {
  let waiting = new Map<Mapping, { rows: Row[]; lines: Row[][] }>();
  let count = 0;
  /** The highest row id of each table whose lines refer to it. */
  const lastIds = new Map<Mapping, number>();

  async function store(mapping: Mapping, rows: Row[]): Promise<void> {
    if (mapping.table && rows.length > 0) await db.bulkInsert(mapping.table, columnsOf(mapping), rows);
  }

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

  return {
    get count() {
      return count;
    },
    add(mapping: Mapping, row: Row, lines: Row[]): void {
      row[0] = importId;
      for (const line of lines) line[0] = importId;
      let entry = waiting.get(mapping);
      if (!entry) waiting.set(mapping, (entry = { rows: [], lines: [] }));
      entry.rows.push(row);
      entry.lines.push(lines);
      count += 1 + lines.length;
    },
    async write(): Promise<void> {
      const writing = waiting;
      waiting = new Map();
      count = 0;
      for (const [mapping, { rows, lines }] of writing) {
        await store(mapping, rows);
        if (!mapping.lines) continue;
        if (mapping.lines.parent) {
          const ids = await newIds(mapping);
          lines.forEach((ofOne, i) => ofOne.forEach((line) => (line[1] = ids[i] ?? null)));
        }
        await store(mapping.lines, lines.flat());
      }
    },
  };
}
