import { expect, test } from 'vitest';
import { addResult, refuseTooMany, type Results } from './results.ts';

test.each([
  { expected: 10, found: 7.456, gives: [10, 7.46, 2.54] },
  { expected: null, found: 5, gives: [null, 5, null] },
  { expected: undefined, found: Number.NaN, gives: [null, null, null] },
  { expected: 0, found: -0.001, gives: [0, 0, 0] },
])('values $expected and $found', ({ expected, found, gives }) => {
  const results: Results = [];
  addResult(results, 'Balanță', 'Titlu', '', 'ok', '', expected, found, '');
  expect(results).toEqual([
    {
      categorie: 'Balanță',
      regula: 'Titlu',
      cod_regula: null,
      status: 'ok',
      detalii: null,
      valoare_asteptata: gives[0],
      valoare_gasita: gives[1],
      diferenta: gives[2],
      referinta_legala: null,
    },
  ]);
});

test('billions of results end the run in words', () => {
  expect(() => refuseTooMany(2 ** 31)).toThrow('Fișierul are mai multe greșeli decât se pot păstra');
  expect(() => refuseTooMany(900_000)).not.toThrow();
});
