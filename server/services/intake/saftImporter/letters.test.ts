/*
 * Sends a text through `withLetters` in parts of a chosen length and joins the results, so that
 * references are cut at many places.
 */
import { expect, test } from 'vitest';
import { withLetters } from './letters.ts';

async function read(text: string, length: number): Promise<string> {
  async function* parts() {
    const bytes = Buffer.from(text);
    // One buffer for all parts, as a file is read.
    const part = Buffer.alloc(length);
    for (let start = 0; start < bytes.length; start += length) {
      yield part.subarray(0, bytes.copy(part, 0, start, start + length));
    }
  }
  const found: Buffer[] = [];
  // Copied at once, because a part may share the buffer that the next one overwrites.
  for await (const part of withLetters(parts())) found.push(Buffer.from(part));
  return Buffer.concat(found).toString();
}

test('references to letters become letters, wherever a part ends, and those to signs of XML stay', async () => {
  const written = '<a>Mure&#x219;an &amp; Br&#259;ila &#38; &#60;b&#x3e; ș &#xD800; &#x1F600; A&B &#</a>';
  const expected = '<a>Mureșan &amp; Brăila &#38; &#60;b&#x3e; ș &#xD800; 😀 A&B &#</a>';
  // The short lengths split references; 1000 takes the whole text in one part.
  for (const length of [1, 3, 7, 16, 1000]) expect(await read(written, length), `${length}`).toBe(expected);
});
