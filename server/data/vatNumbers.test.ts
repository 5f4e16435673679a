import { expect, test } from 'vitest';
import { unionCountries } from '../../contract/companyCodes.ts';
import { isVatNumber } from './vatNumbers.ts';

/** A number of each kind that a country has. */
const numbers: Record<string, string> = {
  AT: 'U06987064',
  BE: '0613975653',
  BG: '740641412 5045307413',
  CY: '14391175R',
  CZ: '01467735 600486999 4856024888',
  DE: '310155274',
  DK: '99625147',
  EE: '101732277',
  EL: '296785648',
  ES: '94657106P X6292040E B13277876 Q2162400B',
  FI: '15213367',
  FR: '93796872390 K4290350097',
  HR: '11252914571',
  HU: '34474859',
  IE: '7221180W 3916573LH 8R29842H',
  IT: '70682730323',
  LT: '618869610 413158397411',
  LU: '47983233',
  LV: '42745942182',
  MT: '32754733',
  NL: '910154120B01 982984435B35',
  PL: '3504092417',
  PT: '876921950',
  SE: '996560244501',
  SI: '55938078',
  SK: '2245477949',
  XI: '483817261 937035368',
};

test('each member state has its own check rule', () => {
  expect(Object.keys(numbers)).toEqual(unionCountries.filter((country) => country !== 'RO'));
  const all = Object.entries(numbers).flatMap(([country, list]) =>
    list.split(' ').map((number) => [country, number] as const),
  );
  expect(all.filter(([country, number]) => !isVatNumber(country, number))).toEqual([]);
  // A slip of the pen, and numbers of another length or country.
  const slipped = (number: string) => number.replace(/\d/, (digit) => String((Number(digit) + 1) % 10));
  expect(all.filter(([country, number]) => isVatNumber(country, slipped(number)))).toEqual([]);
  expect(all.filter(([country, number]) => isVatNumber(country, `${number}0`))).toEqual([]);
  expect(isVatNumber('DE', '') || isVatNumber('US', '310155274')).toBe(false);
});
