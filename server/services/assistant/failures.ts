import { OutsideError } from '../../base/outside/httpClient.ts';
import { recordOf, textOf } from '../../utils/records.ts';

/** Stands under an answer that has used up its length. */
export const cutAnswer =
  '\n\n*Răspunsul s-a oprit aici, la limita de lungime. Cere continuarea dacă ai nevoie de ea.*';

/** What a provider says of a request that it refuses, in the words of its own error. */
export function refusedBy(provider: string, refusal: unknown, status?: number | null): OutsideError {
  const [first] = [refusal].flat();
  const { error, message } = recordOf(first);
  const told = textOf(recordOf(error).message) || textOf(message) || textOf(error);
  const code = status ? ` (HTTP ${status})` : '';
  return new OutsideError(`${provider} a refuzat cererea${code}${told ? `: ${told}` : '.'}`, {
    failure: 'unusable',
    status: status ?? undefined,
  });
}

/** The same of a call that failed; other failures stay as they are. */
export function toldFailure(provider: string, failure: unknown): unknown {
  if (!(failure instanceof OutsideError) || failure.refusal === null) return failure;
  return refusedBy(provider, jsonOf(failure.refusal), failure.status);
}

export function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return null;
  }
}
