import { expect, it } from 'vitest';
import { isValidRoCui } from './companyCodes.ts';

it('tests the check digit of a company code and nothing else about the text', () => {
  for (const valid of ['12345674', 'RO 1234567-4', '230', '0000000230']) {
    expect(isValidRoCui(valid), String(valid)).toBe(true);
  }
  for (const invalid of ['12345675', '7', '', null, undefined, '12345678901', '00']) {
    expect(isValidRoCui(invalid), String(invalid)).toBe(false);
  }
});
