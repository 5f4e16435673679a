import { setTimeout as delay } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { hashPassword, passwordFits } from './passwords.ts';

it('lets a sign-in pass while many accounts are being made', async () => {
  const hash = await hashPassword('parola Anei', 10);
  let made = 0;
  const flood = Array.from({ length: 12 }, () => hashPassword('x', 10).then(() => (made += 1)));
  await delay(20);
  expect(await passwordFits('parola Anei', hash)).toBe(true);
  expect(made).toBeLessThan(9);
  await Promise.all(flood);
});
