/*
 * Pins down how the company-code helpers read codes as files hold them and people type them. A
 * table pairs each function with inputs and the exact result expected, null or an empty string
 * included, and one generated suite runs them all. The same input may appear under several
 * functions with different results: "0159" keeps its zero in cuiCanonic but loses it in cleanCui.
 * The check digit and very long input have tests of their own.
 */
import { describe, expect, it } from 'vitest';
import {
  canon,
  cleanCompanyCui,
  cleanCui,
  countryOfCode,
  cuiCanonic,
  digitsOfCode,
  dispCif,
  extractCui,
  firmCode,
  isValidRoCui,
  normCif,
  numberOfCode,
  plainCode,
  typedCui,
} from './companyCodes.ts';

/** What each function makes of codes as files have them and people write them. */
const readings: [(code: string) => string | null, Record<string, string | null>][] = [
  [cleanCompanyCui, { ' RO123453 ': 'RO123453', '00123453': '123453', '0159': '0159' }],
  [
    cuiCanonic,
    { RO123453: '123453', 'ro 00123453': '123453', '0159': '0159', ATU33182073: 'ATU33182073', '': '' },
  ],
  [firmCode, { RO0159: '159', '159': '159', '000159': '159' }],
  [canon, { 'ro 0159': '159', '01IE9825613N': 'IE9825613N', 'ATU 33182073': 'ATU33182073' }],
  [
    countryOfCode,
    {
      RO123453: 'RO',
      ATU33182073: 'AT',
      '01GR123456789': 'EL',
      '02US98765': 'US',
      '123453': null,
      MX123456: null,
    },
  ],
  [numberOfCode, { '00123453': '123453', '031900101123457': '1900101123457', ATU33182073: 'U33182073' }],
  [plainCode, { '00RO123453': '123453', '01ATU33182073': 'ATU33182073' }],
  [
    extractCui,
    {
      'RO 123 456': '123456',
      '00 123453': '123453',
      '0159': '0159',
      ATU33182073: null,
      DE129273398: null,
      C0012: null,
      '1900101123457': null,
    },
  ],
  [
    digitsOfCode,
    {
      '12.345.674': '12345674',
      'C.U.I.: RO 12345674': '12345674',
      'CIF 12345674': '12345674',
      'RO12345674 Alfa SRL': '12345674',
      '1900101123457': '1900101123457',
      '0012': '0012',
      ATU33182073: '',
      'GB 123 4567 89': '',
      FRXX999999999: '',
      '01BG123456789': '',
      Alfa: '',
    },
  ],
  [
    typedCui,
    {
      'RO 12345674': '12345674',
      '0012345674': '12345674',
      '7': null,
      '12345678901': null,
      ATU33182073: null,
      '': null,
    },
  ],
  [cleanCui, { ro0012345: '12345', '0159': '159', '0': '', RO: '', DE129273398: '' }],
  [normCif, { RO0159: '159', U33182073: '33182073', ATU33182073: '33182073', '000': '000', Alfa: '' }],
  [
    dispCif,
    {
      'ro 00159': 'RO159',
      DE129273398: 'DE129273398',
      ATU33182073: 'ATU33182073',
      C001: '',
      F0042: '',
      CLI12: '12',
    },
  ],
];

// The suite takes its title from the function's own name, so a renamed function renames its suite.
describe.each(readings.map(([read, cases]) => ({ name: read.name, read, cases })))(
  '$name',
  ({ read, cases }) => {
    it.each(Object.entries(cases))('makes of "%s" %j', (code, expected) => {
      expect(read(code)).toBe(expected);
    });
  },
);

it('tests the check digit of a company code and nothing else about the text', () => {
  for (const valid of ['12345674', 'RO 1234567-4', '230', '0000000230']) {
    // For 12345674 the weighted sum of 001234567 is 95, and 950 % 11 leaves 4, the last digit. For
    // 230 the sum is 12 and 120 % 11 leaves 10, which counts as 0.
    expect(isValidRoCui(valid), String(valid)).toBe(true);
  }
  // In turn: a wrong check digit, too short, nothing at all, eleven digits, zeros that would
  // satisfy the sum, and a foreign prefix.
  for (const invalid of ['12345675', '7', '', null, undefined, '12345678901', '00', 'DE12345674']) {
    expect(isValidRoCui(invalid), String(invalid)).toBe(false);
  }
});

it('reads a code of zeros without end in one go', () => {
  const endless = '0'.repeat(200_000);
  // Zeros alone come back whole, because stripping them leaves an empty string and normCif then
  // falls back to the digits.
  expect([normCif(endless), normCif(`${endless}7`)]).toEqual([endless, '7']);
});
