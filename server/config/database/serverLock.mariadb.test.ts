/*
 * Two locks in one process compete for the same database, each with its own connections. The test
 * breaks them with KILL and asks the database who holds the name, while `lost` collects who was
 * told of a loss.
 */
import { expect, it } from 'vitest';
import { getDatabase } from '../database.ts';
import { settings } from '../settings.ts';
import { mysqlLock, takeSoon } from './serverLock.ts';

it('a lock whose connection breaks is taken again, unless another server was quicker', async () => {
  const db = getDatabase();
  const lost: string[] = [];
  // A copy, since `take` reads the place anew each time: changing its port later cuts off the
  // first lock alone.
  const way = { ...settings.db };
  const first = mysqlLock(way, () => lost.push('first'), 200);
  const second = mysqlLock(settings.db, () => lost.push('second'), 200);
  const named = "CONCAT('corvanta-', MD5(DATABASE()))";
  const holder = async () =>
    (await db.get<{ id: number | null }>(`SELECT IS_USED_LOCK(${named}) AS id`))?.id ?? null;

  expect([await first.take(), await second.take()]).toEqual([true, false]);
  const before = await holder();
  await db.exec(`KILL ${before}`);
  // Null passes here too, while nobody holds the lock; the next poll waits for the new holder.
  await expect.poll(holder).not.toBe(before);
  await expect.poll(holder).not.toBeNull();
  expect(await second.take()).toBe(false);

  // The database has not missed the earlier connection yet.
  expect(await takeSoon(first)).toBe(true);

  // While the first one finds no way to the database.
  way.port = 1;
  const takeAway = async () => {
    const id = await holder();
    if (id !== null) await db.exec(`KILL ${id}`);
    return second.take();
  };
  await expect.poll(takeAway).toBe(true);
  // Now the first reaches the database again, finds the lock held until its patience ends, and
  // reports the loss.
  way.port = settings.db.port;
  await expect.poll(() => lost).toEqual(['first']);
  second.release();
  await expect.poll(holder).toBeNull();
});

it('says that a missing database must be created first', async () => {
  const lock = mysqlLock({ ...settings.db, name: 'missing' }, () => undefined);
  await expect(lock.take()).rejects.toThrow(/^Baza de date „missing” nu există.*CREATE DATABASE `missing`/);
});
