import type { Request, Response } from 'express';
import { isUnset } from '../../base/outside/httpClient.ts';
import { messageOf, toldMessage } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';

/**
 * A handler whose failures stand in the log under a tag of their own, and are told in `sentence` where
 * the failure's own words say nothing to the user. Refusals pass as they are, and a service that is not set
 * up is named as such.
 */
export function failingAs<Asked extends Request, Reply>(
  tag: string,
  answer: (request: Asked) => Reply | Promise<Reply>,
  sentence?: string,
) {
  return async (request: Asked): Promise<Reply> => {
    const reply = await guarded(() => answer(request));
    if (typeof reply !== 'function') return reply;
    // It writes the reply, and can fail as well.
    return ((response: Response) => guarded(() => reply(response))) as Reply;
  };

  async function guarded<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    try {
      return await work();
    } catch (error) {
      if (error instanceof Refusal) throw error;
      console.error(`[${tag}]`, messageOf(error));
      const told = isUnset(error) ? undefined : sentence;
      throw new Refusal(500, told ?? (toldMessage(error) || 'Eroare internă'));
    }
  }
}
