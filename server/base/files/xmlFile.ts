import { open, type FileHandle } from 'node:fs/promises';
import { TextDecoder } from 'node:util';
import { declaredCodePage } from '../../../contract/xmlCodePage.ts';

/** The text of an XML file of any size, in parts that are read as they are asked for; their pieces come without waiting. */
export function xmlFileParts(filePath: string): AsyncGenerator<Iterable<string>> {
  return decodedParts(fileParts(filePath));
}

/**
 * The text of bytes that come in parts; the first must hold four bytes, since it decides the encoding: a byte-order
 * mark, then the zero bytes of UTF-16, else it is UTF-8, or the 8-bit code page in which some programs write.
 */
export async function* decodedParts(parts: AsyncIterable<Uint8Array>): AsyncGenerator<Iterable<string>> {
  let decoder: ReturnType<typeof xmlDecoder> | null = null;
  for await (const part of parts) {
    decoder ??= xmlDecoder(declaredCodePage(part));
    yield decodedPieces(decoder, part);
  }
  if (decoder) yield [decoder.end()];
}

/** The same text as bytes of UTF-8. Most files are that already, and their parts pass as they are. */
export async function* utf8Parts(parts: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let decoder: ReturnType<typeof xmlDecoder> | null | undefined;
  for await (const part of parts) {
    let content = part;
    if (decoder === undefined) {
      const codePage = declaredCodePage(part);
      const { encoding, mark } = encodingOf(part);
      const isUtf8 = codePage === null && encoding === 'utf-8';
      decoder = isUtf8 ? null : xmlDecoder(codePage);
      if (isUtf8) content = part.subarray(mark);
    }
    yield decoder ? Buffer.from(decoder.write(content)) : content;
  }
  if (decoder) yield Buffer.from(decoder.end());
}

/** The bytes of a file; each part is gone when the next is asked for. */
export async function* fileParts(filePath: string): AsyncGenerator<Uint8Array> {
  const file = await open(filePath, 'r');
  let [part, next] = [Buffer.allocUnsafe(partSize), Buffer.allocUnsafe(partSize)];
  let reading = readFully(file, part);
  try {
    for (;;) {
      const length = await reading;
      if (length === 0) return;
      // While this part is worked through; a failure shows when the next is asked for.
      reading = readFully(file, next);
      reading.catch(() => undefined);
      yield part.subarray(0, length);
      [part, next] = [next, part];
    }
  } finally {
    await reading.catch(() => undefined);
    await file.close();
  }
}

/** Bytes in one part: what is worked through in one go. Twice as many would hold pages up twice as long. */
export const partSize = 2 * 1024 * 1024;
/** Longer strings leave the engine's quick memory, and everything done with them takes ten times as long. */
const pieceSize = 32 * 1024;

function* decodedPieces(decoder: { write(bytes: Uint8Array): string }, bytes: Uint8Array): Generator<string> {
  for (let start = 0; start < bytes.length; start += pieceSize) {
    yield decoder.write(bytes.subarray(start, start + pieceSize));
  }
}

async function readFully(file: FileHandle, buffer: Buffer): Promise<number> {
  let length = 0;
  while (length < buffer.length) {
    const { bytesRead } = await file.read(buffer, length, buffer.length - length, null);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return length;
}

/** Takes the bytes in pieces; the first holds at least four bytes unless the whole text is shorter. */
function xmlDecoder(codePage: string | null = null) {
  let encoding: Encoding | null = null;
  let decoder: TextDecoder | null = null;
  let length = 0;
  return {
    write(bytes: Uint8Array): string {
      let content = bytes;
      if (!decoder) {
        const found = encodingOf(bytes);
        encoding = found.encoding;
        decoder = new TextDecoder(codePage ?? encoding, { ignoreBOM: true });
        content = bytes.subarray(found.mark);
      }
      length += content.length;
      return decoder.decode(content, { stream: true });
    },
    end(): string {
      if (encoding === 'utf-16be' && length % 2 === 1) {
        throw new Error('Fișierul este incomplet: textul UTF-16 se oprește în mijlocul unui caracter');
      }
      // Half a character at the end of little-endian text is dropped.
      return encoding === 'utf-16le' && length % 2 === 1 ? '' : (decoder?.decode() ?? '');
    },
  };
}

type Encoding = 'utf-8' | 'utf-16le' | 'utf-16be';

function encodingOf(bytes: Uint8Array): { encoding: Encoding; mark: number } {
  const [a, b, c, d] = bytes;
  if (a === 0xef && b === 0xbb && c === 0xbf) return { encoding: 'utf-8', mark: 3 };
  if (a === 0xfe && b === 0xff) return { encoding: 'utf-16be', mark: 2 };
  if (a === 0xff && b === 0xfe) return { encoding: 'utf-16le', mark: 2 };
  if (a && b === 0 && c && d === 0) return { encoding: 'utf-16le', mark: 0 };
  if (a === 0 && b && c === 0 && d) return { encoding: 'utf-16be', mark: 0 };
  return { encoding: 'utf-8', mark: 0 };
}
