import { finished } from 'node:stream/promises';
import type { Request, Response } from 'express';
import { analysisPlaces, placesFor, type Turn } from '../../base/work/background.ts';
import { callerAddress } from '../../middleware/caller.ts';
import { codeOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import type { ReplyWriter } from './routes.ts';

/**
 * A caller has so many things made or sent at a time, since a browser asks for no more at once. A slow reader keeps
 * his own place until he has all of it, and nobody else's.
 */
export const placesOfCallers = () => placesFor(Infinity, { each: 6, waiting: 1000 });

/** Who takes turns with others, and hears that he has left. */
export type Asker = Required<Pick<Turn, 'caller' | 'gone'>>;

/** Writes a reply in one of its caller's places. A caller who leaves before the end is no failure. */
export async function inPlaceOf(
  response: Response,
  places: ReturnType<typeof placesOfCallers>,
  write: (asker: Asker) => Promise<void>,
): Promise<void> {
  if (response.closed) return;
  const caller = new AbortController();
  const leave = () => caller.abort();
  response.once('close', leave);
  const asker = { caller: callerOf(response.req), gone: caller.signal };
  try {
    await places.use(() => write(asker), asker);
  } catch (error) {
    const hasLeft =
      codeOf(error) === 'ERR_STREAM_PREMATURE_CLOSE' ||
      (error instanceof Error && error.name === 'AbortError');
    if (!caller.signal.aborted || !hasLeft) throw error;
  } finally {
    response.off('close', leave);
  }
}

/** An account, or a stranger's address. */
const callerOf = (request: Request) => request.user?.id ?? callerAddress(request);

/**
 * The reply to a question for which a whole import is read. Only so many are worked out at once; routes that read a
 * page, a day or an account take no place.
 */
export function analysis<Reply>(workOut: () => Reply | Promise<Reply>): ReplyWriter<Reply> {
  return largeReply((asker) => analysisPlaces.use(async () => workOut(), asker));
}

/** One that takes much memory until it is sent. */
export function largeReply<Reply>(workOut: (asker: Asker) => Promise<Reply>): ReplyWriter<Reply> {
  return (response) =>
    inPlaceOf(response, placesOfReplies, async (asker) => {
      const reply = await workOut(asker);
      // Writing a long one takes its time, too.
      await turnOfEventLoop();
      response.json(reply);
      await finished(response);
    });
}

const placesOfReplies = placesOfCallers();
