/*
 * Checks that reading by columns gives back the exact values, nulls and row order of the
 * statement.
 */
import { expect, it } from 'vitest';
import { getDatabase } from '../database.ts';
import { readColumns } from './columns.ts';

it('reads a column as its rows have it, in their order', async () => {
  const db = getDatabase();
  await db.exec('CREATE TABLE measured (id INTEGER PRIMARY KEY, name VARCHAR(50), amount DOUBLE)');
  // Quotes, a backslash, a line break and 0.30000000000000004 have to survive the JSON text that
  // SQLite sends. Ids fall, as the query sorts them.
  const rows = [
    { id: 3, name: 'Café "M8" \\ 2\n', amount: 0.1 + 0.2 },
    { id: 2, name: null, amount: -1234567.89 },
    { id: 1, name: '', amount: 1 / 3 },
  ];
  for (const { id, name, amount } of rows) {
    await db.run('INSERT INTO measured (id, name, amount) VALUES (?, ?, ?)', [id, name, amount]);
  }
  const sql = 'SELECT id, name, amount FROM measured WHERE id < ? ORDER BY id DESC';
  const read = (below: number) =>
    readColumns<(typeof rows)[number]>(db, ['id', 'name', 'amount'], sql, [below]);
  expect(await read(9)).toEqual({
    id: [3, 2, 1],
    name: rows.map(({ name }) => name),
    amount: rows.map(({ amount }) => amount),
  });
  // No rows must give empty lists, not missing columns.
  expect(await read(0)).toEqual({ id: [], name: [], amount: [] });
});
