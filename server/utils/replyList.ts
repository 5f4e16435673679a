import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { Response } from 'express';
import { replyTimes } from './replies.ts';

/** Answers with one JSON list that is read slice by slice, and no faster than the client takes it. */
export async function sendList(response: Response, slices: AsyncIterable<unknown[]>): Promise<void> {
  const text = listText(slices);
  // What fails at once is answered like any failure; later ones can only break the reply off.
  const first = await text.next();
  response.type('json');
  if (!first.done) response.write(first.value);
  await pipeline(Readable.from(text), response);
}

async function* listText(slices: AsyncIterable<unknown[]>): AsyncGenerator<string> {
  let before = '[';
  for await (const slice of slices) {
    if (slice.length === 0) continue;
    yield before + JSON.stringify(slice, replyTimes).slice(1, -1);
    before = ',';
  }
  yield before === '[' ? '[]' : ']';
}
