import { readdirSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import express from 'express';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Download } from '../../../contract/replies.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { openPdf, paragraph, pause } from '../../base/documents/pdf.ts';
import { sheetOf, type Workbook } from '../../base/documents/workbook.ts';
import { zipEntries } from '../../base/documents/zip.ts';
import { answerError } from '../../host.ts';
import { download, zipDownload } from './documents.ts';
import { longList } from './lists.ts';
import { routesOf } from './routes.ts';

interface Routes {
  'GET /pdf': Download;
  'GET /xlsx': Download;
  'GET /broken': Download;
  'GET /endless': Download;
  'GET /counted': Download;
  'GET /counted/list': number[];
  'GET /zip': Download;
  'GET /zip/refused': Download;
  'GET /zip/broken': Download;
}

const sent: string[] = [];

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
          await pause(pdf);
        }
      } finally {
        ended = true;
      }
    }),
  'GET /counted': () => {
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
  'GET /zip': () => zipDownload('Arhivă.zip', [{ name: 'a.txt', content: 'a' }]),
  'GET /zip/refused': () => zipDownload('Arhivă.zip', fail(0)),
  'GET /zip/broken': () => zipDownload('Arhivă.zip', [{ name: 'a.bin', content: noise(50) }]),
});

async function makeCounted(): Promise<void> {
  making += 1;
  mostMade = Math.max(mostMade, making);
  await vi.waitUntil(() => asked === 10);
  making -= 1;
}

async function* countedList() {
  await makeCounted();
  yield [1];
}

const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
let base = '';
let stop = () => {};
let drawn = 0;
let [asked, making, mostMade] = [0, 0, 0];
let ended = false;

beforeAll(async () => {
  // Temporary files of other tests are not ours to count.
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, testFolder);
  const app = express();
  app.use(routes, answerError);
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
  for (const path of ['/broken', '/zip/refused']) {
    const reply = await fetch(base + path);
    expect(reply.status, path).toBe(500);
    expect(reply.headers.get('content-disposition'), path).toBeNull();
    expect(await reply.json(), path).toEqual({ error: 'Baza de date a căzut' });
  }
  expect(sent).not.toContain('broken');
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

async function* fail(after: number): AsyncGenerator<never> {
  for (let row = 0; row < after; row += 1) yield { cont: `401.${row}` } as never;
  throw new Error('Baza de date a căzut');
}

async function* noise(parts: number) {
  for (let part = 0; part < parts; part += 1) yield crypto.getRandomValues(new Uint8Array(65_536));
  throw new Error('întrerupt');
}

function leftovers(): string[] {
  return readdirSync(testFolder).filter((name) => /^corvanta-[0-9a-f]{8}-/.test(name));
}

async function listOf<T>(items: AsyncIterable<T>): Promise<T[]> {
  const list: T[] = [];
  for await (const item of items) list.push(item);
  return list;
}

test.each([
  ['documents', '/counted', '%PDF'],
  ['lists', '/counted/list', '[1]'],
])('one caller has as many %s made at once as a browser asks for', async (_what, path, content) => {
  asked = mostMade = 0;
  const replies = await Promise.all(Array.from({ length: 10 }, () => fetch(base + path)));
  expect(await Promise.all(replies.map((reply) => reply.text()))).toEqual(replies.map(() => content));
  expect(mostMade).toBe(6);
});
