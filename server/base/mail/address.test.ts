/*
 * Checks what safeEmail trims and accepts, and what it answers with null.
 */
import { expect, it } from 'vitest';
import { safeEmail } from './address.ts';

it('takes an address only when it can be one', () => {
  expect(safeEmail('  Ana@Exemplu.ro ')).toBe('Ana@Exemplu.ro');
  // Over 254 characters, so the length check answers before the pattern runs.
  const endless = `a@${'.'.repeat(200_000)}@`;
  for (const text of [null, '', 'a@b', 'a@b.', 'a@@b.ro', 'a b@c.ro', '@b.ro', endless])
    expect(safeEmail(text)).toBeNull();
});
