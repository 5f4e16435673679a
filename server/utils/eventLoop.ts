import { AsyncLocalStorage } from 'node:async_hooks';
import { setTimeout as delay } from 'node:timers/promises';
import { endIfAsked, endingAlone } from './memory.ts';

/**
 * Lets waiting requests run. On SQLite an awaited statement never does, so long work calls this
 * after every slice, and never inside a transaction. An upload brings one piece per turn: it is given several.
 */
export async function turnOfEventLoop(): Promise<void> {
  // A page gives one: imports take a slice in each, and it would wait for all of them.
  await (pages.has(caller.getStore() ?? {}) ? pageTurn() : severalTurns());
  endIfAsked();
}

async function severalTurns(): Promise<void> {
  for (let turn = 0; turn < 8; turn += 1) await nextTurn();
  if (!longWork.getStore()) return;
  // Pages come first, each of them in several steps; and still the work gets on, however many there are.
  for (let wait = 0; wait < 10 && pages.size > 0; wait += 1) await delay(2);
}

const nextTurn = () => new Promise<void>((resolve) => void setImmediate(resolve));

/** Pages go on one after the other, and so do the parts of one: together they would hold up whoever comes. */
function pageTurn(): Promise<void> {
  latestTurn = latestTurn.then(analyses.getStore() ? othersCome : nextTurn);
  return latestTurn;
}
let latestTurn = Promise.resolve();

/**
 * For imports, checks, jobs, analyses and documents: at every turn of the event loop they wait a little for the
 * pages that somebody has asked for. The request that asked for the work itself is none of these any more.
 */
export function givingWay<T>(work: () => Promise<T>): Promise<T> {
  const request = caller.getStore();
  if (request) isNoPage(request);
  return longWork.run(true, () => endingAlone(work));
}

/** One new connection is taken in each turn: behind a hundred others a page would wait for as many slices. */
async function othersCome(): Promise<void> {
  for (let [turn, quiet] = [0, 0]; turn < 200 && quiet < 4; turn += 1) {
    const before = arrived;
    await nextTurn();
    quiet = arrived === before ? quiet + 1 : 0;
  }
}
let arrived = 0;

/** For what somebody waits for, but nobody else should: between its parts all come in who are at the door. */
export function lettingOthersCome<T>(work: () => Promise<T>): Promise<T> {
  return analyses.run(true, () => endingAlone(work));
}

/** From here on somebody waits for the answer to this request. */
export function asPage(request: object, answer: () => void): void {
  // One that no router has answered yet comes to the next.
  isNoPage(request);
  arrived += 1;
  // Whoever waits longer than this waits for an outside service, or reads slowly.
  const patience = setTimeout(() => isNoPage(request), 5000).unref();
  pages.set(request, patience);
  caller.run(request, answer);
}

/** It has been answered, or goes on for as long as it likes: uploads, downloads, streams of events. */
export function isNoPage(request: object): void {
  clearTimeout(pages.get(request));
  pages.delete(request);
}

const pages = new Map<object, NodeJS.Timeout>();
const caller = new AsyncLocalStorage<object>();
const longWork = new AsyncLocalStorage<true>();
const analyses = new AsyncLocalStorage<true>();
