import { mkdirSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import express from 'express';
import { beforeAll, expect, it } from 'vitest';
import { testFolder } from '../test/setup/environment.ts';
import { folders } from './config/folders.ts';
import { serveSites } from './sites.ts';

let base: string;

beforeAll(async () => {
  // Below a folder whose name begins with a point, as programs of one user often are.
  const home = join(testFolder, '.corvanta');
  const files = {
    'client/index.html': 'entry page',
    'client/assets/index-1a2b.js': 'script',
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
  Object.assign(folders, { client: join(home, 'client'), landing: join(home, 'landing') });
  const app = express();
  await serveSites(app);
  const server = app.listen(0);
  await new Promise((resolve) => server.once('listening', resolve));
  base = `http://localhost:${(server.address() as AddressInfo).port}`;
});

it('lets browsers keep only files whose name changes with their content', async () => {
  const never = 'no-cache, no-store, must-revalidate';
  const terms = '<head><title>2</title></head><body><main>terms</main></body>';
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
    expect([path, await reply.text(), reply.headers.get('cache-control')]).toEqual([
      path,
      content,
      cacheControl,
    ]);
  }
});

it('keeps what an address asks for when it leads on to the client', async () => {
  const reply = await fetch(`${base}/app?tour=1`, { redirect: 'manual' });
  expect([reply.status, reply.headers.get('location')]).toEqual([301, '/app/?tour=1']);
});
