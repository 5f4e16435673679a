/*
 * Checks the requests sent to the public web service and how its replies are read, against a local
 * peer that stands in for it. The tests call `onrcDb.ts`, which goes to the remote functions once
 * `remoteUrl` is set. The peer keeps every request in `asked`, and `next` is a queue of replies to
 * give first. Both are emptied before each test, so a reply left over can't reach the next one.
 */
import { afterAll, beforeAll, beforeEach, expect, it, test } from 'vitest';
import { type Answer, type Asked, startPeer } from '../../../../test/peers/peer.ts';
import { settings } from '../../../config/settings.ts';
import {
  canVerifyPartners,
  getPartnersSharingAdministrator,
  searchFirme,
  verifyCuiBatch,
} from '../onrcDb.ts';

/** The public web service's register; an answer in `next` goes before the usual one. */
let service: Awaited<ReturnType<typeof startPeer>>;
let next: Answer[];
const match = { cui_partener: '123453', admin_nume: 'POP ANA' };

beforeAll(async () => {
  // Takes one reply off the queue for each request and builds the usual one only when the queue is
  // empty, so a test scripts just the first requests.
  const answer = (usual: (asked: Asked) => unknown[]) => (asked: Asked) =>
    next.shift() ?? { json: { ok: true, results: usual(asked) } };
  service = await startPeer({
    'POST /api/public/onrc/verify-cui-batch': answer(({ json }) =>
      (json.cuis as string[]).map((cui) => ({ cui })),
    ),
    'POST /api/public/onrc/related-parties-admin': answer(() => [match]),
  });
});
beforeEach(() => {
  next = [];
  service.asked = [];
  settings.onrc.remoteUrl = service.url;
  settings.outside.timeoutScale = 1;
});
afterAll(() => service.close());

const codes = Array.from({ length: 1200 }, (_, i) => String(100 + i));

it('asks for partners in parts of 500 and for nothing else', async () => {
  expect(canVerifyPartners()).toBe(true);
  expect((await verifyCuiBatch(codes)).map(({ cui }) => cui)).toEqual(codes);
  expect(service.asked.map(({ json }) => (json.cuis as string[]).length)).toEqual([500, 500, 200]);
  expect(await getPartnersSharingAdministrator('57120345', codes)).toEqual([match]);
  // Requests 0 to 2 were the lookup's, so index 4 is the second part of the partners. Each of the
  // three parts brings the same match, which is expected once.
  expect(service.asked[4]?.json).toMatchObject({ selfCui: '57120345', partnerCuis: { length: 500 } });
  await expect(searchFirme({ q: 'alfa' })).rejects.toThrow('Registrul comerțului nu este configurat.');
});

test.each<[string, Answer, string]>([
  [
    "an error of the service's own",
    { status: 500, json: { error: 'Registru în lucru' } },
    'Registru în lucru',
  ],
  ['a page in place of an answer', { status: 502, text: '<h1>Bad Gateway</h1>' }, 'HTTP 502'],
  ['a page that calls itself a success', { text: '<h1>Bine ați venit</h1>' }, 'altceva decât datele cerute'],
])('%s fails the whole list', async (_what, answer, message) => {
  // The first part succeeds and the second fails: the call must reject, not hand over the entries
  // it already has.
  next = [{ json: { results: [] } }, answer];
  await expect(verifyCuiBatch(codes)).rejects.toThrow(message);
});

it('takes 404 for an empty answer, and waits when it has asked too often', async () => {
  settings.outside.timeScale = 0.02;
  // The 404 leaves the first 500 codes without entries. The second part meets 429 and is sent
  // again, then the third follows: four requests, 700 entries.
  next = [{ status: 404 }, { status: 429 }];
  expect(await verifyCuiBatch(codes)).toHaveLength(700);
  expect(service.asked).toHaveLength(4);
});

it('gives a silent service up', async () => {
  service.nextFaults = ['silent'];
  settings.outside.timeoutScale = 0.02;
  await expect(verifyCuiBatch(codes)).rejects.toThrow('Timeout la interogarea ONRC');
});
