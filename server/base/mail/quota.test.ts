/*
 * Checks on fake timers how `quota` counts, refuses and frees places, without real waiting.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { quota } from './quota.ts';

afterEach(() => void vi.useRealTimers());

test('each key has its own room, which comes back with time or when nothing came of it', () => {
  vi.useFakeTimers();
  const mails = quota(2, 1000);
  const first = mails.take('ana');
  expect(first).not.toBeNull();
  vi.advanceTimersByTime(600);
  expect(mails.take('ana')).not.toBeNull();
  expect(mails.take('ana')).toBeNull();
  expect(mails.take('ion')).not.toBeNull();
  first?.();
  // Giving back twice frees one place: the count falls from 2 to 1, so one take fits and the next
  // fails.
  first?.();
  expect(mails.take('ana')).not.toBeNull();
  expect(mails.take('ana')).toBeNull();
  vi.advanceTimersByTime(1000);
  expect([mails.take('ana'), mails.take('ana'), mails.take('ana')].map(Boolean)).toEqual([true, true, false]);
});
