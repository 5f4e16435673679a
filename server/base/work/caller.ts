import { AsyncLocalStorage } from 'node:async_hooks';

/** Whoever takes turns: an account, or the address of a stranger. */
export type Caller = number | string;

/**
 * Whose work it is, however deep inside: wherever things are done a few at a time, callers take turns. Every request
 * has one; jobs name the account for whose sake they do something. What has none is one caller's, all together.
 */
export function asCaller<T>(caller: Caller | undefined, work: () => T): T {
  return callers.run(caller, work);
}

export const currentCaller = (): Caller | undefined => callers.getStore();

const callers = new AsyncLocalStorage<Caller | undefined>();
