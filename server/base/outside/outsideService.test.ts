/*
 * Runs `outsideService` against a local peer that can be told to fail in set ways, and checks both
 * what callers get and which requests arrived in which order. The peer is shared by the tests:
 * `fault` and `nextFaults` steer its answers, and `asked` records what reached it. Tests on
 * pacing, turns and giving up read that record, so it has to be emptied after each one.
 */
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { startPeer, type PeerFault } from '../../../test/peers/peer.ts';
import { settings } from '../../config/settings.ts';
import type { OutsideError } from './httpClient.ts';
import { asCaller } from '../work/caller.ts';
import { asLongRun, noteFailure, outsideService, type OutsideServiceOptions } from './outsideService.ts';

let peer: Awaited<ReturnType<typeof startPeer>>;
/**
 * 320,000 bytes, as "Ș" takes two in UTF-8: above the limit of 100,000 used below and under that
 * of 1,000,000.
 */
const large = 'Ștefan '.repeat(40_000);

beforeAll(async () => {
  peer = await startPeer({
    'GET /firme/:cui': ({ params }) => ({ json: { cui: params.cui } }),
    'GET /registru': () => ({ text: large }),
    'GET /gateway': () => ({ status: 503, text: 'no upstream' }),
  });
});
afterEach(() => {
  // A leftover fault would hit the next test's first request, and leftover entries in `asked`
  // would spoil its counts.
  Object.assign(peer, { fault: null, nextFaults: [], asked: [] });
  settings.outside.timeoutScale = 1;
});
afterAll(() => peer.close());

const serviceOf = (options: Partial<OutsideServiceOptions> = {}) =>
  outsideService({ name: 'Registrul', address: () => peer.url, timeout: 5000, ...options });
/**
 * Gives null on success, so a test can compare success and failure alike without a try block.
 */
const failureOf = (work: Promise<unknown>) =>
  work.then(
    () => null,
    ({ failure, message }: OutsideError) => [failure, message],
  );
const askedPaths = () => peer.asked.map(({ path }) => path);

it('asks nobody outside this machine while tests run', () => {
  // The two scales are numbers, so they are taken out before the rest is checked as addresses. An
  // empty address passes, since nobody is asked then.
  const { timeScale: _pauses, timeoutScale: _timeouts, ...addresses } = settings.outside;
  for (const address of Object.values(addresses)) expect(address).toMatch(/^(http:\/\/127\.0\.0\.1:.*)?$/);
});

it.each<[PeerFault, string, string]>([
  ['silent', 'late', 'Registrul nu a răspuns în timp util. Încercați din nou în câteva minute.'],
  ['closed', 'unreachable', 'Registrul nu răspunde. Încercați din nou în câteva minute.'],
  ['half', 'cut', 'Registrul a întrerupt răspunsul. Încercați din nou în câteva minute.'],
  ['error page', 'unusable', 'Registrul a trimis altceva decât datele cerute.'],
])('a service that is %s fails as "%s": %s', async (fault, failure, told) => {
  peer.fault = fault;
  // Cuts the time-out from 5000 to 500 ms.
  if (fault === 'silent') settings.outside.timeoutScale = 0.1;
  // The error page fails only in `json()`: `call` itself hands the reply on, so both steps belong
  // to the work under test.
  const answer = serviceOf()
    .call('/firme/14')
    .then((reply) => reply.json());
  expect(await failureOf(answer)).toEqual([failure, told]);
});

