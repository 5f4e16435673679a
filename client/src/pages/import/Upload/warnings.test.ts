/*
 * Runs selectionWarnings over small sets of chosen files and compares the whole list of messages,
 * so wording, number and order all count.
 */
import { expect, it } from 'vitest';
import { selectionWarnings, type SelectedFile } from './warnings.ts';

/**
 * The defaults agree with each other, so a case spells out just the fields that should cause, or
 * not cause, a warning.
 */
const file = (name: string, tip: SelectedFile['tip'], found: Partial<SelectedFile> = {}): SelectedFile => ({
  id: 0,
  file: new File([], name),
  reading: false,
  tip,
  cif: '12345674',
  luna: 3,
  an: 2025,
  denumire: '',
  ...found,
});
const audit = file('d406.xml', 'SAF-T');

// The unread audit form has no cif, which skips the comparison instead of reporting three
// differences. In the last case c.PDF differs in cif and year yet stays silent, because the form
// test ignores case.
it.each([
  ['nothing chosen', [], []],
  [
    'a whole set',
    [audit, file('a.xml', 'D300'), file('b.xml', 'D394'), file('c.xml', 'D390', { luna: 1 })],
    [],
  ],
  [
    'an audit file in a form that is not read yet',
    [file('d406.pdf', 'SAF-T', { cif: '', luna: 0, an: 0 }), file('a.xml', 'D300')],
    [],
  ],
  [
    'no audit file, and two returns',
    [file('a.xml', 'D300'), file('b.xml', 'D300'), file('x.xml', ''), file('y.xml', '')],
    [
      'Fișiere neidentificate: x.xml, y.xml.',
      'Lipsește fișierul SAF-T (D406).',
      'Sunt selectate mai multe fișiere D300; păstrați doar unul.',
    ],
  ],
  ['two audit files', [audit, audit], ['Doar un singur fișier SAF-T este permis.']],
  [
    'other companies and periods, in the order of the files',
    [
      file('a.xml', 'D390', { an: 0, cif: '' }),
      audit,
      file('b.xml', 'D394', { luna: 0 }),
      file('c.PDF', 'D300', { cif: '999', an: 2020 }),
    ],
    [
      'CIF diferit: SAF-T are 12345674, D390 (a.xml) are —.',
      'An diferit: SAF-T 2025, D390 ?.',
      'Perioadă diferită: SAF-T 3/2025, D394 ?/2025.',
    ],
  ],
])('%s', (_, files, warnings) => {
  expect(selectionWarnings(files)).toEqual(warnings);
});
