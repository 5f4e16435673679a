/*
 * Checks how requests are let in, read and refused when their bytes come late, in bulk or not at
 * all. Most callers here are raw sockets, because `fetch` can't hold back a last byte or write
 * several requests at once. Some tests use the whole test server, others a small Express app
 * around a single middleware. They share `settings.maxFileSize` and `arrival.limit`; the last test
 * shortens the limit and doesn't restore it, so a test placed after it would run with 500 ms.
 */
import { once } from 'node:events';
import { ServerResponse } from 'node:http';
import { connect, type AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import express, { type Request, type Response } from 'express';
import { beforeAll, expect, it, vi } from 'vitest';
import { createUser } from '../../test/fixtures/importFixture.ts';
import { programOf } from '../../test/setup/program.ts';
import { startTestServer } from '../../test/setup/server.ts';
import { getDatabase } from '../config/database.ts';
import { settings } from '../config/settings.ts';
import { asPage } from '../utils/eventLoop.ts';
import { arrival, beginInTurn } from './arrival.ts';
import { readJson, rooms } from './jsonBodies.ts';

// The real `asPage` still does the work; the mock merely records its calls, for the test that asks
// who has had a turn.
vi.mock(import('../utils/eventLoop.ts'), async (load) => {
  const own = await load();
  return { ...own, asPage: vi.fn(own.asPage) };
});

/**
 * Twelve times the `maxFileSize` set below, so that even a caller with a good key is refused, with
 * 413.
 */
const size = 12_000_000;
let base: string;
let key: string;

beforeAll(async () => {
  settings.maxFileSize = 1_000_000;
  ({ base } = await startTestServer());
  ({ key } = await programOf(await createUser(getDatabase()), () => base));
});

// The keys are functions because this table is built before `beforeAll` has fetched `key`.
it.each([
  ['a wrong key', '/api/v1/upload/saft', () => 'x'.repeat(30), 401],
  ['a file that is too large', '/api/v1/upload/saft', () => key, 413],
  ['no sign-in', '/api/upload', () => '', 401],
  ['no key', '/api/public/verify-saft', () => '', 400],
  ['no such route', '/nowhere', () => '', 404],
])(
  'a caller who reads only after the whole file is sent hears why it was refused: %s',
  async (_case, path, ownKey, status) => {
    const sent = await send(path, ownKey(), size);
    expect(sent.reply).toContain(`HTTP/1.1 ${status} `);
    // Asks for at least one character after the blank line: the body of the answer must arrive
    // too, not just its status.
    expect(sent.reply).toMatch(/Connection: close[^]*\r\n\r\n.+/);
  },
);

it('lets no long work wait for whoever keeps back the end of a request', async () => {
  const socket = connect(Number(new URL(base).port), 'localhost');
  const headers = ['POST /api/auth/login HTTP/1.1', 'Host: localhost', 'Connection: close'];
  // Two bytes are announced and one is sent, so the request stays unfinished until the `}` further
  // down.
  socket.write([...headers, 'Content-Type: application/json', 'Content-Length: 2', '', '{'].join('\r\n'));
  // Whoever comes later is answered meanwhile.
  await (await fetch(`${base}/api/public/eu/countries`)).text();
  const asked = () => vi.mocked(asPage).mock.calls.map(([request]) => (request as Request).originalUrl);
  expect(asked()).toContain('/api/public/eu/countries');
  expect(asked()).not.toContain('/api/auth/login');
  socket.write('}');
  // The body is now `{}`, complete but without the fields of a sign-in, hence 400.
  expect(await text(socket)).toContain('HTTP/1.1 400 ');
  expect(asked()).toContain('/api/auth/login');
});

it('takes few large bodies apart at a time, and none of whoever has left', async () => {
  // The spaces make the body more than 20,000 bytes long and leave its meaning as it is. The
  // closing brace is missing here and is counted as the `+ 1` of the length.
  const start = `{"email":"nobody@exemplu.ro","password":"parola"${' '.repeat(20_000)}`;
  const steps: string[] = [];
  // Taken before the spy is set, which would otherwise call itself without end.
  const parse = JSON.parse.bind(JSON);
  const read = vi.spyOn(JSON, 'parse').mockImplementation((text, reviver) => {
    // Other JSON read in this process must not count.
    if (text.startsWith(start)) steps.push('read');
    return parse(text, reviver) as unknown;
  });
  const finish = ServerResponse.prototype.end;
  const answer = vi.spyOn(ServerResponse.prototype, 'end').mockImplementation(function (
    this: ServerResponse,
    ...of: unknown[]
  ) {
    steps.push('answered');
    return finish.apply(this, of as Parameters<typeof finish>);
  });
  const headers = ['POST /api/auth/login HTTP/1.1', 'Host: localhost', 'Connection: close'];
  const length = ['Content-Type: application/json', `Content-Length: ${start.length + 1}`];
  // Sends everything but the last byte, then after 100 ms the last byte of all, so that the bodies
  // become complete almost together and have to compete.
  const signIns = async (count: number) => {
    const sockets = Array.from({ length: count }, () => connect(Number(new URL(base).port), 'localhost'));
    for (const socket of sockets) socket.write([...headers, ...length, '', start].join('\r\n'));
    await delay(100);
    for (const socket of sockets) socket.write('}');
    return sockets;
  };

  const leaving = await signIns(12);
  // Polls every millisecond in order to leave right after the first body was read, while others
  // still wait for their turn.
  await expect.poll(() => steps.length, { interval: 1 }).toBeGreaterThan(0);
  for (const socket of leaving) socket.destroy();
  const staying = await signIns(12);
  await Promise.all(staying.map((socket) => text(socket)));
  read.mockRestore();
  answer.mockRestore();
  let waiting = 0;
  // A running count of bodies read but not yet answered: read, read, answered, read gives 1, 2, 1,
  // 2, so the most is 2. Unlimited reading would bring it near 12.
  const most = Math.max(...steps.map((step) => (waiting += step === 'read' ? 1 : -1)));
  expect(most).toBeLessThan(6);
  // Of the 24 bodies sent, fewer than 20 may be read, so at least 5 of those who left were dropped
  // unread.
  expect(steps.filter((step) => step === 'read').length).toBeLessThan(20);
});

it('keeps the room of a body until it is answered, and refuses what does not fit beside it', async () => {
  const app = express();
  const open: Response[] = [];
  // The answer is put aside instead of sent, which keeps the first request open and its room
  // taken.
  app.use(readJson(30_000_000), (_request, response) => void open.push(response));
  const server = app.listen(0);
  await once(server, 'listening');
  const ask = () =>
    fetch(`http://localhost:${(server.address() as AddressInfo).port}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: `{${' '.repeat(29_000_000)}}`,
    });
  const first = ask();
  await expect.poll(() => open.length).toBe(1);
  // Each body of 29 MB is within the limit of 30 MB, but the second finds no room while the first
  // is unanswered.
  expect((await ask()).status).toBe(503);
  open[0]?.end('answer');
  expect(await (await first).text()).toBe('answer');
  // The room must come back in full, or later bodies would be refused for no reason.
  await expect.poll(() => rooms.strangers.taken).toBe(0);
  server.close();
});

it('waits for no body of somebody who left before it was wanted', async () => {
  const app = express();
  let ended = 0;
  app.use(async (request, response) => {
    // The `close` event is over before `readJson` begins, so it can't wait for that event and has
    // to see for itself that the caller has gone. If it waited for the 8 missing bytes, `ended`
    // would stay 0.
    await once(response, 'close');
    await readJson(100)(request, response, () => undefined);
    ended += 1;
  });
  const server = app.listen(0);
  await once(server, 'listening');
  const socket = connect((server.address() as AddressInfo).port, 'localhost');
  const headers = ['POST / HTTP/1.1', 'Host: localhost', 'Content-Type: application/json'];
  socket.write([...headers, 'Content-Length: 9', '', '{'].join('\r\n'));
  // The socket may be destroyed only after the request has reached the app; otherwise the handler
  // might not run at all.
  await once(server, 'request');
  socket.destroy();
  await expect.poll(() => ended).toBe(1);
  server.close();
});

it('begins no request before the answer to the one before it, on a connection that may close meanwhile', async () => {
  const begun: string[] = [];
  let slow = {} as Response;
  const app = express().use(beginInTurn, ({ url }, response) => {
    begun.push(url);
    // The connection ends with this answer, so `/never`, sent behind it, must not begin.
    if (url === '/last') response.set('Connection', 'close');
    if (url === '/slow') slow = response;
    else response.end(url);
  });
  const server = app.listen(0);
  await once(server, 'listening');
  const requests = (...paths: string[]) =>
    paths.map((path) => `GET ${path} HTTP/1.1\r\nHost: localhost\r\n\r\n`).join('');
  const ask = (...paths: string[]) => {
    const socket = connect((server.address() as AddressInfo).port, 'localhost');
    socket.write(requests(...paths));
    return socket;
  };

  // Five requests go out in one write. `/slow` stays unanswered, and the three behind it have to
  // wait.
  const staying = ask('/first', '/slow', '/next', '/last', '/never');
  await expect.poll(() => begun).toEqual(['/first', '/slow']);
  slow.end('/slow');
  // The next reply follows a body directly, as in `/firstHTTP/1.1`. The pattern takes small
  // letters only, so it stops before the `H`.
  expect((await text(staying)).match(/^\/[a-z]+/gm)).toEqual(['/first', '/slow', '/next', '/last']);
  expect(begun).toEqual(['/first', '/slow', '/next', '/last']);

  begun.length = 0;
  // This caller leaves while `/next` still waits behind an open answer.
  const leaving = ask('/slow', '/next');
  await expect.poll(() => begun).toEqual(['/slow']);
  leaving.destroy();
  await once(slow, 'close');
  slow.end();
  // Too many that wait are no browser's, however many were answered before.
  begun.length = 0;
  const many = Array.from({ length: 80 }, () => '/next');
  // The server is expected to cut this connection, and a socket error without a listener would
  // fail the run.
  const flood = ask('/slow', ...many, '/slow').on('error', () => undefined);
  await expect.poll(() => begun.length).toBe(1);
  slow.end();
  // The first `/slow`, 80 times `/next` and the second `/slow` make 82. The second one is now open
  // and holds up what follows.
  await expect.poll(() => begun.length).toBe(82);
  flood.write(requests(...many));
  // Gives the 80 new requests time to arrive and queue while `/slow` is still open. Ending it lets
  // them through: 82 + 80 = 162.
  await delay(50);
  slow.end();
  await expect.poll(() => begun.length).toBe(162);
  // Now 160 wait at once behind a third `/slow`, where 81 were accepted before. That one still
  // begins, as number 163, and then the connection is closed with the rest not begun.
  flood.write(requests('/slow', ...many, ...many));
  await expect.poll(() => begun.length === 163 && slow.closed).toBe(true);
  flood.destroy();
  server.close();
});

it('waits for the rest of a refused file only as long as bodies have', async () => {
  // Half a second in place of the usual time, so that the wait for a body that never comes ends
  // soon.
  arrival.limit = 500;
  const begun = performance.now();
  // Writes 100,000 bytes of the 12 million announced and then nothing more. The refusal has to
  // come, and the connection has to end, without the rest.
  const { reply } = await send('/api/v1/upload/saft', 'x'.repeat(30), 100_000);
  expect(reply).toContain('HTTP/1.1 401 ');
  expect(performance.now() - begun).toBeLessThan(5000);
});

/** As many programs do it: the connection is to be closed, and nobody looks at the reply before all is written. */
async function send(path: string, ownKey: string, length: number) {
  const socket = connect(Number(new URL(base).port), 'localhost');
  const file = 'Content-Disposition: form-data; name="file"; filename="d406.xml"';
  const start = `--x\r\n${file}\r\n\r\n`;
  // The announced length always stands for the full `size`, whatever `length` says, so a smaller
  // `length` leaves the request unfinished.
  const headers = [
    `POST ${path} HTTP/1.1`,
    'Host: localhost',
    'Connection: close',
    `X-Api-Key: ${ownKey}`,
    'Content-Type: multipart/form-data; boundary=x',
    `Content-Length: ${size + start.length}`,
  ];
  socket.write(`${headers.join('\r\n')}\r\n\r\n${start}`);
  for (let written = 0; written < length; written += 100_000) {
    // Waits whenever the socket's buffer is full. If the server broke the connection meanwhile,
    // this wait or the reading below would fail, and so would the test.
    if (!socket.write('x'.repeat(100_000))) await once(socket, 'drain');
    // A pause after the first piece gives the server time to refuse while most of the file is
    // still to be written.
    if (written === 0) await delay(100);
  }
  return { reply: await text(socket) };
}