it('hands on answers of every status, but takes no other than data for a download', async () => {
  const service = serviceOf({ sizeLimit: 1_000_000 });
  // Used up one per request, in order; null is a normal answer. The download after these four is
  // therefore undisturbed.
  peer.nextFaults = ['too many', null, 'too many', 'half'];
  expect(await service.call('/firme/14')).toMatchObject({ status: 429, ok: false });
  expect((await service.call('/firme/14')).json()).toEqual({ cui: '14' });
  expect(await failureOf(service.download('/registru'))).toEqual([
    'unusable',
    'Registrul a refuzat descărcarea (HTTP 429).',
  ]);
  // The download itself succeeds, as the head of the reply arrived; the break shows only when the
  // body is read.
  const half = await service.download('/registru');
  expect(await failureOf(text(half.body))).toContain('cut');
  expect(await text((await service.download('/registru')).body)).toBe(large);

  // The message never names less than 1 MB: 100,000 bytes would round to 0 and are raised to 1.
  const tooLarge = ['unusable', 'Registrul a trimis un răspuns mai mare de 1 MB.'];
  const small = serviceOf({ sizeLimit: 100_000 });
  expect(await failureOf(small.call('/registru'))).toEqual(tooLarge);
  expect(await failureOf(small.download('/registru').then(({ body }) => text(body)))).toEqual(tooLarge);
});

it('refuses at once when its address is not set, and the log says so once', async () => {
  const log = (['warn', 'error'] as const).map((method) => vi.spyOn(console, method).mockReturnValue());
  // With a pace of a minute, the three calls could not all finish in time if a refusal waited for
  // its turn.
  const service = serviceOf({ address: () => '', pace: 60_000 });
  expect(service.configured).toBe(false);
  const unset = ['unset', 'Registrul: serviciu neconfigurat.'];
  expect(await Promise.all([1, 2, 3].map(() => failureOf(service.call('/firme/14'))))).toEqual(
    Array(3).fill(unset),
  );
  await service.call('/firme/14').catch((error: unknown) => noteFailure('[Firme]', error));
  // One warning and no error: `noteFailure` adds nothing for a failure that the log has told
  // already.
  expect(log.map(({ mock }) => mock.calls)).toEqual([[['[Setări] Registrul: serviciu neconfigurat.']], []]);
  for (const spy of log) spy.mockRestore();
});

it('paces all callers together and lets single lookups go before the slices of a long run', async () => {
  const service = serviceOf({ pace: 800 });
  const started = performance.now();
  const slices = asLongRun(() => Promise.all([1, 2, 3].map((slice) => service.call(`/firme/${slice}`))));
  await Promise.all([slices, service.call('/firme/ana'), service.call('/firme/dan')]);
  // Slice 1 was asked for while nobody else waited, so it leads; the lookups then overtake slices
  // 2 and 3.
  expect(askedPaths()).toEqual(['/firme/1', '/firme/ana', '/firme/dan', '/firme/2', '/firme/3']);
  // 4 pauses of 80 ms; a request can be read late, but never early.
  expect((peer.asked.at(-1)?.at ?? 0) - started).toBeGreaterThan(4 * 80 - 5);
});

it('lets accounts take turns, however many calls one of them waits with', async () => {
  const service = serviceOf({ pace: 600 });
  const list = (account: number, firms: string[]) =>
    asCaller(account, () =>
      asLongRun(() => Promise.all(firms.map((firm) => service.call(`/firme/${firm}`)))),
    );
  await Promise.all([list(1, ['a1', 'a2', 'a3', 'a4']), list(2, ['b1', 'b2'])]);
  // `/firme/` has 7 characters, so the names remain. Turns alternate until account 2 has no calls
  // left, then a3 and a4 follow each other.
  expect(askedPaths().map((path) => path.slice(7))).toEqual(['a1', 'b1', 'a2', 'b2', 'a3', 'a4']);
});

it('gives every fourth call to a long run, and every second to lists of pages, however many lookups go first', async () => {
  const service = serviceOf({ pace: 100 });
  const ask = (name: string, times: number, goesFirst = false) =>
    Promise.all(Array.from({ length: times }, () => service.call(`/firme/${name}`, { goesFirst })));
  await Promise.all([
    ask('visitor', 8, true),
    asCaller(1, () => ask('page', 2)),
    asCaller(2, () => asLongRun(() => ask('import', 2))),
  ]);
  const turns = askedPaths().map((path) => path.slice(7, 8));
  // The import gets places 4 and 8. Among the other calls the pages take every second one until
  // both are done, at places 2 and 5, and visitors fill the rest.
  expect(turns.join('')).toBe('vpvipvvivvvv');
});

