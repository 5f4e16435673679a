/*
 * Checks how network.ts sums up the firms tied to a firm's representatives, and how it drops
 * repeated firms. The helpers build partial rows with only the fields that the cases need.
 */
import { expect, it } from 'vitest';
import type { OnrcRepFirmRow, OnrcReprezentantLegal } from '../../../../../contract/tradeRegister.ts';
import { networkSummary, otherFirms, representativeKey, type Lookups } from './network.ts';

const person = (persoana_imputernicita: string, data_nastere: string | null = null) =>
  ({ persoana_imputernicita, data_nastere, localitate_nastere: null }) as OnrcReprezentantLegal;
const firm = (cod_inmatriculare: string, is_negative = false) =>
  ({ cod_inmatriculare, is_negative }) as OnrcRepFirmRow;

it('counts a firm once, however many people lead to it', () => {
  // The second ANA has the same key and so shares the first one's lookup, yet counts as a
  // connected person again. The nameless entry is left out. J1 to J4 make four firms, J2 being the
  // one at risk though two people lead to it.
  const people = [person('ANA', '1980'), person('DAN'), person('ANA', '1980'), person('ION'), person('')];
  const found = (...results: OnrcRepFirmRow[]) => ({ loading: false, error: '', results });
  const lookups: Lookups = {
    [representativeKey(people[0]!)]: found(firm('J1'), firm('J2', true)),
    [representativeKey(people[1]!)]: found(firm('J2', true), firm('J3'), firm('J4')),
  };
  expect(networkSummary(people, lookups)).toEqual({
    totalFirme: 4,
    persoaneConectate: 3,
    risc: 1,
    topAdmini: [
      { name: 'DAN', count: 3 },
      { name: 'ANA', count: 2 },
      { name: 'ANA', count: 2 },
    ],
    inProgress: true,
  });
  // ION had no lookup, which alone kept the summary in progress. An empty result ends that without
  // connecting him.
  lookups[representativeKey(people[3]!)] = found();
  expect(networkSummary(people, lookups)).toMatchObject({ persoaneConectate: 3, inProgress: false });
});

it('lists a firm once, whatever somebody is in it, and not the one in view, wherever it was', () => {
  const rows = [firm('J1'), firm('J2'), firm('J1'), firm('J3'), firm('J4', true)];
  expect(otherFirms(rows, ['J2', 'J4'])).toEqual([firm('J1'), firm('J3')]);
  // One fiscal code under two registrations is one firm, and the first row stays.
  const moved = [firm('J40'), firm('J29', true)].map((row) => ({ ...row, cui: '38752094' }));
  expect(otherFirms(moved, [])).toEqual(moved.slice(0, 1));
});
