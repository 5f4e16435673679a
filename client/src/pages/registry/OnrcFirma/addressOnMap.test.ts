/*
 * Checks the texts made from a seat's address, the grouping of neighbours by house number and the
 * distance between two points. Nothing here goes over the network.
 */
import { expect, it } from 'vitest';
import type { OnrcAdresaRow } from '../../../../../contract/tradeRegister.ts';
import { addressVariants, distance, mapAddress, nearbyGroups } from './addressOnMap.ts';

const seat = (adr_den_strada: string, adr_nr_strada: string, adr_localitate: string, adr_judet: string) => ({
  cod_inmatriculare: 'J1',
  adr_den_strada,
  adr_nr_strada,
  adr_localitate,
  adr_judet,
});

it('looks for the house first and for the town last', () => {
  // "12A" is also tried as "12". The line that starts with "Str." keeps "Judetul Cluj" as written,
  // because mapAddress does not shorten the county.
  expect(addressVariants(seat('Horea', '12A', 'Municipiul Cluj-Napoca', 'Judetul Cluj'))).toEqual([
    'Horea 12A, Cluj-Napoca, Romania',
    'Horea 12, Cluj-Napoca, Romania',
    'Horea 12A, Cluj-Napoca, Cluj, Romania',
    'Horea, Cluj-Napoca, Romania',
    'Horea, Cluj-Napoca, Cluj, Romania',
    'Str. Horea, nr. 12A, Cluj-Napoca, Judetul Cluj, Romania',
    'Cluj-Napoca, Cluj, Romania',
    'Cluj-Napoca, Romania',
  ]);
  const capital = seat('Unirii', '68', 'București Sectorul 3', 'București');
  // Without its sector the town equals the county, so the variants with a county fall away. "68"
  // has no letter, so the variant with digits alone repeats the first and is dropped.
  expect(addressVariants(capital)).toEqual([
    'Unirii 68, București, Romania',
    'Unirii, București, Romania',
    'Str. Unirii, nr. 68, București Sectorul 3, București, Romania',
    'București, Romania',
  ]);
  expect(mapAddress(seat('', '', 'Orașul Turda', 'Orașul Turda'))).toBe('Turda, Romania');
});

it('groups the neighbours by house, without the own one', () => {
  const row = (adr_nr_strada: string, cod_inmatriculare = 'J2') =>
    ({ adr_nr_strada, cod_inmatriculare }) as OnrcAdresaRow;
  // " 12" is the firm's own number once trimmed, the empty one is skipped, and "12a" and "12A "
  // fall into one group.
  const rows = ['10', '9', '12a', '12A ', ' 12', ''].map((number) => row(number));
  const groups = nearbyGroups(seat('Horea', '12', 'Cluj', 'Cluj'), [...rows, row('3', 'J1')]);
  expect(groups.map(({ number, firms, address }) => [number, firms.length, address])).toEqual([
    ['9', 1, 'Horea 9, Cluj, Romania'],
    ['10', 1, 'Horea 10, Cluj, Romania'],
    ['12a', 2, 'Horea 12a, Cluj, Romania'],
  ]);
  const many = Array.from({ length: 40 }, (_, index) => row(String(100 + index)));
  expect(nearbyGroups(seat('Horea', '12', 'Cluj', 'Cluj'), many)).toHaveLength(25);
});

it('measures how far a neighbour is', () => {
  const centre = { lat: 46.77, lon: 23.59 };
  expect(distance(centre, { lat: 46.78, lon: 23.59 })).toBeCloseTo(1.11);
  // The same hundredth of a degree is shorter eastwards: 0.01 × 111 × cos(46.77°) is about 0.76.
  expect(distance(centre, { lat: 46.77, lon: 23.6 })).toBeCloseTo(0.76);
});
