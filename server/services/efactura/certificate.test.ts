/*
 * Pins how holder, serial number and issuer are found in claims of varying shape, how a token's
 * claims are decoded, and how the common name is read from a subject.
 */
import { expect, it } from 'vitest';
import { decodeJwtPayload, extractCertInfo } from './certificate.ts';
import { dnCn } from './whoami.ts';

it.each([
  [
    { sub: 'CN=Pop, Ana, SERIALNUMBER=2004081235, O=certSIGN SA, C=RO' },
    { nume: 'Pop, Ana', serie: '2004081235', emitent: 'certSIGN SA' },
  ],
  [
    { cert: { subject: 'CN=Ana Pop,2.5.4.5=AB12', issuer: 'CN=Alfasign CA+O=Alfasign' }, serial: 'no' },
    { nume: 'Ana Pop', serie: 'AB12', emitent: 'Alfasign CA' },
  ],
  // The issuer stands first and would pass for the holder.
  [
    { a: 'CN=Trans Sped QCA', b: 'O=x, CN=Ana Pop' },
    { nume: 'Ana Pop', serie: null, emitent: 'Trans Sped QCA' },
  ],
  [
    { iss: 'https://x', issuer: 'https://x', serial: '5a0e' },
    { nume: null, serie: '5a0e', emitent: null },
  ],
  [
    { issuer: 'certSIGN', name: 'Ana', roles: ['CN=x'] },
    { nume: 'Ana', serie: null, emitent: 'certSIGN' },
  ],
  [{ exp: 5 }, null],
  [null, null],
])('finds who a token belongs to: %j', (claims, expected) => {
  expect(extractCertInfo(claims)).toEqual(expected);
});

it('reads claims without their padding, and none from anything else', () => {
  const payload = Buffer.from('{"nume":"Șerban"}').toString('base64url');
  expect(decodeJwtPayload(`e30.${payload}.x`)).toEqual({ nume: 'Șerban' });
  // The first two leave no JSON to parse; the third is valid JSON, but a text and not a record.
  expect(
    ['opaque', 'a.%%.c', `a.${Buffer.from('"text"').toString('base64url')}`].map(decodeJwtPayload),
  ).toEqual([null, null, null]);
});

// Pairs of hex digits are UTF-8 bytes: C8 and 98 together make one letter. "CN=" inside another
// value does not count.
it.each([
  ['CN=Pop\\, Ana,O=Firma', 'Pop, Ana'],
  ['C=RO, cn=Ana \\"Pop\\"', 'Ana "Pop"'],
  ['CN=\\C8\\98erban \\C8\\9Aurcanu,C=RO', 'Șerban Țurcanu'],
  ['O=SCN=x,C=RO', ''],
])('reads the holder of %s', (subject, holder) => {
  expect(dnCn(subject)).toBe(holder);
});
