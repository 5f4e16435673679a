import { readdirSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import express, { type Response } from 'express';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { testFolder } from '../../../test/setup/environment.ts';
import { openPdf, paragraph, pause } from '../../base/documents/pdf.ts';
import { sheetOf } from '../../base/documents/workbook.ts';
import { zipEntries } from '../../base/documents/zip.ts';
import { answerError } from '../../host.ts';
import { sendDocument, sendZip } from './documents.ts';

const routes: Record<string, (response: Response) => Promise<unknown>> = {
  '/pdf': (response) =>
    sendDocument(
      response,
      'Situație „ș” (1).pdf',
      async () => (await openPdf({ title: 'Raport', footer: 'Alfa' })).doc,
      {
        inline: true,
      },
    ),
  '/xlsx': (response) =>
    sendDocument(response, 'Balanta.xlsx', () => ({
      sheets: [sheetOf('Foaie', [{ header: 'Cont', width: 12, value: 'cont' }], [{ cont: '401' }])],
    })),
  '/broken': (response) =>
    sendDocument(response, 'Jurnal.xlsx', () => ({
      sheets: [sheetOf('Jurnal', [{ header: 'Cont', width: 12, value: 'cont' }], fail(20_000))],
    })),
  '/endless': async (response) => {
    outcome = await sendDocument(response, 'Raport.pdf', async () => {
      const pdf = await openPdf({ title: 'Fără sfârșit', footer: 'Alfa' });
      for (;;) {
        paragraph(pdf, 'încă un rând');
        drawn += 1;
        await pause(pdf);
      }
    });
  },
  '/zip': (response) => sendZip(response, 'Arhivă.zip', [{ name: 'a.txt', content: 'a' }]),
  '/zip/refused': (response) => sendZip(response, 'Arhivă.zip', fail(0)),
  '/zip/broken': (response) => sendZip(response, 'Arhivă.zip', [{ name: 'a.bin', content: noise(50) }]),
};

let base = '';
let stop = () => {};
let drawn = 0;
let outcome: unknown = 'încă lucrează';

beforeAll(async () => {
  // Temporary files of other tests are not ours to count.
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, testFolder);
  const app = express();
  for (const [path, answer] of Object.entries(routes))
    app.get(path, async (_request, response) => void (await answer(response)));
  app.use(answerError);
  const server = app.listen(0);
  await new Promise((resolve) => server.once('listening', resolve));
  base = `http://localhost:${(server.address() as AddressInfo).port}`;
  stop = () => server.close();
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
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
  expect(leftovers()).toEqual([]);
});

test('a document that fails half way is an error, never half a file', async () => {
  for (const path of ['/broken', '/zip/refused']) {
    const reply = await fetch(base + path);
    expect(reply.status, path).toBe(500);
    expect(reply.headers.get('content-disposition'), path).toBeNull();
    expect(await reply.json(), path).toEqual({ error: 'Baza de date a căzut' });
  }
  await expect(fetch(`${base}/zip/broken`).then((reply) => reply.arrayBuffer())).rejects.toThrow();
  expect(leftovers()).toEqual([]);
});

test('the work ends when nobody waits for it any more', async () => {
  const caller = new AbortController();
  const reply = fetch(`${base}/endless`, { signal: caller.signal });
  await expect.poll(() => drawn).toBeGreaterThan(100);
  caller.abort();
  await expect(reply).rejects.toThrow();
  await expect.poll(() => outcome).toBe(false);
  expect(leftovers()).toEqual([]);
});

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
