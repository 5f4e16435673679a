/*
 * Pins down how `parseD300Xml` reads a D300 in its official form and in the looser shapes of
 * exports, and which sentence it fails with on text it cannot take. The `d300` fixture supplies a
 * valid form to which a test adds root attributes; the other cases write their XML out.
 * `withKnownRows` is checked on a stored record with an old row number.
 */
import { describe, expect, it } from 'vitest';
import { d300 } from '../../../../test/fixtures/declarations.ts';
import { parseD300Xml, withKnownRows } from './d300Parser.ts';

describe('a D300', () => {
  it('of the official form has its rows, and its totals from them', () => {
    // `R10_3` has no column 1 or 2 and `r1_1` is in lower case, so neither is a cell. Rows 17 and
    // 36 lie just outside the ranges that are summed, 1 to 16 and 20 to 35.
    const root = {
      R5_1_2: '1234,56',
      R12_3_1: '1 000',
      R10_3: 7,
      r1_1: 7,
      R16_1: 20,
      R17_1: 999,
      R36_1: 999,
    };
    // The base is 5000 + 1000 + 20 = 6020 and the VAT 950 + 1234.56 = 2184.56; the 999s must not
    // show up in either.
    expect(parseD300Xml(d300({ den: 'A & B "C"', root }))).toMatchObject({
      cui: '12345674',
      den: 'A & B "C"',
      luna: 3,
      an: 2025,
      baza_livr_19: 0,
      total_baza_livr: 6020,
      total_tva_livr: 2184.56,
      total_baza_achiz: 1500,
      total_tva_achiz: 285,
      rows: {
        '9': { c1: 5000, baza: 5000, c2: 950, tva: 950 },
        '22': { c1: 1500, baza: 1500, c2: 285, tva: 285 },
        '5.1': { c2: 1234.56, tva: 1234.56 },
        '12.3': { c1: 1000, baza: 1000 },
        '16': { c1: 20 },
      },
    });
    expect(Object.keys(parseD300Xml(d300({ root })).rows)).not.toContain('10');
  });

  it('since August 2025 has the rows of earlier rates under numbers of their own', () => {
    // The numbers 69, 72, 74 and 77 are only how the XML writes these rows; they must come out
    // under the form's own numbers.
    const root = { R69_1: 100, R69_2: 19, R72_2: 9, R74_1: 200, R77_2: 5 };
    const { rows, total_tva_livr } = parseD300Xml(d300({ luna: 10, root }));
    expect(rows).toMatchObject({ '9.1': { baza: 100, tva: 19 }, '22.1': { baza: 200 }, '25.5': { tva: 5 } });
    // Once renumbered, rows 69 and 72 fall within 1 to 16, so their VAT joins the total; the 5 of
    // row 77 belongs to purchases and stays out.
    expect([Object.keys(rows).filter((row) => /^[67]/.test(row)), total_tva_livr]).toEqual([
      [],
      950 + 19 + 9,
    ]);
    // A record stored under the old numbering: 76 moves to 25.4, while 9, which has no other
    // number, stays.
    const stored = { ...parseD300Xml(d300()), rows: { '9': { baza: 1 }, '76': { baza: 2 } } };
    expect(withKnownRows(stored).rows).toEqual({ '9': { baza: 1 }, '25.4': { baza: 2 } });
  });

  // A `cui` in an element of digits comes out as a number, one in an attribute as text. "03" stays
  // text until it is read as a whole number.
  it.each([
    [
      'elements named by rates',
      '<decont><cui>123456</cui><luna>03</luna><bazaLivr19>100,50</bazaLivr19><tvaLivr9>9</tvaLivr9></decont>',
      { cui: 123456, luna: 3, baza_livr_19: 100.5, total_baza_livr: 100.5, total_tva_livr: 9 },
    ],
    [
      'a total element before the sum of the rates',
      '<decont><bazaLivr19>100</bazaLivr19><totalBazaL>150</totalBazaL></decont>',
      { total_baza_livr: 150 },
    ],
    [
      'a root with a prefix, and the later of two equal cells',
      '<x:declaratie300 xmlns:x="y" cui="12" an="2025" R1_1="5"><p><R1_1>6</R1_1><_R1_2>1.14</_R1_2></p></x:declaratie300>',
      { cui: '12', an: 2025, rows: { '1': { c1: 6, baza: 6, c2: 1.14, tva: 1.14 } } },
    ],
    [
      'fields one level down, but not in repeated elements',
      '<decont><antet><cui>5</cui></antet><p><den>A</den></p><p><den>B</den></p></decont>',
      { cui: 5, den: '' },
    ],
    [
      'VAT found by its name alone',
      '<raport a="1"><x><TvaColectata2>10</TvaColectata2><tva_plata>4</tva_plata><y deductibila="6"/></x></raport>',
      { total_tva_livr: 10, total_tva_achiz: 6, tva_de_plata: 4, total_baza_livr: 0 },
    ],
    ['nothing known', '<a/>', { cui: '', den: '', luna: 0, an: 0, total_tva_livr: 0, rows: {} }],
  ])('may have %s', (_case, xml, expected) => {
    // Only the fields named in the case are compared.
    expect(parseD300Xml(xml)).toMatchObject(expected);
  });

  it('expands the named and numeric references, never those of a DOCTYPE', () => {
    // Both entities are declared, yet their references must stay as written, while `&#x103;` and
    // `&#259;` both give "ă" and a lone `&` is kept.
    const bomb = '<!DOCTYPE a [<!ENTITY big "boom"><!ENTITY file SYSTEM "file:///etc/hostname">]>';
    const root = '<declaratie300 cui="1" den="&lt;S&#x103;&#259;&gt; &big; &file; A&B"/>';
    expect(parseD300Xml(bomb + root).den).toBe('<Săă> &big; &file; A&B');
  });

  // The long inputs hold the limits on size, depth and rows: 1001 rows are one more than allowed.
  // The line in a message counts from 1.
  it.each([
    ['', 'Fișierul nu conține date XML'],
    ['nimic', 'Fișierul nu conține date XML'],
    [d300().slice(0, 150), 'Fișierul XML este incomplet'],
    ['<a><b></a></b>', 'Fișierul XML este greșit la linia 1'],
    [`<a>\n${'\x01'.repeat(200_000)}</a>`, 'Fișierul XML este greșit la linia 2'],
    [`<a z="${'&'.repeat(200_000)}"/>`, 'Fișierul XML este greșit la linia 1'],
    [
      `<a ${Array.from({ length: 20_000 }, (_, i) => `a${i}=""`).join(' ')}/>`,
      'Fișierul XML este greșit la linia 1',
    ],
    [`<a>${'&'.repeat(5_000_000)}</a>`, 'Fișierul XML este prea mare pentru o declarație'],
    ['<a>'.repeat(1_000_000), 'Fișierul XML are elemente imbricate pe prea multe niveluri'],
    [
      `<a ${Array.from({ length: 1001 }, (_, i) => `R${i}_1="1"`).join(' ')}/>`,
      'Declarația are prea multe rânduri',
    ],
  ])('that is none fails with a sentence that says why', (text, message) => {
    // A string given to `toThrow` need only be part of the message.
    expect(() => parseD300Xml(text)).toThrow(message);
  });
});
