import type { Request, Response } from 'express';
import { sourceCheck } from '../../base/documents/source.ts';
import { isUnset } from '../../base/outside/httpClient.ts';
import { isLogged, messageOf, toldMessage } from '../../utils/errors.ts';
import { recordOf } from '../../utils/records.ts';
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
    const reply = await guarded(request, () => answer(request));
    if (typeof reply !== 'function') return reply;
    // It writes the reply, and can fail as well.
    return ((response: Response) => guarded(request, () => reply(response))) as Reply;
  };

  async function guarded<Result>(request: Asked, work: () => Result | Promise<Result>): Promise<Result> {
    const { causeOf } = sourceCheck();
    try {
      return await work();
    } catch (failure) {
      const error = failure instanceof Refusal ? failure : await causeOf(failure);
      if (error instanceof Refusal) throw error;
      logFailure(tag, error, request);
      const told = isUnset(error) ? undefined : sentence;
      throw new Refusal(500, told ?? (toldMessage(error) || 'Eroare internă'));
    }
  }
}

/** When and where a request failed, and how the code came there. The address holds names and tokens: its pattern is enough. */
export function logFailure(tag: string, error: unknown, { method, route }: Request): void {
  if (isLogged(error)) return;
  const { path = '' } = recordOf(route);
  const trace = error instanceof Error && error.stack ? error.stack : messageOf(error);
  console.error(`[${tag}]`, `${new Date().toISOString()} ${method} ${String(path)} ${trace}`);
}
