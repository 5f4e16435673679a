import { describe, expect, it } from 'vitest';
import { ElementReader } from './elements.ts';

/** The elements of a document as nested calls, read in pieces of that length. */
function read(xml: string, pieceLength: number): string {
  let heard = '';
  const reader = new ElementReader({
    open(name) {
      heard += `${name}(`;
      return true;
    },
    close(text) {
      heard += `${text})`;
    },
  });
  for (let at = 0; at < xml.length; at += pieceLength) reader.write(xml.slice(at, at + pieceLength));
  reader.end();
  return heard;
}

describe('reads the same whatever the pieces', () => {
  it.each([
    [
      'text as written, trimmed',
      '<a>\n <b> x &amp; &#537; y\t</b><c/><d></d></a>\n',
      'a(b(x &amp; &#537; y)c()d())',
    ],
    [
      'prefixes and attributes',
      `<n:a xmlns:n="u" t='>"'><n:b x="/>" >1</n:b ><n:c y="1"/></n:a>`,
      'a(b(1)c())',
    ],
    [
      'comments, CDATA, instructions',
      '<?xml?><!-- <z> --><a>1<!-- > </a> -->2<![CDATA[<3> ]]>4<?p >?></a>',
      'a(12<3> 4)',
    ],
    ['definitions', '<!DOCTYPE a [ <!ENTITY e "<b>"> ] ><a>&e;</a>', 'a(&e;)'],
  ])('%s', (_what, xml, expected) => {
    for (const pieceLength of [1, 2, 3, 7, 1000]) expect(read(xml, pieceLength)).toBe(expected);
  });
});

it.each([
  ['<a><b></a></b>', /deteriorat/],
  ['<a></a><a></a>', /deteriorat/],
  ['<a><>', /deteriorat/],
  ['<a><b>1</b>', /incomplet.*elementului a\b/],
  ['<a><b', /incomplet/],
  ['</a>', /AuditFile/],
  [`<a>${'x'.repeat(2_000_000)}`, /deteriorat/],
])('refuses %#', (xml, message) => {
  expect(() => read(xml, 30_000)).toThrow(message);
});
