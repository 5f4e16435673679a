/*
 * Tests the pure functions behind search and sheets, without a database. The first tables fix
 * which state becomes the headline and which combinations mean trouble. Then come the merging of
 * registrations, the full-text query made from a typed name, and the keys under which spellings of
 * an address meet.
 */
import { expect, it, test } from 'vitest';
import { problemOfState } from '../../../../contract/tradeRegister.ts';
import { stateNames } from '../../../../test/fixtures/registerFiles.ts';
import { buildFulltextQuery } from './folding.ts';
import { adrValoareKey, stradaKey } from './keys.ts';
import { collapseRelocations, pickPrimaryStare, statesOf } from './states.ts';

// Without an active state the highest code leads and all names follow in that order. The mention
// 2083 is dropped beside a state, but is shown when there are only mentions.
test.each<[number[], number | null, string | null]>([
  [[], null, null],
  [[1083, 1107], 1107, 'state 1107, state 1083'],
  [[2083, 1048, 1107], 1048, 'state 1048'],
  [[2001, 2083], 2083, 'state 2083, state 2001'],
])('the states %j read as %s', (codes, stare_cod, stare_denumire) => {
  const states = codes.map((cod) => ({ cod, denumire: `state ${cod}` }));
  expect(pickPrimaryStare(states)).toEqual({ stare_cod, stare_denumire });
});

// The code 1084 means struck off by itself, but not beside 1053 or 1097, which tell of a move.
// They don't excuse 1049 or an insolvency.
test.each([
  [[1048], null],
  // A seizure of shares is a mention of its owners.
  [[1048, 2083], null],
  [[1048, 1107], 'insolvent'],
  [[1083, 1107], 'insolvent'],
  [[1048, 1049], 'struckOff'],
  [[1107, 1070], 'struckOff'],
  [[1084, 2083], 'struckOff'],
  [[1051], 'idle'],
  // On its way to another county, where it is registered anew.
  [[1053], null],
  [[1053, 1084], null],
  [[1097, 1084, 2083], null],
  [[1053, 1084, 1107], 'insolvent'],
  [[1049, 1097], 'struckOff'],
  [[2083], 'idle'],
])('what is wrong with a firm in the states %j: %s', (codes, problem) => {
  const stari = codes.map((cod) => ({ cod, denumire: stateNames[cod] ?? null }));
  expect(problemOfState(statesOf(stari))).toBe(problem);
});

it('keeps of each code its active or latest registration, at the place of the first', () => {
  const row = (cui: string, cod_inmatriculare: string, stare_cod: number, data_inmatriculare = '') => ({
    cui,
    cod_inmatriculare,
    stare_cod,
    data_inmatriculare,
  });
  // Code 1 goes to its active registration, though that is older. For code 2 the last row counts
  // as 2020 by its date, which is less than 2024. Rows without a usable code stay apart.
  const rows = [
    row('1', 'J40/1234/2014', 1084),
    row('', 'J40/1/2001', 1084),
    row('2', 'J1/1/2019', 1084),
    row('1', 'J12/7/2010', 1048),
    row(' 0', 'J40/2/2001', 1048),
    row('2', 'J2024005678001', 1084),
    row('2', 'J1/9/2001', 1084, '03/02/2020'),
  ];
  expect(collapseRelocations(rows).map((one) => one.cod_inmatriculare)).toEqual([
    'J12/7/2010',
    'J40/1/2001',
    'J2024005678001',
    'J40/2/2001',
  ]);
});

// Every word left must occur, at least as a beginning. Legal forms and words under three letters
// are dropped; null means that nothing is left for the index.
test.each([
  ['A.B. Construct, "Sud"-', '+Construct* +Sud*'],
  ['S.C. Alfa S.R.L.', '+Alfa*'],
  ['S.C.ALFA SNC', '+ALFA*'],
  ['Societatea comercială Alfa', '+Alfa*'],
  ['SC AB SRL', null],
  ['ab cd', null],
  ['%%% uni\0rii', '+uni* +rii*'],
  ['%%%', null],
])('%s is searched as %s', (term, query) => expect(buildFulltextQuery(term)).toBe(query));

// Roman and Arabic numerals meet, and letters are parted from digits. A street type is dropped
// only when a name follows it.
test.each([
  [stradaKey, ['Str. Unirii', 'STRADA UNIRII', 'B-dul Unirii', 'unirii'], 'unirii'],
  [stradaKey, ['Brâncoveanu', 'Brîncoveanu'], 'brancoveanu'],
  [stradaKey, ['Împăratul Traian', 'Imparatul Traian'], 'imparatul traian'],
  [stradaKey, ['Calea', 'str. calea'], 'calea'],
  [adrValoareKey, ['B3', 'BIII', 'B III', 'B.3', 'bl. B-III'], 'b 3'],
  [adrValoareKey, ['M2/4', 'MII/4', 'MII/IV'], 'm 2 4'],
  [adrValoareKey, ['12 A', '12a', 'nr. 12A'], '12 a'],
])('%o brings the written forms of %j together', (keyOf, forms, key) => {
  expect(new Set(forms.map(keyOf))).toEqual(new Set([key]));
});
