import { expect, it } from 'vitest';
import { withShownDays } from '../../../../contract/calendar.ts';
import { onrcStateClass, rowStateClass } from './tradeRegister.ts';

it.each([
  [{ 1048: 'funcţiune' }, ['ok'], undefined],
  // Trading on under a seizure of its owners' shares.
  [{ 1048: 'funcţiune', 2083: 'sechestru asupra părţilor sociale' }, ['ok', undefined], undefined],
  [{ 1048: 'funcţiune', 1107: 'insolvenţă' }, [undefined, 'eroare'], 'eroare'],
  [{ 1053: 'mutare sediu în alt judeţ' }, ['avertisment'], undefined],
  [{ 1053: 'mutare sediu în alt judeţ', 1084: 'radiată' }, ['avertisment', undefined], undefined],
  [{ 1051: 'întrerupere temporară de activitate' }, [undefined], undefined],
])('the states %j look like %j', (names, looks, row) => {
  const stari = Object.entries(names).map(([cod, denumire]) => ({ cod: Number(cod), denumire }));
  expect(stari.map((state) => onrcStateClass(state, stari))).toEqual(looks);
  expect(rowStateClass({ stari }).status).toBe(row);
});

it('writes the days in a sentence as people do', () => {
  expect(withShownDays('2017-02-01 → 2024-07-01, J40/2016-10')).toBe('01.02.2017 → 01.07.2024, J40/2016-10');
});
