/*
 * Feeds documents to ElementReader in parts of different sizes and compares what its listener
 * hears. read() writes the calls down as text, so that nesting, names and texts fit into one
 * expected string: an element b with the text 1 inside a becomes a(b(1)). The cases at the end
 * expect an error instead, which may come while a part is written or only at end().
 */
import { describe, expect, it } from 'vitest';
import { ElementReader } from './elements.ts';

/** The elements of a document as nested calls, read in parts of that many bytes. */
function read(xml: string, partLength: number): string {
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
  const bytes = Buffer.from(xml);
  // Parts are cut between bytes, not letters, so a part length of 1 divides every tag and each
  // letter beyond ASCII.
  for (let at = 0; at < bytes.length; at += partLength) reader.write(bytes.subarray(at, at + partLength));
  reader.end();
  return heard;
}

describe('reads the same whatever the parts', () => {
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
    [
      'letters and blanks beyond ASCII',
      '<a><b>\u00a0Știință 🧾\u00a0</b><ș>ș</ș></a>',
      'a(b(Știință 🧾)ș(ș))',
    ],
    [
      'records that differ from the one before',
      '<a><b><c>1</c><d>2</d></b><b><d>3</d></b><b><c/><cd>4</cd></b><b><c x="1">5</c><n:c>6</n:c></b><b/></a>',
      'a(b(c(1)d(2))b(d(3))b(c()cd(4))b(c(5)c(6))b())',
    ],
  ])('%s', (_what, xml, expected) => {
    for (const partLength of [1, 2, 3, 7, 1000]) expect(read(xml, partLength)).toBe(expected);
  });

  it('a text as long as many parts, and more names than are remembered', () => {
    const long = 'x'.repeat(100_000);
    // Three times as many names as the reader's mostTags, each used twice: those beyond the first
    // thousand or so must be read without being remembered.
    const names = Array.from({ length: 3000 }, (_, i) => `n${i}`);
    const twice = [...names, ...names];
    const xml = `<a><b>${long}</b>${twice.map((name) => `<${name}>1</${name}>`).join('')}</a>`;
    const expected = `a(b(${long})${twice.map((name) => `${name}(1)`).join('')})`;
    // Compared to a boolean, so that a failure does not print two very long strings.
    for (const partLength of [5000, 1_000_000]) expect(read(xml, partLength) === expected).toBe(true);
  });
});

// The last two pass the limit of 1,048,576: the unbroken text with the 35th part of 30,000 bytes,
// the other once 209,716 pieces of 5 letters have been collected between instructions.
it.each([
  ['<a><b></a></b>', /deteriorat/],
  ['<a></a><a></a>', /deteriorat/],
  ['<a><>', /deteriorat/],
  ['<a><b>1</b>', /incomplet.*elementului a\b/],
  ['<a><b', /incomplet/],
  ['<a><b>1</b></a', /incomplet/],
  ['<a><b>1</c>', /deteriorat în elementul b$/],
  ['<a><b>1</b', /incomplet.*elementului b\b/],
  ['<a><b></b></bc>', /deteriorat în elementul a$/],
  ['</a>', /AuditFile/],
  [`<a>${'x'.repeat(2_000_000)}`, /deteriorat/],
  [`<a>${'piece<??>'.repeat(300_000)}</a>`, /deteriorat/],
])('refuses %#', (xml, message) => {
  expect(() => read(xml, 30_000)).toThrow(message);
});
