import { AsyncLocalStorage } from 'node:async_hooks';
import { getDatabase } from '../../config/database.ts';
import { placeholders } from '../../utils/lists.ts';
import { slicesInTurns } from '../../utils/longLists.ts';
import { Refusal } from '../../utils/refusal.ts';

/*
 * What a reply is made of can be replaced or deleted meanwhile. Whatever had gone by then is missing in it, so at its
 * end it asks whether all of its sources still stand.
 */

/**
 * A kind of sources: rows that stand while they meet a condition. Whoever finds or reads some calls it with their ids,
 * and the reply under way is made of them.
 */
export function sourcesIn(table: string, standing: string): (ids: Iterable<number>) => void {
  const allStand = async (ids: number[]) => {
    for await (const part of slicesInTurns(ids)) {
      const found = await getDatabase().get<{ count: number }>(
        `SELECT COUNT(*) AS count FROM ${table} WHERE id IN (${placeholders(part)}) AND ${standing}`,
        part,
      );
      if (Number(found?.count) < part.length) return false;
    }
    return true;
  };
  return (ids) => {
    const read = sources.getStore();
    const known = read?.get(allStand) ?? new Set();
    for (const id of ids) known.add(id);
    read?.set(allStand, known);
  };
}

/** For a request, or other work whose result has sources of its own. */
export function withSources<T>(work: () => T): T {
  return sources.run(new Map(), work);
}

const sources = new AsyncLocalStorage<Map<(ids: number[]) => Promise<boolean>, Set<number>>>();

/** Answers what `make` does, and refuses instead when a source has gone. */
export async function unlessReplaced<T>(make: () => T | Promise<T>): Promise<T> {
  const { refuseReplaced, causeOf } = sourceCheck();
  let made: T;
  try {
    made = await make();
  } catch (error) {
    throw await causeOf(error);
  }
  await refuseReplaced();
  return made;
}

/**
 * The same for what is read of all periods: where one has gone, they are read again, with what stands in its place. It must
 * do no harm to read them twice; whoever changes something asks `unlessReplaced`.
 */
export async function againIfReplaced<T>(read: () => T | Promise<T>): Promise<T> {
  for (let triesLeft = 2; ; triesLeft -= 1) {
    try {
      return await withSources(() => unlessReplaced(read));
    } catch (error) {
      if (triesLeft === 0 || !(error instanceof Replaced)) throw error;
    }
  }
}

/** The question itself, to be taken at the beginning: streams go on in others' turns. */
export function sourceCheck() {
  const read = sources.getStore();
  const areGone = async () => {
    for (const [allStand, ids] of read ?? []) if (!(await allStand([...ids]))) return true;
    return false;
  };
  return {
    async refuseReplaced(): Promise<void> {
      if (await areGone()) throw new Replaced();
    },
    /** A source that has gone may be what the work failed over. */
    async causeOf(error: unknown): Promise<unknown> {
      return (await areGone().catch(() => false)) ? new Replaced() : error;
    },
  };
}

export class Replaced extends Refusal {
  constructor() {
    super(
      409,
      'Declarația a fost înlocuită sau ștearsă între timp. Încercați din nou; dacă s-a încărcat alta, deschideți-o pe ' +
        'aceea.',
    );
  }
}
