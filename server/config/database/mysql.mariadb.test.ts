/*
 * Forces a real deadlock between a transaction and a lone statement, and expects the lone one to
 * be sent again until it succeeds.
 */
import { expect, it } from 'vitest';
import { getDatabase } from '../database.ts';

it('sends a statement again that had to give way in a deadlock', async () => {
  const db = getDatabase();
  await db.exec('CREATE TABLE places (id INT PRIMARY KEY, taken INT NOT NULL)');
  await db.bulkInsert(
    'places',
    ['id', 'taken'],
    Array.from({ length: 1000 }, (_, id) => [id, 0]),
  );
  let single: unknown;
  await db.runTransaction(async (statements) => {
    // The one who has changed less gives way.
    await statements.run('UPDATE places SET taken = 1 WHERE id < 900');
    // Not awaited, since it cannot finish yet: in descending order it locks row 950 and then waits
    // for row 5, which the transaction holds.
    single = db.run('UPDATE places SET taken = taken + 2 WHERE id IN (5, 950) ORDER BY id DESC');
    const waiting = `SELECT lock_id FROM information_schema.INNODB_LOCK_WAITS
      JOIN information_schema.INNODB_LOCKS ON lock_id = requested_lock_id
      WHERE lock_table = CONCAT('\`', DATABASE(), '\`.\`places\`')`;
    // Asked more often than ten times a second, the server repeats itself.
    await expect.poll(() => db.all(waiting), { interval: 250 }).toHaveLength(1);
    // Asking for row 950 closes the circle. The lone update is undone and repeated after the
    // commit, so both rows end at 1 + 2 = 3.
    await statements.run('UPDATE places SET taken = 1 WHERE id = 950');
  });
  expect(await single).toMatchObject({ changes: 2 });
  expect(await db.all('SELECT id, taken FROM places WHERE taken > 1')).toEqual([
    { id: 5, taken: 3 },
    { id: 950, taken: 3 },
  ]);
});
