import { finished } from 'node:stream/promises';
import type { Response } from 'express';
import { whileWanted } from '../../base/outside/outsideService.ts';
import { analysisPlaces } from '../../base/work/places.ts';
import { placesFor, type Places } from '../../base/work/placesFor.ts';
import { codeOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import type { Answer, ReplyWriter } from './routes.ts';

/**
 * A caller has so many things made or sent at a time, since a browser asks for no more at once. A slow reader keeps
 * his own place until he has all of it, and nobody else's.
 */
export const placesOfCallers = () => placesFor(Infinity, { each: 6, waiting: 1000 });

/** Writes a reply in one of its caller's places, and hears when he has gone. Leaving before the end is no failure. */
export async function inPlaceOf(
  response: Response,
  places: Places,
  write: (gone: AbortSignal) => Promise<void>,
): Promise<void> {
  if (response.closed) return;
  const caller = new AbortController();
  const leave = () => caller.abort();
  response.once('close', leave);
  try {
    const work = () => whileWanted(caller.signal, () => write(caller.signal));
    await places.use(work, { gone: caller.signal });
  } catch (error) {
    const hasLeft =
      codeOf(error) === 'ERR_STREAM_PREMATURE_CLOSE' ||
      (error instanceof Error && error.name === 'AbortError');
    if (!caller.signal.aborted || !hasLeft) throw error;
  } finally {
    response.off('close', leave);
  }
}

/**
 * The reply to a question for which a whole import is read. Only so many are worked out at once; routes that read a
 * page, a day or an account take no place. Whatever takes much more than others takes one of the `first` places before.
 */
export function analysis<Reply>(
  workOut: () => Answer<Reply> | Promise<Answer<Reply>>,
  first?: Places,
): ReplyWriter<Reply> {
  return largeReply((gone) => inAnalysisPlace(workOut, { first, gone }));
}

/** The same for whoever has more to do before he replies. */
export function inAnalysisPlace<Result>(
  work: () => Result | Promise<Result>,
  { first, gone }: { first?: Places; gone?: AbortSignal } = {},
): Promise<Result> {
  const inside = () => analysisPlaces.use(async () => work(), { gone });
  return first ? first.use(inside, { gone }) : inside();
}

/** One that takes much memory until it is sent. With a list of many thousand it is a function that writes it in parts. */
export function largeReply<Reply>(
  workOut: (gone: AbortSignal) => Promise<Answer<Reply>>,
): ReplyWriter<Reply> {
  return (response) =>
    inPlaceOf(response, placesOfReplies, async (gone) => {
      const reply = await workOut(gone);
      if (typeof reply === 'function') return void (await (reply as ReplyWriter<Reply>)(response));
      // Writing a long one takes its time, too.
      await turnOfEventLoop();
      response.json(reply);
      await finished(response);
    });
}

const placesOfReplies = placesOfCallers();
