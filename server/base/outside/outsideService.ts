import { AsyncLocalStorage } from 'node:async_hooks';
import { setTimeout as delay } from 'node:timers/promises';
import { settings } from '../../config/settings.ts';
import { ofUnset } from '../../config/unset.ts';
import { isLogged, messageOf } from '../../utils/errors.ts';
import { asCaller, currentCaller } from '../work/caller.ts';
import { fairLine, type Rank } from '../work/fairLine.ts';
import {
  callOutside,
  downloadOutside,
  isGatewayFailure,
  isSilence,
  OutsideError,
  type OutsideRequest,
} from './httpClient.ts';

export interface OutsideServiceOptions {
  /** As users know it; its failures begin with this name. */
  name: string;
  /** Its setting, read at every call. Empty is "neconfigurat": calls are refused at once. */
  address: () => string;
  /** Milliseconds for one call, from when its turn has come. */
  timeout: number;
  /** The most bytes of one answer, 20 MB when not given. */
  sizeLimit?: number;
  /** The least milliseconds from the start of one call to the next, whoever makes them. */
  pace?: number;
  /** How many calls may be under way together; no limit when not given. */
  atOnce?: number;
}

/**
 * What a single call says of itself; a time-out or limit of its own goes before the service's. A body that is made by
 * a function is made when the call's turn has come.
 */
export type ServiceRequest = Partial<Omit<OutsideRequest, 'service' | 'body'>> & {
  body?: OutsideRequest['body'] | (() => object);
  /** Also before the lists that pages ask about, since many wait for this one call. */
  goesFirst?: boolean;
};

/** One object per service outside, shared by everybody who asks it. */
export type OutsideService = ReturnType<typeof outsideService>;

export function outsideService(options: OutsideServiceOptions) {
  const { name, address, timeout, sizeLimit } = options;
  const turns = turnsOf(options);
  const service = {
    name,
    get address() {
      return address();
    },
    get configured() {
      return address() !== '';
    },

    /** The path follows the address; a whole address is one that the service itself has named. */
    call: (path: string, request: ServiceRequest = {}) => ask(callOutside, path, request),

    /** For large replies: they are read as they come, and anything but a 2xx is a failure. */
    download: (path: string, request: ServiceRequest = {}) => ask(downloadOutside, path, request),
  };
  return service;

  async function ask<T extends object>(
    send: (url: string, request: OutsideRequest) => Promise<T>,
    path: string,
    { goesFirst, ...request }: ServiceRequest,
  ): Promise<T> {
    if (!service.configured) {
      throw ofUnset(new OutsideError(`${name}: serviciu neconfigurat.`, { failure: 'unset' }));
    }
    const run = runs.getStore() ?? {};
    const patience = run.patience && patienceOf(run.patience, name);
    const signal = anyOf(request.signal, run.signal);
    const rank = patience ? 'late' : goesFirst ? 'early' : 'usual';
    await turns.next(rank, anyOf(signal, patience?.over.signal));
    try {
      const url = /^https?:\/\//i.test(path) ? path : address() + path;
      const body = typeof request.body === 'function' ? (request.body() as object) : request.body;
      const reply = await send(url, { timeout, sizeLimit, ...request, body, signal, service: name });
      patience?.note('status' in reply && isGatewayFailure(reply.status));
      return reply;
    } catch (error) {
      if (error instanceof OutsideError) patience?.note(isSilence(error));
      throw error;
    } finally {
      turns.done();
    }
  }
}

/**
 * Everything that the work asks of services outside belongs to one long run, however deep inside. Its calls let up to
 * three single lookups go first, and a service that leaves three of them in a row unanswered is not asked again in this
 * run: further calls fail at once. The signal stops the run's calls, waiting or under way.
 */
export async function asLongRun<T>(work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  const outer = runs.getStore();
  const patience = outer?.patience ?? new Map<string, Patience>();
  return runs.run({ ...outer, patience, signal: anyOf(outer?.signal, signal) }, work);
}

/** For an account's work that goes on whether or not somebody waits for it, such as an import that has been started. */
export function asOwnRun<T>(account: number, work: () => T): T {
  return asCaller(account, () => runs.run({ ...runs.getStore(), signal: undefined }, work));
}

