/*
 * Checks the limiters for mails, passwords and tickets in two ways. The functions that make their
 * keys are taken from the options that a wrapped `rateLimit` has recorded, and are called
 * directly. What counts against a limit is tried with requests to a small Express server.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import express, { type Request, type Response } from 'express';
import { rateLimit } from 'express-rate-limit';
import { expect, it, vi } from 'vitest';
import { ticketLimiter } from '../routes/public/limits.ts';
import { mailLimits } from './mailLimits.ts';
import { passwordLimits } from './passwordLimits.ts';

// Vitest runs this before the imports, so limiters built while their modules load are recorded
// too. The wrapper calls the real function, so they still limit.
vi.mock(import('express-rate-limit'), async (load) => {
  const own = await load();
  return { ...own, rateLimit: vi.fn(own.rateLimit) };
});

it('keeps little of an endless address that is counted', async () => {
  expect([...mailLimits(), ...passwordLimits]).toHaveLength(4);
  const byAddress = vi.mocked(rateLimit).mock.calls.flatMap(([options]) => options?.keyGenerator ?? []);
  expect(byAddress).toHaveLength(2);
  for (const keyOf of byAddress) {
    const keyFor = (email: string) => keyOf({ body: { email } } as Request, {} as Response);
    const endless = 'a'.repeat(90_000);
    expect((await keyFor(endless)).length).toBeLessThan(256);
    // Only the last letter differs, so a key that merely cuts the address short would fail here.
    expect(await keyFor(`${endless}b`)).not.toBe(await keyFor(endless));
    expect(await keyFor(' Ana@exemplu.ro')).toBe(await keyFor('ana@exemplu.ro'));
  }
});

it.each([
  ['mails', () => mailLimits()],
  ['tickets', () => [ticketLimiter]],
])('counts %s of whoever leaves before the answer, and nothing that is refused', async (_what, limitsOf) => {
  const limits = limitsOf();
  const app = express();
  let leave = () => {};
  let left = () => {};
  app.get('/refused', ...limits, (_request, response) => void response.sendStatus(400));
  app.get('/answered', ...limits, (_request, response) => void response.sendStatus(200));
  app.get('/left', ...limits, (_request, response) => {
    // The work goes on, and answers nobody.
    response.once('close', () =>
      setImmediate(() => {
        response.json({ sent: true });
        left();
      }),
    );
    leave();
  });
  const server = app.listen(0);
  await once(server, 'listening');
  const base = `http://localhost:${(server.address() as AddressInfo).port}`;
  const statusOf = async (path: string) => (await fetch(base + path)).status;
  // Only the five visits to /left may count. If refusals did too, the third round's would be the
  // fifth call and its /left the sixth, answered with 429 instead of breaking off.
  for (let i = 0; i < 5; i += 1) {
    expect(await statusOf('/refused')).toBe(400);
    const visit = new AbortController();
    leave = () => visit.abort();
    const ended = new Promise<void>((resolve) => (left = resolve));
    await expect(fetch(`${base}/left`, { signal: visit.signal })).rejects.toThrow('abort');
    // The rounds share `leave` and `left`, so the late answer has to be over before the next round
    // replaces them.
    await ended;
  }
  expect(await statusOf('/answered')).toBe(429);
  server.close();
});