it('lets accounts have their turns beside jobs that ask call after call for nobody', async () => {
  const service = serviceOf({ pace: 100 });
  const inTurn = async (name: string) => {
    // Each call waits for the one before, so a job never has more than one in line, yet two such
    // jobs must not crowd the account out.
    for (let call = 0; call < 4; call += 1) await service.call(`/firme/${name}`);
  };
  await Promise.all([inTurn('job'), inTurn('night'), asCaller(1, () => inTurn('ana'))]);
  const first = askedPaths().slice(0, 6);
  expect(first.filter((path) => path === '/firme/ana').length).toBeGreaterThan(1);
});

it('keeps no more calls under way than the service bears', async () => {
  const service = serviceOf({ atOnce: 2 });
  // The peer keeps its answers back until `release`, so the first two calls stay under way.
  peer.fault = 'held';
  const calls = [1, 2, 3].map((cui) => service.call(`/firme/${cui}`));
  await expect.poll(() => peer.asked.length).toBe(2);
  // By now a third one would have come.
  await delay(100);
  expect(peer.asked).toHaveLength(2);
  peer.release();
  await Promise.all(calls);
  expect(peer.asked).toHaveLength(3);
});

it('leaves a service alone for the rest of a run in which it was silent three times in a row', async () => {
  const service = serviceOf({ atOnce: 1 });
  const givenUp = [
    'given up',
    'Registrul nu a răspuns de trei ori la rând; apelurile următoare nu s-au mai făcut.',
  ];
  await asLongRun(async () => {
    // Two failures, then an answer that starts the count anew, then two more: the run stands at
    // two in a row when the gateway's 503 makes the third.
    peer.nextFaults = ['closed', 'closed', null, 'closed', 'half'];
    for (let call = 1; call <= 5; call += 1) await failureOf(service.call('/firme/1'));
    // A gateway that answers for a dead service counts as silence; those who wait in line leave it.
    const rest = ['/gateway', '/firme/7', '/firme/8'].map((path) => failureOf(service.call(path)));
    // The gateway's call gives null because a 503 is still a reply. The other two were waiting
    // behind it, as `atOnce` is 1, and fail without being sent.
    expect(await Promise.all(rest)).toEqual([null, givenUp, givenUp]);
    // A long run started inside another shares its verdict, whereas a service of another name is
    // still asked.
    expect(await failureOf(asLongRun(() => service.call('/firme/9')))).toEqual(givenUp);
    expect(peer.asked).toHaveLength(6);
    expect(await failureOf(serviceOf({ name: 'Altul' }).call('/firme/1'))).toBeNull();
  });
  // The verdict ends with its run: single calls and a new long run reach the service again.
  expect(await failureOf(service.call('/firme/1'))).toBeNull();
  expect(await failureOf(asLongRun(() => service.call('/firme/1')))).toBeNull();
});

it('stops with its caller, waiting or under way, which is no failure of the service', async () => {
  const service = serviceOf({ atOnce: 1, timeout: 60_000 });
  const stop = new AbortController();
  peer.nextFaults = ['silent'];
  const calls = asLongRun(
    () => Promise.allSettled([1, 2, 3].map((cui) => service.call(`/firme/${cui}`))),
    stop.signal,
  );
  await expect.poll(() => peer.asked.length).toBe(1);
  const reason = new Error('the page has gone');
  stop.abort(reason);
  // All three fail with the caller's own reason, not an OutsideError: the first was under way, the
  // others still in line.
  expect(await calls).toEqual(Array(3).fill({ status: 'rejected', reason }));
  // Succeeds only if the stopped call has given back the single place; the paths below show that 2
  // and 3 were never sent.
  expect((await service.call('/firme/4')).json()).toEqual({ cui: '4' });
  expect(askedPaths()).toEqual(['/firme/1', '/firme/4']);
});
