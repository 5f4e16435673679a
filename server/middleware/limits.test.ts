import type { Request, Response } from 'express';
import { rateLimit } from 'express-rate-limit';
import { expect, it, vi } from 'vitest';
import { mailLimits } from './mailLimits.ts';
import { passwordLimits } from './passwordLimits.ts';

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
    expect(await keyFor(`${endless}b`)).not.toBe(await keyFor(endless));
    expect(await keyFor(' Ana@exemplu.ro')).toBe(await keyFor('ana@exemplu.ro'));
  }
});
