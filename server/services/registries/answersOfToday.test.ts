/*
 * Tests how answers are kept for a day, with small functions in place of a registry that note what
 * they are asked. The notes show which codes led to a new question and which were served from
 * memory or from a call under way. Between them the tests cover expiry, the limit on memory, whose
 * turns a question takes, and long lists.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { turnsDuring } from '../../../test/setup/turns.ts';
import { asCaller, currentCaller } from '../../base/work/caller.ts';
import { answersOfToday } from './answersOfToday.ts';

// The first test fakes the clock; the others need the real one.
afterEach(() => void vi.useRealTimers());

test('a registry is asked once a day for each code, and after some minutes where it was silent', async () => {
  vi.useFakeTimers({ now: new Date('2026-03-02T10:00:00Z') });
  vi.spyOn(console, 'error').mockReturnValue();
  const asked: string[] = [];
  let isSilent = true;
  const names = answersOfToday((codes) => {
    asked.push(codes.join());
    if (isSilent) return Promise.reject(new Error('silent'));
    return Promise.resolve(new Map(codes.map((code) => [code, code === '1' ? null : `Firma ${code}`])));
  });

  // The second question finds code 2 in the first one's open call and joins it, so a single call
  // fails for both.
  expect(await Promise.all([names(['1', '2']), names(['2'])])).toMatchObject([
    { unanswered: ['1', '2'] },
    { unanswered: ['2'] },
  ]);
  await names(['1']);
  expect(asked).toEqual(['1,2']);

  isSilent = false;
  // Exactly five minutes are enough, since an entry is due once its time is no longer ahead.
  vi.advanceTimersByTime(5 * 60_000);
  const answers = new Map([
    ['1', null],
    ['2', 'Firma 2'],
  ]);
  expect(await names(['1', '2'])).toEqual({ answers, unanswered: [] });
  // The null for code 1 counts as an answer, so only 3 is asked about.
  await names(['2', '1', '3']);
  vi.advanceTimersByTime(24 * 3600_000);
  await names(['1']);
  expect(asked).toEqual(['1,2', '1,2', '3', '1']);
});

test('what was asked is forgotten above 50 million letters', async () => {
  const asked: number[] = [];
  const names = answersOfToday((codes) => {
    asked.push(...codes.map(({ length }) => length));
    return Promise.resolve(new Map(codes.map((code) => [code, null])));
  });
  const long = '1'.repeat(50_000_000);
  // The limit is checked before a question is added: the long code passes, and the next "1" finds
  // 50,000,001 letters, empties the memory and is asked again.
  for (const code of ['1', '1', long, '1', '1']) await names([code]);
  expect(asked).toEqual([1, long.length, 1]);
});

test('what somebody asks takes his turns, also when others wait for it', async () => {
  const callers: unknown[] = [];
  const names = answersOfToday((codes) => {
    callers.push(currentCaller());
    return Promise.resolve(new Map(codes.map((code) => [code, code])));
  });
  // Caller 8 joins the call of 7 for code 1 and asks only about code 2 himself.
  await Promise.all([asCaller(7, () => names(['1'])), asCaller(8, () => names(['1', '2']))]);
  expect(callers).toEqual([7, 8]);
});

test('whoever asks of a few does not wait for the answer about thousands', async () => {
  const asked: number[] = [];
  let tellAll = () => {};
  const allKnown = new Promise<void>((resolve) => (tellAll = resolve));
  const names = answersOfToday(async (codes) => {
    asked.push(codes.length);
    if (codes.length > 100) await allKnown;
    return new Map(codes.map((code) => [code, code]));
  });
  const customers = Array.from({ length: 1000 }, (_, i) => String(i));
  const all = [names(customers), names(customers.slice(1))];
  // Two codes join a call with at most 100 codes open, so they are asked anew; the 999 accept up
  // to 1998 and joined.
  expect(await names(['7', '8'])).toMatchObject({ answers: { size: 2 }, unanswered: [] });
  expect(asked).toEqual([1000, 2]);
  tellAll();
  expect(await Promise.all(all)).toMatchObject([{ answers: { size: 1000 } }, { answers: { size: 999 } }]);
  // Once answered, the large call has nothing open and serves code 9 from memory.
  await names(['7', '9']);
  expect(asked).toEqual([1000, 2]);
});

test('the customers of a large shop hold nobody up, nor does who asks of them again', async () => {
  const customers = Array.from({ length: 118_000 }, (_, i) => String(i));
  const names = answersOfToday((codes) => Promise.resolve(new Map(codes.map((code) => [code, code]))));
  const ask = async () => expect((await names(customers)).answers.size).toBe(customers.length);
  expect(await turnsDuring(ask)).toBeGreaterThan(40);
  expect(await turnsDuring(ask)).toBeGreaterThan(40);
});