/** Calls that the work makes are given up, waiting or under way, once the signal says that nobody waits for them. */
export function whileWanted<T>(gone: AbortSignal, work: () => T): T {
  const outer = runs.getStore();
  return runs.run({ ...outer, signal: anyOf(outer?.signal, gone) }, work);
}

/** Says when nobody waits any more for what is asked here. */
export function callerGone(): AbortSignal | undefined {
  return runs.getStore()?.signal;
}

/**
 * Tells the operator why an answer lacks a part, unless the log has it. Whoever leaves ends what was asked for him, which is
 * no failure.
 */
export function noteFailure(tag: string, error: unknown): void {
  if (!callerGone()?.aborted && !isLogged(error)) console.error(`${tag} ${messageOf(error)}`);
}

/** For what several callers wait for: it ends with the signal, whoever of them leaves, and is part of nobody's long run. */
export function asShared<T>(end: AbortSignal, work: () => T): T {
  return runs.run({ signal: end }, work);
}

/** Whether somebody is waiting for this work alone, and not for a long run that it belongs to. */
export function isSingle(): boolean {
  return runs.getStore()?.patience === undefined;
}

/** A pause that a client makes by itself, as before a second try. */
export async function outsidePause(milliseconds: number, signal?: AbortSignal): Promise<void> {
  await delay(milliseconds * settings.outside.timeScale, undefined, { signal });
}

/** What is known of the work that a call belongs to. */
interface Run {
  /** With the services of a long run. */
  patience?: Map<string, Patience>;
  signal?: AbortSignal;
}

interface Patience {
  over: AbortController;
  note(unanswered: boolean): void;
}

const runs = new AsyncLocalStorage<Run>();

function patienceOf(services: Map<string, Patience>, service: string): Patience {
  const known = services.get(service);
  if (known) return known;
  const over = new AbortController();
  let inARow = 0;
  const patience = {
    over,
    note(unanswered: boolean) {
      inARow = unanswered ? inARow + 1 : 0;
      if (inARow < 3) return;
      const told = `${service} nu a răspuns de trei ori la rând; apelurile următoare nu s-au mai făcut.`;
      over.abort(new OutsideError(told, { failure: 'given up' }));
    },
  };
  services.set(service, patience);
  return patience;
}

/**
 * The one queue of a service: single lookups first, then the calls of long runs; in both, callers take turns. Whoever
 * looks up firm after firm would take every turn of a paced service: after three calls a long run has one, and lists of
 * pages every second.
 */
function turnsOf({ pace = 0, atOnce = Infinity }: OutsideServiceOptions) {
  const line = fairLine<() => void>({ usual: 1, late: 3 });
  let underWay = 0;
  let earliest = 0;
  let timer: NodeJS.Timeout | undefined;

  return {
    /** Fulfilled when the call may start; whoever got a turn says when it is `done`. */
    async next(rank: Rank, signal?: AbortSignal): Promise<void> {
      signal?.throwIfAborted();
      let leave = () => {};
      try {
        await new Promise<void>((start, stop) => {
          leave = () => {
            // Its turn may have come in this very moment.
            if (line.leave(start)) stop(signal?.reason);
          };
          signal?.addEventListener('abort', leave);
          line.join(start, currentCaller(), rank);
          serve();
        });
      } finally {
        signal?.removeEventListener('abort', leave);
      }
    },
    done(): void {
      underWay -= 1;
      if (line.length === 0) line.forgetTurns();
      serve();
    },
  };

  function serve(): void {
    while (!timer && underWay < atOnce && line.length > 0) {
      const early = earliest - performance.now();
      if (early > 0) {
        timer = setTimeout(() => {
          timer = undefined;
          serve();
        }, early);
        return;
      }
      underWay += 1;
      earliest = performance.now() + pace * settings.outside.timeScale;
      line.next()?.();
    }
  }
}

function anyOf(...signals: (AbortSignal | undefined)[]): AbortSignal | undefined {
  const given = signals.filter((signal) => signal !== undefined);
  // Always a new one: a long run's own signal would gather a listener for every call that waits.
  return given.length > 0 ? AbortSignal.any(given) : undefined;
}
