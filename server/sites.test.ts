/*
 * Starts a real Express server over a small folder tree written for the purpose and asks it by
 * `fetch`, so status, headers and body are checked as a browser would get them. All tests share
 * that one server and its folders. The tree has to be complete before `serveSites` runs, which
 * looks for the folders and reads the packed files once; the releases folder is left out on
 * purpose, because one test creates it later.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { brotliCompressSync, gzipSync } from 'node:zlib';
import express from 'express';
import { beforeAll, expect, it } from 'vitest';
import { testFolder } from '../test/setup/environment.ts';
import { folders } from './config/folders.ts';
import { serveSites } from './sites.ts';

let base: string;

beforeAll(async () => {
  // Below a folder whose name begins with a point, as programs of one user often are.
  const home = join(testFolder, '.corvanta');
  // The "$&" in the title shows that page text goes into the frame literally: as a plain
  // replacement string it would turn into the placeholder that was matched. Only the script has
  // packed copies, so the icon can stand for files without any.
  const files = {
    'client/index.html': 'entry page',
    'client/assets/index-1a2b.js': 'script',
    'client/assets/index-1a2b.js.br': brotliCompressSync('script'),
    'client/assets/index-1a2b.js.gz': gzipSync('script'),
    'client/favicon.svg': 'icon',
    'landing/frame.html': '<head><!-- head --></head><body><!-- content --></body>',
    'landing/index.html': '<title>$& 1</title>\n<main>front page</main>',
    'landing/termeni-si-conditii.html': '<title>2</title>\n<main>terms</main>',
    'landing/widget.js': 'widget',
  };
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(home, name)), { recursive: true });
    writeFileSync(join(home, name), content);
  }
  // The shared object is changed in place, so `sites.ts`, which imports the same one, sees the new
  // paths.
  Object.assign(
    folders,
    Object.fromEntries(['client', 'landing', 'releases'].map((name) => [name, join(home, name)])),
  );
  const app = express();
  await serveSites(app);
  // Port 0 lets the system pick a free one, which is read back once the server listens.
  const server = app.listen(0);
  await new Promise((resolve) => server.once('listening', resolve));
  base = `http://localhost:${(server.address() as AddressInfo).port}`;
});

it('lets browsers keep only files whose name changes with their content', async () => {
  const never = 'no-cache, no-store, must-revalidate';
  const terms = '<head><title>2</title></head><body><main>terms</main></body>';
  // A missing asset gets the entry page with the headers that forbid keeping it, not the year that
  // a name under `assets` would earn. The lone "%" cannot be decoded and must still lead to the
  // client. The landing pages come back joined with the frame, without the line break between
  // title and `<main>`.
  const cases: [path: string, content: string, cacheControl: string | null][] = [
    ['/app/', 'entry page', never],
    ['/app/import/5', 'entry page', never],
    ['/app/cota%', 'entry page', never],
    ['/app/assets/gone.js', 'entry page', never],
    ['/app/index.html', 'entry page', never],
    ['/app/assets/index-1a2b.js', 'script', 'public, max-age=31536000, immutable'],
    ['/app/favicon.svg', 'icon', 'public, max-age=3600'],
    ['/', '<head><title>$& 1</title></head><body><main>front page</main></body>', 'public, max-age=0'],
    ['/termeni-si-conditii', terms, 'public, max-age=0'],
    ['/termeni-si-conditii.html', terms, 'public, max-age=0'],
    ['/widget.js', 'widget', 'public, max-age=0'],
  ];
  for (const [path, content, cacheControl] of cases) {
    const reply = await fetch(base + path);
    // The path is compared too, so that a failure names its case.
    expect([path, await reply.text(), reply.headers.get('cache-control')]).toEqual([
      path,
      content,
      cacheControl,
    ]);
  }
});

it('sends what the build has packed to whoever can unpack it', async () => {
  // With both forms accepted, br wins because it is tried first; "q=0" rules it out and gzip
  // follows. A range is cut from the unpacked file even if br is accepted: bytes 1 to 3 of
  // "script", counted from 0, are "cri".
  const cases: [accepted: string, range: string | undefined, encoding: string | null, content: string][] = [
    ['gzip, deflate, br', undefined, 'br', 'script'],
    ['gzip, br;q=0', undefined, 'gzip', 'script'],
    ['identity', undefined, null, 'script'],
    ['br', 'bytes=1-3', null, 'cri'],
  ];
  const tags = new Set<string | null>();
  for (const [accepted, range, encoding, content] of cases) {
    const headers = { 'Accept-Encoding': accepted, ...(range && { Range: range }) };
    // The query shows that packed files are looked up by path alone.
    const ask = (more = {}) =>
      fetch(`${base}/app/assets/index-1a2b.js?v=1`, { headers: { ...headers, ...more } });
    const reply = await ask();
    const told = (name: string) => reply.headers.get(name);
    expect([accepted, told('content-encoding'), await reply.text()]).toEqual([accepted, encoding, content]);
    expect(told('content-type')).toBe('text/javascript; charset=utf-8');
    expect(told('vary')).toBe('Accept-Encoding');
    expect(told('cache-control')).toBe('public, max-age=31536000, immutable');
    // Without the second header `fetch` asks for a new copy.
    const known = { 'If-None-Match': told('etag'), 'Cache-Control': 'max-age=0' };
    expect((await ask(known)).status).toBe(304);
    tags.add(told('etag'));
  }
  // Four cases give three tags: br, gzip and the plain file, which the identity and range cases
  // share. A common tag would let a cache take one form for another.
  expect(tags.size).toBe(3);
  const icon = await fetch(`${base}/app/favicon.svg`, { headers: { 'Accept-Encoding': 'br' } });
  expect([icon.headers.get('content-encoding'), await icon.text()]).toEqual([null, 'icon']);
});

it('offers a release that was put there after its start', async () => {
  const ask = async () => (await fetch(`${base}/releases/latest.json`)).status;
  expect(await ask()).toBe(404);
  // Without `recursive` this throws if the folder exists already, so the test also proves that it
  // was missing at the start.
  mkdirSync(folders.releases);
  writeFileSync(join(folders.releases, 'latest.json'), '{}');
  expect(await ask()).toBe(200);
});

it('keeps what an address asks for when it leads on to the client', async () => {
  // Followed automatically, the redirect would hide its status and location.
  const reply = await fetch(`${base}/app?tour=1`, { redirect: 'manual' });
  expect([reply.status, reply.headers.get('location')]).toEqual([301, '/app/?tour=1']);
});
