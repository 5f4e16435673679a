import { mkdirSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { afterAll, beforeAll, beforeEach, describe, expect, it, test } from 'vitest';
import type { PeerFault } from '../../../test/peers/peer.ts';
import { startVies } from '../../../test/peers/vies.ts';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { bytesOf } from '../../base/documents/wholeFile.ts';
import { settings } from '../../config/settings.ts';
import { checkEuSuppliers, checkVatSingle, extractEuVat, parseVatId, type ViesProgress } from './viesApi.ts';
import { generateViesPdf } from './viesPdf.ts';

let vies: Awaited<ReturnType<typeof startVies>>;

beforeAll(async () => {
  // Numbers that are not listed here come back as invalid. The name '---' is what a state sends
  // that does not disclose it; checks report it as null.
  vies = await startVies([
    { vat: 'DE811128135', name: '---' },
    { vat: 'IE6388047V', name: 'EMERALD PARTS LIMITED', address: 'GORDON HOUSE, BARROW STREET, DUBLIN 4' },
  ]);
  settings.outside.vies = vies.url;
});
beforeEach(() => {
  Object.assign(vies, { fault: null, nextFaults: [], asked: [], away: {} });
});
afterAll(() => vies.close());

// The leading 01 is dropped and letters become capitals. Romanian numbers give null, as this
// reading is for partners from other states, and so does GR, since Greek VAT numbers begin with
// EL.
test.each([
  ['01DE811128135', 'DE811128135'],
  ['IE 6388047 V', 'IE6388047V'],
  ['el999', 'EL999'],
  ['GR123456789', null],
  ['0012345674', null],
  ['RO12345674', null],
  ['01RO12345674', null],
  ['DE1', null],
  ['', null],
])('the EU number in %s is %s', (raw, vat) => {
  const found = extractEuVat(raw);
  expect(found && found.countryCode + found.vatNumber).toBe(vat);
});

// Typed input is read more generously: punctuation goes, GR becomes EL, and Romanian numbers are
// accepted.
test.each([
  ['de 811.128-135', 'DE811128135'],
  ['GR123456789', 'EL123456789'],
  ['RO12345674', 'RO12345674'],
  ['US123', null],
  ['811128135', null],
  ['DE', null],
])('typed by hand, %s is %s', (input, vat) => {
  const found = parseVatId(input);
  expect(found && found.countryCode + found.vatNumber).toBe(vat);
});

describe('a list of partners', () => {
  it('is asked about by number, five at a time', async () => {
    const partners = [
      { registration_number: '01DE811128135', name: 'Alfa GmbH' },
      { registration_number: '', supplier_id: 'DE 811128135', name: 'Alfa' },
      { registration_number: 'RO12345674', name: 'Beta SRL' },
      ...Array.from({ length: 6 }, (_, i) => ({
        registration_number: `IT0000000000${i}`,
        name: `Firma ${i}`,
      })),
    ];
    const steps: [number, number, ViesProgress][] = [];
    const check = await checkEuSuppliers(partners, (...step) => steps.push(step));
    // Nine partners make seven requests: the first two share one number, the second by its
    // supplier_id as its registration number is empty, and the Romanian one is not asked about.
    expect(vies.asked).toHaveLength(7);
    expect(check.valid).toEqual([
      expect.objectContaining({
        fullVat: 'DE811128135',
        valid: true,
        name: null,
        address: null,
        suppliers: partners.slice(0, 2),
      }),
    ]);
    expect(check.invalid).toHaveLength(6);
    // The count rises by one with each answer, whichever of the parallel requests comes back
    // first.
    expect(steps.map(([done, total]) => `${done}/${total}`).join(' ')).toBe('1/7 2/7 3/7 4/7 5/7 6/7 7/7');
    expect(steps.map(([, , detail]) => detail)).toContainEqual({
      vat: 'DE811128135',
      name: 'Alfa GmbH',
      status: 'valid',
    });
  });

  it('names the number that a member state gave no verdict on, after three attempts', async () => {
    vies.away = { IT: 'MS_UNAVAILABLE' };
    const check = await checkEuSuppliers([{ supplier_id: 'IT12345' }, { supplier_id: 'DE811128135' }]);
    expect(check.errors).toMatchObject([{ vatNumber: '12345', error: 'MS_UNAVAILABLE' }]);
    expect(check.valid).toHaveLength(1);
    // Three attempts for the Italian number and one for the German.
    expect(vies.asked).toHaveLength(4);
  });
});

test.each<[PeerFault, number]>([
  ['closed', 2],
  ['half', 2],
  ['too many', 1],
  ['error page', 1],
  ['error object', 1],
  ['welcome page', 1],
])('a service that is %s is asked %i times, and never makes a number invalid', async (fault, times) => {
  // Only the next request fails. A broken connection is tried again and then succeeds, while an
  // answer that makes no sense is reported at once as an error of VIES.
  vies.nextFaults = [fault];
  const check = checkVatSingle('DE811128135');
  if (times === 1) await expect(check).rejects.toThrow(/^VIES/);
  else expect(await check).toMatchObject({ valid: true });
  expect(vies.asked).toHaveLength(times);
});

test('a code that is none is refused before anybody is asked', async () => {
  await expect(checkVatSingle('811128135')).rejects.toMatchObject({ status: 400 });
  expect(vies.asked).toEqual([]);
});

test('the PDF of a check tells what the service said', async () => {
  // Must start before the PDFs are made, as it records texts while they are drawn.
  const drawn = watchPdfs();
  const folder = 'test/e2e/pictures';
  mkdirSync(folder, { recursive: true });
  for (const code of ['ie 6388047v', 'DE811128135', 'FR1']) {
    const file = `${folder}/vies-${code.slice(0, 2).toLowerCase()}.pdf`;
    await writeFile(file, bytesOf(await generateViesPdf(code)));
  }
  const pages = drawn.pages().map((texts) => texts.join('\n'));
  expect(pages).toHaveLength(3);
  expect(pages[0]).toContain('Irlanda (IE)\nNumăr TVA\n6388047V\nPlătitor TVA (VIES)\nDA');
  expect(pages[0]).toContain('EMERALD PARTS LIMITED');
  expect(pages[1]).toContain('— (statul membru nu divulgă denumirea)');
  // FR1 is unknown to the service, so its page must say invalid and not that the state withholds
  // the name.
  expect(pages[2]).toContain('INVALID — cod TVA negăsit');
  expect(pages[2]).not.toContain('nu divulgă');
});
