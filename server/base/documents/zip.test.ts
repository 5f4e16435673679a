/*
 * Builds archives in memory with zipArchive and checks both the result and the moment each entry
 * is asked for. The first test reads the bytes back through zipEntries; the second makes content,
 * list and name fail in turn and expects the archive stream to reject.
 */
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { zipArchive, type ZipEntry, zipEntries } from './zip.ts';

test('entries come back as they were put in, each made when the one before it is read', async () => {
  const large = Buffer.alloc(3_000_000, 'Corvanta ');
  const order: string[] = [];
  async function* entries(): AsyncGenerator<ZipEntry> {
    order.push('prima cerută');
    yield {
      name: 'rapoarte/Balanță 01_2025.txt',
      content: Readable.from(
        (async function* () {
          yield large;
          // Reached only when the stream asks for more after the large chunk, so its place in the
          // list shows that the second entry waited for the first.
          order.push('prima citită');
        })(),
      ),
    };
    order.push('a doua cerută');
    yield { name: 'CITESTE-MA.txt', content: 'Dezarhivează\r\n' };
    yield { name: 'gol.txt', content: '' };
  }

  const archive = await buffer(zipArchive(entries(), 9));
  expect(order).toEqual(['prima cerută', 'prima citită', 'a doua cerută']);
  // Repeated text packs well: 3,000,000 bytes must shrink below 60,000.
  expect(archive.length).toBeLessThan(large.length / 50);
  const read = await listOf(zipEntries(archive, large.length));
  expect(read.map(({ name }) => name)).toEqual(['rapoarte/Balanță 01_2025.txt', 'CITESTE-MA.txt', 'gol.txt']);
  expect(read[0]?.content.equals(large)).toBe(true);
  expect(read[1]?.content.toString()).toBe('Dezarhivează\r\n');

  // A limit equal to the size passed above; 2,999,999 is one byte short, so the first entry is
  // refused before unpacking.
  await expect(listOf(zipEntries(archive, large.length - 1))).rejects.toThrow('este prea mare');
});

test('an archive fails with what an entry or its maker failed with', async () => {
  async function* halfContent() {
    yield 'jumătate';
    throw new Error('întrerupt');
  }
  async function* halfList(): AsyncGenerator<ZipEntry> {
    yield { name: 'a.txt', content: 'a' };
    throw new Error('fără al doilea');
  }
  await expect(buffer(zipArchive([{ name: 'a.txt', content: halfContent() }]))).rejects.toThrow('întrerupt');
  await expect(buffer(zipArchive(halfList()))).rejects.toThrow('fără al doilea');
  // yazl rejects a path that climbs out with "..".
  await expect(buffer(zipArchive([{ name: '../a.txt', content: 'a' }]))).rejects.toThrow();
});

async function listOf<T>(items: AsyncIterable<T>): Promise<T[]> {
  const list: T[] = [];
  for await (const item of items) list.push(item);
  return list;
}
