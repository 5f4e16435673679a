/**
 * Programs that write in an old code page put its missing letters down as references: "Mure&#x219;". They become letters
 * here, in bytes of UTF-8, so that every text of a file reads alike; references to signs of XML stay as they are written.
 */
export async function* withLetters(parts: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let held = Buffer.alloc(0);
  for await (const part of parts) {
    const bytes =
      held.length > 0 ? Buffer.concat([held, part]) : Buffer.from(part.buffer, part.byteOffset, part.length);
    const end = startOfOpenReference(bytes);
    // The next part overwrites this one.
    held = Buffer.from(bytes.subarray(end));
    yield lettersIn(bytes.subarray(0, end));
  }
  if (held.length > 0) yield held;
}

/** One that goes on in the next part; the length where there is none. */
function startOfOpenReference(bytes: Buffer): number {
  const tail = bytes.subarray(-longestReference);
  const start = tail.lastIndexOf('&');
  return start === -1 || tail.includes(';', start) ? bytes.length : bytes.length - tail.length + start;
}

const longestReference = '&#x10FFFF;'.length;

function lettersIn(bytes: Buffer): Buffer {
  if (!bytes.includes('&#')) return bytes;
  const text = bytes
    .toString('latin1')
    .replace(/&#(?:x([\da-f]{2,6})|(\d{3,7}));/gi, (whole, hex, decimal) => {
      const code = hex ? Number.parseInt(String(hex), 16) : Number(decimal);
      const isLetter = code >= 0xa0 && code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff);
      return isLetter ? Buffer.from(String.fromCodePoint(code)).toString('latin1') : whole;
    });
  return Buffer.from(text, 'latin1');
}
