/*
 * Checks that a failure is logged once under its tag and rethrown with the given sentence, whether
 * the handler itself fails or the writer it returned.
 */
import type { Request, Response } from 'express';
import { expect, it, vi } from 'vitest';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from './failures.ts';

it('logs a failure under its tag and tells the sentence, also when the reply is being written', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const fail = () => {
    throw new Error('socket hang up');
  };
  const told = { status: 500, message: 'Încercați din nou.' };
  const ask = (answer: () => unknown) =>
    failingAs(
      'Report Error',
      answer,
      told.message,
    )({ method: 'GET', route: { path: '/pdf/:token' } } as Request);

  await expect(ask(fail)).rejects.toMatchObject(told);
  // Here the handler succeeds with a function; the failure comes only when that is called.
  const write = (await ask(() => fail)) as (response: Response) => Promise<void>;
  await expect(write({} as Response)).rejects.toMatchObject(told);
  // The log must hold the route's pattern, not a real token, and a trace that starts in `fail`.
  const where = /^\d{4}-\d\d-\d\dT\S+Z GET \/pdf\/:token Error: socket hang up\n +at fail /;
  expect(log.mock.calls).toEqual(Array(2).fill(['[Report Error]', expect.stringMatching(where)]));

  const refusal = new Refusal(404, 'Import negăsit');
  await expect(ask(() => Promise.reject(refusal))).rejects.toBe(refusal);
  // Still the two earlier entries: a refusal is not logged.
  expect(log).toHaveBeenCalledTimes(2);
  log.mockRestore();
});
