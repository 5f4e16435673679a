/*
 * Tests how password work is queued and what a failed comparison costs. bcrypt is wrapped, not
 * replaced: real hashes are computed while the wrapper counts running calls and records work
 * factors. The peaks in most are not reset between tests, so the first test's exact check depends
 * on running first.
 */
import bcrypt from 'bcrypt';
import { beforeEach, expect, it, vi } from 'vitest';
import { asCaller } from '../../base/work/caller.ts';
import { hashPassword, passwordFits } from './passwords.ts';

/** How much of each kind is under way, the most of it at once, and the work factors of all hashes compared. */
const threads = { hash: 0, compare: 0 };
const most = { hash: 0, compare: 0 };
const compared: number[] = [];
vi.mock('bcrypt', async (original) => {
  const { default: real } = await original<{ default: typeof bcrypt }>();
  const counted = async <T>(kind: keyof typeof threads, work: () => Promise<T>) => {
    threads[kind] += 1;
    most[kind] = Math.max(most[kind], threads[kind]);
    // Lowered in finally, so a call that rejects doesn't stay counted as running.
    return work().finally(() => (threads[kind] -= 1));
  };
  return {
    default: {
      hash: (password: string, work: number) => counted('hash', () => real.hash(password, work)),
      compare: (password: string, hash: string) => {
        compared.push(real.getRounds(hash));
        return counted('compare', () => real.compare(password, hash));
      },
    },
  };
});

beforeEach(() => {
  compared.length = 0;
});

it('lets who is known to the account pass by a flood of guesses, and leaves a thread free', async () => {
  const hash = await hashPassword('parola Anei', 10);
  const registrations = Array.from({ length: 6 }, () => hashPassword('x', 10));
  let guessed = 0;
  // Thirty guesses from ten addresses, three each, all queued before either sign-in asks for a
  // place.
  const guesses = Array.from({ length: 30 }, async (_, i) => {
    await asCaller(`192.0.2.${i % 10}`, () => passwordFits('ghicită', hash, { isKnown: false }));
    guessed += 1;
  });
  const signIn = (address: string, isKnown: boolean) =>
    asCaller(address, () => passwordFits('parola Anei', hash, { isKnown }));
  const atOwnPlace = signIn('198.51.100.7', true);
  const elsewhere = signIn('198.51.100.8', false);
  expect(await atOwnPlace).toBe(true);
  expect(guessed).toBeLessThanOrEqual(4);
  expect(await elsewhere).toBe(true);
  // One of each address that guesses, and those that were under way.
  expect(guessed).toBeLessThanOrEqual(14);
  // Waits for all the work, so that the peaks are final and nothing runs on into the next test.
  await Promise.all([...guesses, ...registrations]);
  expect(most).toEqual({ hash: 1, compare: 2 });
});

it('leaves one of two places to new addresses, however often somebody signs in from a known one', async () => {
  const hash = await hashPassword('a', 10);
  let signedIn = 0;
  const signIns = Array.from({ length: 10 }, async () => {
    // Without options isKnown is true, so these ten queue as 'early' and the newcomer below as
    // 'usual'.
    await asCaller('192.0.2.1', () => passwordFits('a', hash));
    signedIn += 1;
  });
  expect(await asCaller('192.0.2.2', () => passwordFits('a', hash, { isKnown: false }))).toBe(true);
  // The two that were under way, and one beside it.
  expect(signedIn).toBeLessThanOrEqual(4);
  await Promise.all(signIns);
});

it('takes as long for a wrong password whether or not there is an account', async () => {
  for (const hash of [
    null,
    undefined,
    '',
    await hashPassword('a', 4),
    await hashPassword('a', 10),
    await hashPassword('a'),
  ]) {
    compared.length = 0;
    expect(await passwordFits('b', hash)).toBe(false);
    // Cost doubles with each factor, so the sum is the total work. For a hash of factor 10: 1024
    // for the real one, then 1024 and 2048 for steps 10 and 11, together 4096. Without a hash, one
    // comparison at 12 gives the same.
    expect(compared.reduce((sum, work) => sum + 2 ** work, 0)).toBe(2 ** 12);
  }
});
