/*
 * Checks how values are worded in titles, in details and by the small helpers for dates, names,
 * numbers and lists. Each case pairs a finished text with what it must read, so amounts, dates,
 * escaping and Romanian plurals are all compared as plain strings.
 */
import { expect, test } from 'vitest';
import { counted, dated, figure, htmlList, markup, named, percent, text } from './texts.ts';

// The texts are written while this table is built, before any case runs. The long values test the
// cut at 500 characters: 500 quotation marks escape to 3000 characters, of which 83 whole `&quot;`
// (498) stay and the broken `&q` is dropped. An emoji that straddles the limit goes entirely,
// leaving 499 letters. Of 1200 list items 1000 are written, so the last entry tells of 200 more.
test.each([
  [text`${514566.99} RON`, '514.566,99 RON'],
  [text`${-0.001} și ${19.5}`, '0,00 și 19,50'],
  [text`din ${'2025-10-22'}`, 'din 22.10.2025'],
  [text`SF(${'9/2025 - 9/2025'}), ${'7/2025 - 9/2025'}`, 'SF(9/2025), 7/2025 - 9/2025'],
  [text`Unu &amp; Doi: ${'Unu &amp; Doi <SRL>'}${null}`, 'Unu &amp; Doi: Unu & Doi <SRL>'],
  [markup`<b>${'Unu &amp; Doi <SRL>'}</b>${undefined}`, '<b>Unu &amp; Doi &lt;SRL&gt;</b>'],
  [markup`<b>${'"'.repeat(500)}</b>`, `<b>${'&quot;'.repeat(83)}…</b>`],
  [markup`${`${'x'.repeat(499)}😀`}`, `${'x'.repeat(499)}…`],
  [
    htmlList(Array(1200).fill(0), () => 'x')
      .split('<li>x</li>')
      .at(-1) ?? '',
    '<li>… și încă 200</li></ul>',
  ],
  [dated('F-12', '2025-03-05'), 'F-12/05.03.2025'],
  [dated('F-12', ''), 'F-12'],
  [named('Unu SRL', '123'), 'Unu SRL (123)'],
  [named('', '123'), '123'],
  [`${figure(4.9771)} ${figure(1200)} ${percent(12.5)} ${percent(-0)}`, '4,9771 1.200 12,5% 0%'],
  [counted(1, 'furnizor', 'furnizori'), '1 furnizor'],
  [counted(19, 'furnizor', 'furnizori'), '19 furnizori'],
  [counted(21, 'furnizor', 'furnizori'), '21 de furnizori'],
  [counted(1020, 'furnizor', 'furnizori'), '1.020 de furnizori'],
  [counted(0, 'furnizor', 'furnizori'), '0 furnizori'],
])('%s', (written, reads) => {
  // Strict equality, so a stray space, a minus before zero or a missing "de" after 21 fails the
  // case.
  expect(written).toBe(reads);
});
