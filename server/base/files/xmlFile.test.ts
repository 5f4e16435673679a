/*
 * Writes XML files of chosen bytes into the test folder and reads them back in two ways: as
 * strings through xmlFileParts, and as UTF-8 bytes through utf8Parts over fileParts. The helpers
 * piecesOf and utf8Of collect the two results, and the readable files must give the same text both
 * ways.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { testFolder } from '../../../test/setup/environment.ts';
import { fileParts, utf8Parts, xmlFileParts } from './xmlFile.ts';

/**
 * The declaration is false for these bytes: windows-1250 has neither `Ș` nor the emoji, so a
 * reader that believed it would fail the comparison.
 */
const text = '<?xml version="1.0" encoding="windows-1250"?><a>Ștefan 🧾 și „Fiii”</a>';
/**
 * swap16 throws on an odd number of bytes, so half a character can only be appended after the
 * swap.
 */
const bigEndian = (content: string) => Buffer.from(content, 'utf16le').swap16();

describe('the bytes decide the encoding, not the declaration', () => {
  it.each<[string, Buffer, string]>([
    ['UTF-8', Buffer.from(text), text],
    ['UTF-8 with a mark', Buffer.from(`\ufeff${text}`), text],
    ['UTF-16 LE', Buffer.from(text, 'utf16le'), text],
    ['UTF-16 LE with a mark', Buffer.from(`\ufeff${text}`, 'utf16le'), text],
    [
      'UTF-16 LE with half a character',
      Buffer.concat([Buffer.from('\ufeffab', 'utf16le'), Buffer.of(9)]),
      'ab',
    ],
    ['UTF-16 BE', bigEndian(text), text],
    ['UTF-16 BE with a mark', bigEndian(`\ufeff${text}`), text],
    ['an 8-bit code page', Buffer.from([0x3c, 0x61, 0x3e, 0xba, 0x3c]), '<a>\ufffd<'],
    ['nothing', Buffer.alloc(0), ''],
    ['one byte', Buffer.from('<'), '<'],
  ])('%s', async (_name, bytes, expected) => {
    const path = join(testFolder, 'text.xml');
    writeFileSync(path, bytes);
    expect((await piecesOf(path)).join('')).toBe(expected);
    expect(await utf8Of(path)).toBe(expected);
  });

  it('refuses UTF-16 BE that ends in half a character', async () => {
    const path = join(testFolder, 'half.xml');
    // Five bytes follow the mark; the odd count makes end() throw, after the whole characters were
    // given.
    writeFileSync(path, Buffer.concat([bigEndian('\ufeffab'), Buffer.of(0)]));
    await expect(piecesOf(path)).rejects.toThrow('incomplet');
  });
});

// 0xaa, 0xfe and 0xe3 are `Ş`, `ţ` and `ă` in both code pages. The last row's 0xc8 0x98 is `Ș` in
// UTF-8, which wins over the declared name.
it.each([
  ['windows-1250', [0xaa, 0x74, 0x65, 0xfe, 0xe3], 'Şteţă'],
  ['ISO-8859-2', [0xaa, 0x74, 0x65, 0xfe, 0xe3], 'Şteţă'],
  ['windows-1250', [0xc8, 0x98, 0x74, 0x65], 'Ște'],
])('an audit file in the code page %s', async (name, letters, expected) => {
  const path = join(testFolder, 'codePage.xml');
  const declaration = `<?xml version="1.0" encoding="${name}"?><a>`;
  writeFileSync(path, Buffer.concat([Buffer.from(declaration), Buffer.from(letters)]));
  expect((await piecesOf(path)).join('')).toBe(declaration + expected);
  expect(await utf8Of(path)).toBe(declaration + expected);
});

it.each(['utf8', 'utf16le'] as const)(
  'gives a long text in pieces that break no character: %s',
  async (encoding) => {
    const path = join(testFolder, 'long.xml');
    // In UTF-8 the group takes 7 bytes, 2,100,003 in all: just over one part of 2,097,152. The
    // first piece, of 32,768 bytes, ends inside an emoji.
    const long = `<a>${'ș🧾a'.repeat(300_000)}`;
    writeFileSync(path, long, encoding);
    expect((await utf8Of(path)) === long).toBe(true);
    const pieces = await piecesOf(path);
    expect(pieces.length).toBeGreaterThan(50);
    expect(pieces.join('') === long).toBe(true);
  },
);

async function piecesOf(path: string): Promise<string[]> {
  const pieces: string[] = [];
  // The pieces are decoded lazily, so they must be drawn before the loop asks for the next part.
  for await (const part of xmlFileParts(path)) pieces.push(...part);
  return pieces;
}

async function utf8Of(path: string): Promise<string> {
  const parts: Uint8Array[] = [];
  // Copied, because fileParts reads later parts into the same two buffers.
  for await (const part of utf8Parts(fileParts(path))) parts.push(Buffer.from(part));
  return Buffer.concat(parts).toString();
}
