/*
 * Tests two shared helpers without a database: the tolerance of exceeds, and the memory that
 * firstOf holds while it filters duplicates.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { exceeds, firstOf } from './shared.ts';

test('a difference of one ban is none, whatever the amount; noise is none either', () => {
  const off = (more: number, less: number, tolerance = 0.01) => exceeds(more - less, tolerance);
  expect([off(0.02, 0.01), off(21_190.02, 21_190.01), off(1_234_567.81, 1_234_567.8)]).toEqual([
    false,
    false,
    false,
  ]);
  expect([off(0.03, 0.01), off(1_234_567.8, 1_234_567.82)]).toEqual([true, true]);
  expect([off(0.1 + 0.2, 0.3, 0), off(0.31, 0.3, 0)]).toEqual([false, true]);
});

test('the first of equal records passes, and of their long texts none is kept', () => {
  setFlagsFromString('--expose-gc');
  // The flag reaches only contexts created after it is set, so gc is fetched from a new one.
  const collect = runInNewContext('gc') as () => void;
  const held = () => (collect(), process.memoryUsage().heapUsed);
  const name = 'ș'.repeat(500);
  // Each key exceeds 100 characters, so only its hash is stored.
  const isNew = firstOf<{ name: string; line: number }>(['name', 'line']);
  const before = held();
  for (let line = 0; line < 20_000; line += 1) isNew({ name, line });
  // The texts are 20 MB long.
  expect(held() - before).toBeLessThan(8e6);
  // Calling the filter again also keeps its set reachable while the heap is measured.
  expect([isNew({ name, line: 19_999 }), isNew({ name, line: 20_000 })]).toEqual([false, true]);
});
