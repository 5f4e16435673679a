/*
 * Runs the reply writers for documents, archives, lists and analyses behind a real Express server
 * and reads their answers with fetch. Small routes count in module-level variables what is asked
 * for, begun and made; the tests reset and read those counters, so they must run one after
 * another. Covered are whole delivery, failure before and after the first byte, callers who leave,
 * and how much work runs at once.
 */
import { existsSync, readdirSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import express from 'express';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Download } from '../../../contract/replies.ts';
import { openPdf, paragraph, pause } from '../../base/documents/pdf.ts';
import { sheetOf, type Workbook } from '../../base/documents/workbook.ts';
import { zipEntries } from '../../base/documents/zip.ts';
import { placesFor } from '../../base/work/placesFor.ts';
import { settings } from '../../config/settings.ts';
import { answerError } from '../../host.ts';
import { noteCaller } from '../../middleware/caller.ts';
import { answersOfToday } from '../../services/registries/answersOfToday.ts';
import { download, zipDownload } from './documents.ts';
import { longList } from './lists.ts';
import { analysis } from './places.ts';
import { routesOf } from './routes.ts';

interface Routes {
  'GET /pdf': Download;
  'GET /xlsx': Download;
  'GET /broken': Download;
  'GET /endless': Download;
  'GET /counted': Download;
  'GET /counted/list': number[];
  'GET /counted/analysis': number[];
  'GET /looked-up': string[];
  'GET /large': Download;
  'GET /zip': Download;
  'GET /zip/refused': Download;
  'GET /zip/broken': Download;
}

const sent: string[] = [];
/**
 * A single place, so that a second lookup can begin only when the first has given it back.
 */
const onePlace = placesFor(1);
/**
 * The lookup's promise never settles, so no answer can free the place.
 */
const silentRegistry = answersOfToday(() => new Promise<Map<string, string>>(() => undefined));

const routes = routesOf<Routes>({
  'GET /pdf': () =>
    download('Situație „ș” (1).pdf', async () => (await openPdf({ title: 'Raport', footer: 'Alfa' })).doc, {
      inline: true,
      sent: () => void sent.push('pdf'),
    }),
  'GET /xlsx': () => download('Balanta.xlsx', () => workbookOf([{ cont: '401' }])),
  'GET /broken': () =>
    download('Jurnal.xlsx', () => workbookOf(fail(20_000)), { sent: () => void sent.push('broken') }),
  'GET /endless': () =>
    download('Raport.pdf', async () => {
      const pdf = await openPdf({ title: 'Fără sfârșit', footer: 'Alfa' });
      try {
        for (;;) {
          paragraph(pdf, 'încă un rând');
          drawn += 1;
          // The loop has no exit of its own: it ends when a call in it throws, and `finally` then
          // notes that.
          await pause(pdf);
        }
      } finally {
        ended = true;
      }
    }),
  'GET /counted': () => {
    // Counted before a place is waited for, so the queued requests are seen too.
    asked += 1;
    return download('Raport.pdf', async () => {
      await makeCounted();
      return Buffer.from('%PDF');
    });
  },
  'GET /counted/list': () => {
    asked += 1;
    return longList(countedList());
  },
  'GET /counted/analysis': () => {
    asked += 1;
    return analysis(async () => {
      await makeCounted();
      return [1];
    });
  },
  'GET /looked-up': () =>
    analysis(async () => {
      begun += 1;
      return (await silentRegistry(['1'])).unanswered;
    }, onePlace),
  'GET /large': () => download('Mare.pdf', () => Buffer.alloc(20_000_000)),
  'GET /zip': () => zipDownload('Arhivă.zip', [{ name: 'a.txt', content: 'a' }]),
  'GET /zip/refused': () => zipDownload('Arhivă.zip', fail(0)),
  'GET /zip/broken': () => zipDownload('Arhivă.zip', [{ name: 'a.bin', content: noise(50) }]),
});

/** Ends when all are asked for and as many are being made as may be. */
async function makeCounted(): Promise<void> {
  begun += 1;
  // Begun less made is what is under way now, this one included.
  mostMade = Math.max(mostMade, begun - made);
  // With `expected` 4, the first waits until 4 have begun, the next until 5, and once six are made
  // the rest wait for all 10. With too few places the wait times out and the request fails; too
  // many show in `mostMade`.
  await vi.waitUntil(() => asked === 10 && begun >= Math.min(10, made + expected));
  made += 1;
}

/**
 * A generator's body runs only when it is read, which `longList` does once it has a place.
 */
async function* countedList() {
  await makeCounted();
  yield [1];
}

const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
let base = '';
let stop = () => {};
let drawn = 0;
let [asked, begun, made, mostMade, expected] = [0, 0, 0, 0, 0];
let ended = false;

beforeAll(async () => {
  const app = express();
  // With one trusted proxy, Express takes the client's address from X-Forwarded-For, which lets
  // `ask` play several callers from one machine.
  app.set('trust proxy', 1);
  // Express passes errors only to handlers registered later, so `answerError` comes last.
  app.use(noteCaller, routes, answerError);
  const server = app.listen(0);
  await new Promise((resolve) => server.once('listening', resolve));
  base = `http://localhost:${(server.address() as AddressInfo).port}`;
  stop = () => server.close();
});

afterAll(() => stop());

