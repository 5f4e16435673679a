import { expect, it } from 'vitest';
import { withShownDays } from '../../../../contract/calendar.ts';
import { negativeStanding } from './tradeRegister.ts';

it.each([
  [1084, 'radiată', 'radiată'],
  // Trading on under a seizure.
  [1048, 'funcţiune', 'cu statut negativ'],
  [1070, null, 'cu statut negativ'],
])('warns of state %s "%s" as "%s"', (stare_cod, stare_denumire, told) => {
  expect(negativeStanding({ stare_cod, stare_denumire })).toBe(told);
});

it('writes the days in a sentence as people do', () => {
  expect(withShownDays('2017-02-01 → 2024-07-01, J40/2016-10')).toBe('01.02.2017 → 01.07.2024, J40/2016-10');
});
