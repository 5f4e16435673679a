import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { Response } from 'express';
import { sourceCheck } from '../../base/documents/source.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { replyValue } from '../../utils/replies.ts';
import { inPlaceOf, placesOfCallers } from './places.ts';
import type { ReplyWriter } from './routes.ts';

/** One JSON list that is read slice by slice, and no faster than the client takes it. */
export function longList<Row>(slices: AsyncIterable<Row[]>): ReplyWriter<Row[]> {
  return (response) => send(response, listText(slices));
}

/** The same for a record that ends with such lists, by their names. */
export function withLongLists<Head extends object, Lists extends Record<string, AsyncIterable<unknown[]>>>(
  record: Head,
  lists: Lists,
): ReplyWriter<Head & { [Name in keyof Lists]: RowsOf<Lists[Name]> }> {
  return (response) => send(response, recordText(record, lists));
}

/** A record that ends with a list of such records. */
export function withLongRecords<
  Head extends object,
  Name extends string,
  One extends object,
  Lists extends Record<string, AsyncIterable<unknown[]>>,
>(
  head: Head,
  name: Name,
  records: readonly (readonly [record: One, lists: Lists])[],
): ReplyWriter<Head & Record<Name, (One & { [List in keyof Lists]: RowsOf<Lists[List]> })[]>> {
  return (response) => send(response, recordsText(head, name, records));
}

/** For a list that is in memory: what has been sent is let go, since it may have some hundred thousand. */
export async function* inParts<One>(list: One[]): AsyncGenerator<One[]> {
  while (list.length > 0) {
    yield list.splice(0, 2000);
    await turnOfEventLoop();
  }
}

type RowsOf<Slices> = Slices extends AsyncIterable<infer Rows> ? Rows : never;

/** Nobody's documents wait for lists, nor the other way round. */
const placesOfLists = placesOfCallers();

const send = (response: Response, text: AsyncGenerator<string>) =>
  inPlaceOf(response, placesOfLists, () => write(response, unlessCut(text, sourceCheck())));

/** The last piece waits for the answer, so that nobody takes for whole what lacks its end. */
async function* unlessCut(
  text: AsyncGenerator<string>,
  { refuseReplaced, causeOf }: ReturnType<typeof sourceCheck>,
) {
  let last = '';
  try {
    for await (const piece of text) {
      if (last !== '') yield last;
      last = piece;
    }
  } catch (error) {
    throw await causeOf(error);
  }
  await refuseReplaced();
  yield last;
}

async function write(response: Response, text: AsyncGenerator<string>): Promise<void> {
  // What fails at once is answered like any failure; later ones can only break the reply off.
  const first = await text.next();
  response.type('json');
  if (!first.done) response.write(first.value);
  await pipeline(Readable.from(text), response);
}

async function* recordsText(
  head: object,
  name: string,
  records: readonly (readonly [object, Record<string, AsyncIterable<unknown[]>>])[],
): AsyncGenerator<string> {
  let before = `${JSON.stringify(head, replyValue).slice(0, -1)},${JSON.stringify(name)}:[`;
  for (const [record, lists] of records) {
    yield* recordText(record, lists, before);
    before = ',';
  }
  yield before === ',' ? ']}' : `${before}]}`;
}

async function* recordText(
  record: object,
  lists: Record<string, AsyncIterable<unknown[]>>,
  start = '',
): AsyncGenerator<string> {
  const head = JSON.stringify(record, replyValue).slice(0, -1);
  let before = start + head + (head === '{' ? '' : ',');
  for (const [name, slices] of Object.entries(lists)) {
    yield* listText(slices, `${before}${JSON.stringify(name)}:`);
    before = ',';
  }
  yield '}';
}

async function* listText(slices: AsyncIterable<unknown[]>, start = ''): AsyncGenerator<string> {
  let before = `${start}[`;
  for await (const slice of slices) {
    if (slice.length === 0) continue;
    yield before + JSON.stringify(slice, replyValue).slice(1, -1);
    before = ',';
  }
  yield before === ',' ? ']' : `${before}]`;
}
