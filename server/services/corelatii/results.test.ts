/*
 * These tests check what addResult stores, when refuseTooMany throws, and whether Results gives
 * back each record after packing. Most expected figures depend on the thresholds in results.ts,
 * where a store packs its latest records at 1,000 of them or once they pass 10,000,000 letters. A
 * change to either threshold can move records between parts, but must leave their order and counts
 * as they are.
 */
import { expect, test } from 'vitest';
import { addResult, refuseTooMany, Results, type VerificationResult } from './results.ts';

// Both amounts are rounded before they are subtracted: 7.456 becomes 7.46, so the difference from
// 10 is 2.54. A null, undefined or NaN amount is stored as null and leaves the difference null
// too. toEqual tells 0 from -0, so the last case also requires that -0.001 is rounded to a plain
// 0.
test.each([
  { expected: 10, found: 7.456, gives: [10, 7.46, 2.54] },
  { expected: null, found: 5, gives: [null, 5, null] },
  { expected: undefined, found: Number.NaN, gives: [null, null, null] },
  { expected: 0, found: -0.001, gives: [0, 0, 0] },
])('values $expected and $found', ({ expected, found, gives }) => {
  const results: VerificationResult[] = [];
  addResult(results, 'Balanță', 'Titlu', '', 'ok', '', expected, found, '');
  // toEqual passes over keys whose value is undefined, so the record's empty `subject` need not be
  // listed here. Empty strings for code, details and law are expected back as null.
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
  const tooMany = 'Fișierul are mai multe greșeli decât se pot păstra';
  // A bare length is enough, because letters defaults to 0 for sinks that don't count them.
  expect(() => refuseTooMany({ length: 2 ** 31 })).toThrow(tooMany);
  // Nine records are few, so only the limit on letters can throw here.
  expect(() => refuseTooMany({ length: 9, letters: 2 ** 40 })).toThrow(tooMany);
  // The record limit is MAX_UPLOAD_SIZE / 100, so 900,000 records pass only while that size is at
  // least 90,000,000. The 400,000,000 letters need at least 80,000,000, as their limit is five
  // times the size.
  expect(() => refuseTooMany({ length: 900_000, letters: 400_000_000 })).not.toThrow();
});

test('a run keeps any number of records in their order, also those of others', () => {
  const [first, second] = [new Results(), new Results()];
  // Each store gets 4,500 records, which makes four packs of 1,000 and leaves 500 unpacked. That
  // remainder is what puts the order at risk when the two are joined.
  for (let i = 0; i < 9000; i += 1) {
    const subject = { kind: 'account', code: '401' } as const;
    const results = i < 4500 ? first : second;
    addResult(results, 'Jurnal', `Titlu ${i}`, null, i % 3 === 0 ? 'ok' : 'eroare', 'ș', 1, 2, null, subject);
  }
  // append first packs the 500 records left in `first`, then adds the four packs of `second` and
  // takes over its 500 latest. Without that first step they would be lost when `latest` is
  // replaced.
  first.append(second);
  addResult(first, 'Jurnal', 'Titlu 9000', null, 'ok');
  // Of the indexes 0 to 8999, 3,000 are divisible by 3 and give 'ok'. The record added after the
  // join makes 3,001, next to 6,000 errors. A status that was never added counts as 0.
  expect([first.length, first.count('ok'), first.count('eroare'), first.count('info')]).toEqual([
    9001, 3001, 6000, 0,
  ]);
  // The copy is taken before the long records are added, so the index of each record still equals
  // the number in its title.
  const records = [...first];
  expect(records.findIndex(({ regula }, i) => regula !== `Titlu ${i}`)).toBe(-1);
  // Long details are packed by their letters.
  for (let i = 0; i < 3; i += 1) addResult(first, 'Jurnal', 'Lung', null, 'info', 'x'.repeat(6_000_000));
  // The first long record stays below 10,000,000 letters, the second brings the total to about
  // 12,000,000 and causes a pack, and the third starts a new part. The last part therefore holds
  // one record.
  expect([first.letters > 18_000_000, [...first.parts()].at(-1)?.length]).toEqual([true, 1]);
  // Record 4517 is number 17 of the second store. Both indexes leave 2 when divided by 3, so both
  // are errors and differ in their title alone. The `&&` satisfies the type checker, for which an
  // index may give undefined.
  expect(records[17]).toEqual(records[4517] && { ...records[4517], regula: 'Titlu 17' });
});