test('documents arrive whole, under their Romanian names', async () => {
  const pdf = await fetch(`${base}/pdf`);
  expect(Object.fromEntries(pdf.headers)).toMatchObject({
    'content-type': 'application/pdf',
    'cache-control': 'no-store',
    'content-disposition': `inline; filename="Situatie _s_ (1).pdf"; filename*=UTF-8''Situa%C8%9Bie%20%E2%80%9E%C8%99%E2%80%9D%20%281%29.pdf`,
  });
  const bytes = Buffer.from(await pdf.arrayBuffer());
  expect(bytes.length).toBe(Number(pdf.headers.get('content-length')));
  expect(bytes.subarray(-6).toString()).toBe('%%EOF\n');

  const book = await fetch(`${base}/xlsx`);
  expect(book.headers.get('content-disposition')).toMatch(/^attachment; filename="Balanta.xlsx"/);
  // A workbook is itself a zip archive; with one sheet it has seven entries.
  expect((await listOf(zipEntries(Buffer.from(await book.arrayBuffer()), 1e6))).length).toBe(7);

  const zip = await fetch(`${base}/zip`);
  expect(zip.headers.get('content-type')).toBe('application/zip');
  expect(await listOf(zipEntries(Buffer.from(await zip.arrayBuffer()), 1e6))).toEqual([
    { name: 'a.txt', content: Buffer.from('a') },
  ]);
  expect(sent).toEqual(['pdf']);
  expect(leftovers()).toEqual([]);
});

test('a document that fails half way is an error, never half a file', async () => {
  // The first fails after 20,000 rows, the second before its first entry; both get a plain error
  // because no header has been sent yet.
  for (const path of ['/broken', '/zip/refused']) {
    const reply = await fetch(base + path);
    expect(reply.status, path).toBe(500);
    expect(reply.headers.get('content-disposition'), path).toBeNull();
    expect(await reply.json(), path).toEqual({ error: 'Baza de date a căzut' });
  }
  expect(sent).not.toContain('broken');
  // The 50 pieces of 64 KiB make about 3.3 MB that hardly compress, so the reply is under way when
  // the failure comes and can only be cut off.
  await expect(fetch(`${base}/zip/broken`).then((reply) => reply.arrayBuffer())).rejects.toThrow();
  // The log tells why the connection broke.
  await expect.poll(() => log.mock.calls).toContainEqual(['[Error]', expect.stringMatching(/întrerupt/)]);
  expect(leftovers()).toEqual([]);
});

test('the work ends when nobody waits for it any more', async () => {
  const caller = new AbortController();
  const reply = fetch(`${base}/endless`, { signal: caller.signal });
  await expect.poll(() => drawn).toBeGreaterThan(100);
  caller.abort();
  await expect(reply).rejects.toThrow();
  await expect.poll(() => ended).toBe(true);
  expect(leftovers()).toEqual([]);
});

function workbookOf(rows: Iterable<{ cont: string }> | AsyncIterable<{ cont: string }>): Workbook {
  return { sheets: [sheetOf('Foaie', [{ header: 'Cont', width: 12, value: 'cont' }], rows)] };
}

/**
 * Typed as yielding `never`, it fits both workbook rows and zip entries; with 0 it throws on the
 * first read.
 */
async function* fail(after: number): AsyncGenerator<never> {
  for (let row = 0; row < after; row += 1) yield { cont: `401.${row}` } as never;
  throw new Error('Baza de date a căzut');
}

async function* noise(parts: number) {
  // 65,536 bytes is the most that `getRandomValues` fills in one call.
  for (let part = 0; part < parts; part += 1) yield crypto.getRandomValues(new Uint8Array(65_536));
  throw new Error('întrerupt');
}

function leftovers(): string[] {
  return existsSync(settings.uploadsDir) ? readdirSync(settings.uploadsDir) : [];
}

async function listOf<T>(items: AsyncIterable<T>): Promise<T[]> {
  const list: T[] = [];
  for await (const item of items) list.push(item);
  return list;
}

test.each([
  // A browser asks for no more at once, and nobody waits for another's lists.
  { what: 'lists', path: '/counted/list', ofOne: 6, ofAll: 10 },
  { what: 'documents', path: '/counted', ofOne: 4, ofAll: 4 },
  { what: 'analyses', path: '/counted/analysis', ofOne: 3, ofAll: 4 },
])('so many $what are made at once for one caller, and for all', async ({ path, ofOne, ofAll }) => {
  const mostFor = async (callers: number, most: number) => {
    asked = begun = made = mostMade = 0;
    expected = most;
    const replies = await Promise.all(
      Array.from({ length: 10 }, (_, i) => ask(path, `10.0.0.${i % callers}`)),
    );
    expect(replies.map(({ status }) => status)).toEqual(replies.map(() => 200));
    await Promise.all(replies.map((reply) => reply.text()));
    return mostMade;
  };
  expect(await mostFor(1, ofOne)).toBe(ofOne);
  expect(await mostFor(10, ofAll)).toBe(ofAll);
});

test('who leaves while a registry is asked leaves his place to others', async () => {
  // The counter is shared with the counted routes, so it starts anew.
  begun = 0;
  for (const turn of [1, 2]) {
    const caller = new AbortController();
    const reply = fetch(`${base}/looked-up`, { signal: caller.signal });
    await expect.poll(() => begun).toBe(turn);
    caller.abort();
    await expect(reply).rejects.toThrow();
  }
});

test('who reads his document slowly keeps no place in which others have theirs made', async () => {
  // Five replies of 20 MB stay unread while four places serve all callers, so the fifth and the
  // small one after it succeed only if a place is freed before its reader is done.
  const slow = await Promise.all(Array.from({ length: 5 }, (_, i) => ask('/large', `10.0.1.${i}`)));
  expect((await ask('/pdf', '10.0.1.9')).status).toBe(200);
  await Promise.all(slow.map((reply) => reply.body?.cancel()));
});

const ask = (path: string, address: string) =>
  fetch(base + path, { headers: { 'X-Forwarded-For': address } });
