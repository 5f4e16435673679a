import { AsyncLocalStorage } from 'node:async_hooks';
import { Refusal } from '../../utils/refusal.ts';

/*
 * What a document or a list is made of can be replaced or deleted meanwhile. Whatever had gone by then is missing in it,
 * so at its end it asks whether its source still stands.
 */

/** For work whose documents and lists are made of one source, such as an import. */
export function madeOf<T>(stands: () => Promise<boolean>, work: () => T): T {
  return source.run(stands, work);
}

const source = new AsyncLocalStorage<() => Promise<boolean>>();

/** Answers what `make` does, and refuses instead when the source has gone: that may be what it failed over. */
export async function unlessReplaced<T>(make: () => Promise<T>): Promise<T> {
  const refuseReplaced = sourceCheck();
  const [made] = await Promise.allSettled([make()]);
  await refuseReplaced();
  if (made.status === 'rejected') throw made.reason;
  return made.value;
}

/** The question itself, to be taken at the beginning: streams go on in others' turns. */
export function sourceCheck(): () => Promise<void> {
  const stands = source.getStore();
  return async () => {
    if (stands && !(await stands())) throw new Refusal(409, replaced);
  };
}

const replaced =
  'Declarația a fost înlocuită sau ștearsă între timp. Dacă s-a încărcat alta, deschideți-o pe aceea.';
