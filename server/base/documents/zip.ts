import { PassThrough, pipeline, Readable } from 'node:stream';
import { finished } from 'node:stream/promises';
import { fromBufferPromise } from 'yauzl';
import { ZipFile } from 'yazl';

export interface ZipEntry {
  /** With folders, if any: "rapoarte/Balanta.xlsx". */
  name: string;
  content: string | Uint8Array | Readable | AsyncIterable<string | Uint8Array>;
  /** Stored as it is, since nothing would make it smaller. */
  isPacked?: boolean;
}

/**
 * The bytes of an archive. An entry is asked for when the one before it has been read, so a generator
 * can make one document after the other. What an entry fails with, the archive fails with.
 */
export function zipArchive(
  entries: AsyncIterable<ZipEntry> | Iterable<ZipEntry>,
  compressionLevel = 6,
): Readable {
  const zip = new ZipFile();
  const archive = new PassThrough();
  pipeline(zip.outputStream, archive, () => undefined);
  zip.on('error', (error: Error) => archive.destroy(error));
  write().catch((error: Error) => archive.destroy(error));
  return archive;

  async function write(): Promise<void> {
    for await (const { name, content, isPacked } of entries) {
      const source = isWhole(content) ? Readable.from([Buffer.from(content)]) : streamOf(content);
      const stop = () => source.destroy();
      // Nobody reads on: what makes the entry must not wait for ever.
      if (archive.destroyed) stop();
      archive.once('close', stop);
      zip.addReadStream(source, name, { compressionLevel: isPacked ? 0 : compressionLevel });
      await finished(source, { writable: false });
      archive.off('close', stop);
    }
    zip.end();
  }
}

/** The files of an archive, one after the other; one of more than `limit` bytes is not unpacked. */
export async function* zipEntries(
  archive: Buffer,
  limit: number,
  tooLarge = (name: string) => new Error(`Fișierul ${name} din arhivă este prea mare`),
): AsyncGenerator<{ name: string; content: Buffer }> {
  const zip = await fromBufferPromise(archive);
  for await (const entry of zip.eachEntry()) {
    if (entry.fileName.endsWith('/')) continue;
    if (entry.uncompressedSize > limit) throw tooLarge(entry.fileName);
    const content = Buffer.allocUnsafe(entry.uncompressedSize);
    let length = 0;
    // The reader sees to it that no more comes than the entry has told.
    for await (const part of await zip.openReadStreamPromise(entry)) {
      length += (part as Buffer).copy(content, length);
    }
    yield { name: entry.fileName, content: content.subarray(0, length) };
  }
}

function isWhole(content: ZipEntry['content']): content is string | Uint8Array {
  return typeof content === 'string' || content instanceof Uint8Array;
}

function streamOf(content: Readable | AsyncIterable<string | Uint8Array>): Readable {
  return content instanceof Readable ? content : Readable.from(content);
}
