import { messageOf, toldMessage } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';
import { type Document, type Wanted, wholeFile } from './wholeFile.ts';
import type { ZipEntry } from './zip.ts';

export interface Bundled {
  name: string;
  make: () => Document | Promise<Document>;
}

/**
 * Documents for an archive, made one after the other. One that fails is left out, and "ERORI.txt" names it:
 * nobody should miss a report without a word.
 */
export async function* bundle(
  documents: Iterable<Bundled> | AsyncIterable<Bundled>,
  wanted?: Wanted,
): AsyncGenerator<ZipEntry> {
  const failures: string[] = [];
  for await (const { name, make } of documents) {
    let file;
    try {
      file = await wholeFile(make, wanted);
    } catch (error) {
      wanted?.gone?.throwIfAborted();
      if (!(error instanceof Refusal)) console.error(`[ZIP] ${name}:`, messageOf(error));
      failures.push(`${name}: ${toldMessage(error)}`);
      continue;
    }
    try {
      yield { name, content: file.read() };
    } finally {
      await file.remove();
    }
  }
  if (failures.length === 0) return;
  const lines = ['Aceste fișiere nu au putut fi create și lipsesc din arhivă:', ...failures];
  yield { name: 'ERORI.txt', content: `\ufeff${lines.join('\r\n')}\r\n` };
}
