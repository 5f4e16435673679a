import { TextDecoder } from 'node:util';
import type { NextFunction, Request, RequestHandler, Response } from 'express';
import { placesFor } from '../base/work/placesFor.ts';
import { currentCaller } from '../base/work/caller.ts';
import { turnOfEventLoop } from '../utils/eventLoop.ts';
import { Refusal } from '../utils/refusal.ts';
import { letOthersGiveWay } from './arrival.ts';
import { bodyRoom, type HeldBody } from './bodyRoom.ts';
import { hasLeft } from './caller.ts';

/** The stage of a mount, whose routes take JSON bodies of so many bytes. None is read before its route wants it. */
export function bodiesUpTo(limit: number): RequestHandler {
  const read = readJson(limit);
  return (request, response, next) => {
    if (request.method === 'GET' || request.method === 'HEAD')
      return letOthersGiveWay(request, response, next);
    ofMounts.set(request, read);
    next();
  };
}

/** The stage of a route that takes a body and has no reader of its own. */
export const readBody: RequestHandler = (request, response, next) =>
  (ofMounts.get(request) ?? letOthersGiveWay)(request, response, next);

const ofMounts = new WeakMap<Request, RequestHandler>();

/** Marks a stage or handler that reads the body by itself. */
export function readingItself<Stage extends object>(stage: Stage): Stage {
  readers.add(stage);
  return stage;
}

export const readsItself = (stage: object): boolean => readers.has(stage);

const readers = new WeakSet();

/** Apart, so that strangers who keep the end of their bodies back cost nobody with an account his own. */
export const rooms = { strangers: bodyRoom(50_000_000), accounts: bodyRoom(100_000_000) };

/**
 * Reads a JSON body of at most so many bytes and values. Nothing packed is read: a few kilobytes can be packed into
 * gigabytes. Taken apart, a large one can still need many times its size in memory. So only two are at a time; the others
 * wait as the bytes that they are. Each keeps its room until it is answered, by an assistant after minutes.
 */
export function readJson(limit: number, mostValues = 20_000): RequestHandler {
  const places = placesFor(2);
  return readingItself(async (request: Request, response: Response, next: NextFunction) => {
    // Long work gives way to nobody whose body is still on its way.
    const answer = () => letOthersGiveWay(request, response, next);
    if (!request.is('application/json')) return answer();
    // Whoever has left while it was looked up who he is sends nothing more, and is not seen to leave again.
    if (response.closed) return;
    const { length, decoder } = described(request, limit);

    const gone = new AbortController();
    const caller = currentCaller();
    const body = rooms[typeof caller === 'number' ? 'accounts' : 'strangers'].hold(caller, length, () =>
      gone.abort(new Refusal(503, tooMany)),
    );
    response.once('close', () => {
      body.release();
      gone.abort(hasLeft());
    });
    const take = async () => {
      request.body = await valueOf(body.content(), decoder, mostValues);
      gone.signal.throwIfAborted();
      body.answer();
      gone.signal.addEventListener('abort', () => response.destroy());
      answer();
    };
    await receive(request, body, length, gone.signal);
    // What people type waits for nobody.
    if (body.size < Math.min(limit / 10, 100_000)) await take();
    else await places.use(() => untilAnswered(response, take), { gone: gone.signal });
  });
}

const tooMany = 'Serverul primește prea multe date deodată. Încercați din nou în câteva secunde.';
const tooLarge = () => new Refusal(413, 'Cererea este prea mare');

/** How many bytes may come, and what they are written in. */
function described({ headers }: Request, limit: number) {
  const length = Number(headers['content-length'] ?? limit);
  if (length > limit) throw tooLarge();
  if ((headers['content-encoding'] ?? 'identity').toLowerCase() !== 'identity') {
    throw new Refusal(415, 'Cererea a sosit comprimată. Trimiteți-o necomprimată.');
  }
  const charset = /charset="?([^\s";]+)/i.exec(headers['content-type'] ?? '')?.[1] ?? 'utf-8';
  // In others a letter can hold the byte of a bracket.
  if (!/^(utf-?8|(us-)?ascii|iso-8859-(1|2|15)|windows-125[0-2])$/i.test(charset)) {
    throw new Refusal(415, 'Cererea trebuie scrisă în UTF-8.');
  }
  return { length, decoder: new TextDecoder(charset) };
}

function receive(request: Request, body: HeldBody, length: number, gone: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const add = (piece: Buffer) => {
      if (body.size + piece.length > length) return stop(tooLarge());
      body.add(piece);
      // A fast line brings megabytes in one turn, in large pieces, and others wait for theirs.
      if (piece.length < 30_000 || body.size === length) return;
      request.pause();
      setImmediate(() => request.resume());
    };
    // The rest is read and dropped, so that the caller hears why.
    const stop = (reason: Error) => {
      request.off('data', add).resume();
      reject(reason);
    };
    gone.addEventListener('abort', () => stop(gone.reason as Refusal));
    request.on('data', add).once('end', resolve);
  });
}

async function untilAnswered(response: Response, take: () => Promise<void>): Promise<void> {
  // Whoever has left meanwhile would never be seen to leave.
  if (response.closed) return;
  const answered = new Promise<void>((resolve) => {
    // A long answer, such as an assistant's, keeps nobody waiting.
    const patience = setTimeout(resolve, 5000).unref();
    response.once('close', () => {
      clearTimeout(patience);
      resolve();
    });
  });
  await take();
  await answered;
  await turnOfEventLoop();
}

/** An object or a list. What cannot be read is quoted nowhere: it may be a password. */
async function valueOf(content: Buffer, decoder: TextDecoder, mostValues: number): Promise<object> {
  if (content.length === 0) return {};
  if (isOvergrown(content, mostValues)) throw tooLarge();
  // Each of the steps takes a while.
  const isLong = content.length > 500_000;
  if (isLong) await turnOfEventLoop();
  const text = decoder.decode(content);
  if (isLong) await turnOfEventLoop();
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    // Told below.
  }
  if (typeof value === 'object' && value !== null) return value;
  throw new Refusal(400, 'Cerere cu JSON invalid');
}

/**
 * Whether a text holds more values than its route can have use for, or lists within lists without end: a megabyte of
 * brackets takes fifty to read. Each value follows an opening bracket or a comma.
 */
function isOvergrown(text: Buffer, mostValues: number): boolean {
  let values = 0;
  let depth = 0;
  for (let at = 0; at < text.length; at += 1) {
    const sign = text[at];
    if (sign === signs.quote) at = endOfQuoted(text, at);
    else if (sign === signs.listEnd || sign === signs.objectEnd) depth -= 1;
    else if (sign === signs.comma || sign === signs.list || sign === signs.object) {
      values += 1;
      if (sign !== signs.comma) depth += 1;
      if (values > mostValues || depth > 100) return true;
    }
  }
  return false;
}

function endOfQuoted(text: Buffer, start: number): number {
  let at = start + 1;
  while (at < text.length && text[at] !== signs.quote) at += text[at] === signs.escape ? 2 : 1;
  return at;
}

const signs = { quote: 34, comma: 44, list: 91, escape: 92, listEnd: 93, object: 123, objectEnd: 125 };
