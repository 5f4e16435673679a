import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { gzipSync } from 'node:zlib';
import { Router, type Request } from 'express';
import jwt from 'jsonwebtoken';
import { beforeAll, expect, it, vi } from 'vitest';
import { testFolder } from '../test/setup/environment.ts';
import { getDatabase } from './config/database.ts';
import { appFolder } from './config/folders.ts';
import { settings } from './config/settings.ts';
import { arrival } from './middleware/arrival.ts';
import { readBody, readJson } from './middleware/jsonBodies.ts';
import { signLink, generateToken } from './base/tokens.ts';
import { Refusal } from './utils/refusal.ts';

let base: string;
let token: string;
/** What the server still knows of the latest request to "/failing/kept". */
let kept: Request | undefined;
/** The latest body of "/failing/wrong-list". */
let list: WeakRef<object> | undefined;

beforeAll(async () => {
  arrival.limit = 1500;
  // In tests Express keeps its own complaints to itself.
  vi.stubEnv('NODE_ENV', 'production');
  // An upload left by a crash, and a file that is none.
  mkdirSync(settings.uploadsDir, { recursive: true });
  writeFileSync(join(settings.uploadsDir, '0f8fad5b-d9cb-469f-a165-70867728950e.xml'), 'x');
  writeFileSync(join(settings.uploadsDir, 'note.xml'), 'x');

  const { mounts } = await import('./routes/mounts.ts');
  const failing = Router();
  failing.get('/silent', () => {
    throw new Error('');
  });
  failing.get('/of/:token', () => {
    throw new TypeError('Cannot read properties of undefined');
  });
  failing.get('/refused', () => {
    throw new Refusal(409, 'Nu acum', { code: 'LATER' });
  });
  failing.get('/too-many', (_request, response) => {
    response.set('RateLimit-Remaining', '7');
    throw new Refusal(429, 'Prea multe');
  });
  failing.get('/half', (_request, response) => {
    response.write('[1');
    throw new Refusal(409, 'Nu acum');
  });
  failing.get('/named/:name', (request, response) => void response.json(request.params.name));
  failing.get('/large', () => {
    throw Object.assign(new Error('File too large'), { code: 'LIMIT_FILE_SIZE' });
  });
  const { routesOf } = await import('./routes/frame/routes.ts');
  const own = ({ body }: Request<object, unknown, unknown[]>) => ({ read: body.length });
  failing.use(
    routesOf<Record<'POST /own-reader' | 'POST /usual-reader', { read: number }>>({
      'POST /own-reader': [readJson(200_000, 30_000), own],
      'POST /usual-reader': own,
    }),
  );
  failing.post('/kept', readBody, (request, response) => {
    kept = request;
    response.json(request.body);
  });
  failing.post('/wrong-list', readBody, ({ body }: Request<unknown, unknown, object[]>) => {
    list = new WeakRef(body);
    body.forEach(() => {
      throw new Refusal(400, 'Listă greșită');
    });
  });
  mounts.unshift({ path: '/failing', router: async () => failing });

  const { startServer } = await import('./index.ts');
  const { PORT } = await startServer();
  base = `http://localhost:${PORT}`;
  const { lastInsertRowid: id } = await getDatabase().run(
    "INSERT INTO users (email, password_hash, is_active) VALUES ('ana@exemplu.ro', '-', 1)",
  );
  token = generateToken({ id, email: 'ana@exemplu.ro', role: 'user' });
});

it('starts clean after a crash', () => {
  expect(existsSync(join(settings.uploadsDir, '0f8fad5b-d9cb-469f-a165-70867728950e.xml'))).toBe(false);
  expect(existsSync(join(settings.uploadsDir, 'note.xml'))).toBe(true);
});

it('answers errors that routes pass on, and logs them', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const cases: [string, number, unknown][] = [
    ['/failing/silent', 500, { error: 'Eroare internă' }],
    ['/failing/large', 413, { error: 'Fișierul este prea mare' }],
    ['/failing/of/secret1?token=secret2', 500, { error: 'Eroare internă' }],
  ];
  for (const [path, status, body] of cases) {
    const reply = await fetch(base + path);
    expect([path, reply.status, await reply.json()]).toEqual([path, status, body]);
  }
  expect(log).toHaveBeenCalledTimes(cases.length);
  const [, said] = log.mock.lastCall ?? [];
  expect(said).toMatch(/^\d{4}-\S+Z GET \/of\/:token TypeError: Cannot read .*\n +at .*index\.test\.ts/);
  expect(said).not.toContain('secret');
  log.mockRestore();
});

it('breaks off what fails in its middle, and logs it once', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  await expect(fetch(`${base}/failing/half`).then((reply) => reply.text())).rejects.toThrow();
  expect(log.mock.calls).toEqual([['[Error]', expect.stringContaining('GET /half Refusal: Nu acum')]]);
  log.mockRestore();
});

it('answers refusals of every router, and requests that cannot be read, without a word in the log', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const signIn = '/api/auth/login';
  const cases: [string, RequestInit, number, unknown][] = [
    ['/failing/refused', {}, 409, { error: 'Nu acum', code: 'LATER' }],
    ['/failing/named/%E0%A4%A', {}, 400, { error: 'Adresă invalidă' }],
    [signIn, json('{"password":parola123}'), 400, { error: 'Cerere cu JSON invalid' }],
    [signIn, json(JSON.stringify('x'.repeat(11e6))), 413, { error: 'Cererea este prea mare' }],
  ];
  for (const [path, request, status, body] of cases) {
    const reply = await fetch(base + path, request);
    expect([path, reply.status, await reply.json()]).toEqual([path, status, body]);
  }
  expect(log).not.toHaveBeenCalled();
  log.mockRestore();

  // What remains of a limit that was not the reason.
  const tooMany = await fetch(`${base}/failing/too-many`);
  expect([tooMany.status, tooMany.headers.get('ratelimit-remaining')]).toEqual([429, null]);
});

it('reads a body as its route wants it, and none that was swollen', async () => {
  const list = (count: number, value: string) => `[${Array(count).fill(value).join()}]`;
  const nested = (depth: number) => '['.repeat(depth) + ']'.repeat(depth);
  const cases: [string, string, unknown][] = [
    ['usual', list(19_000, '{}'), 413],
    ['usual', list(9_000, '{}'), 9_000],
    ['usual', list(21_000, '1'), 413],
    ['usual', list(1, JSON.stringify('\\"[{,'.repeat(10_000))), 1],
    ['usual', nested(100), 1],
    ['usual', nested(101), 413],
    ['usual', list(1, `"${'x'.repeat(150_000)}"`), 413],
    ['own', list(1, `"${'x'.repeat(150_000)}"`), 1],
    ['own', list(29_000, '1'), 29_000],
  ];
  for (const [reader, body, read] of cases) {
    const reply = await fetch(`${base}/failing/${reader.toUpperCase()}-reader/`, json(body));
    const { read: length } = (await reply.json()) as { read?: number };
    expect([reader, body.slice(0, 9), length ?? reply.status]).toEqual([reader, body.slice(0, 9), read]);
  }
});

it('reads little of strangers and of programs, more of users, and nothing packed', async () => {
  const of = (kilobytes: number) => JSON.stringify({ results: [{ cui: 'x'.repeat(kilobytes * 1000) }] });
  const packed = (body: string): RequestInit => ({
    ...json(''),
    body: gzipSync(body),
    headers: { 'Content-Type': 'application/json', 'Content-Encoding': 'gzip' },
  });
  const signedIn = ({ headers, ...request }: RequestInit): RequestInit => ({
    ...request,
    headers: { ...headers, Authorization: `Bearer ${token}` },
  });
  const cases: [string, RequestInit, number][] = [
    ['/api/public/tickets', json(of(90)), 400],
    ['/api/public/tickets', json(of(110)), 413],
    ['/api/public/tickets', packed(of(1)), 415],
    ['/api/mcp', json(of(110)), 413],
    ['/api/equillon/administratori', json(of(110)), 503],
    ['/api/saved-reports', json(of(1100)), 401],
    ['/api/saved-reports', packed(of(1)), 401],
    ['/api/saved-reports', signedIn(json(of(900))), 400],
    ['/api/saved-reports', signedIn(json(of(1100))), 413],
    ['/api/saved-reports', signedIn(packed(of(1))), 415],
    ['/api/verificare-bulk/export', json(of(9000)), 401],
    ['/api/verificare-bulk/export', signedIn(json(of(9000))), 200],
    ['/api/verificare-bulk/export', signedIn(json(of(11_000))), 413],
    ['/api/verificare-bulk/export', signedIn(packed(of(1))), 415],
  ];
  for (const [path, request, status] of cases) {
    const reply = await fetch(base + path, request);
    await reply.arrayBuffer();
    expect([path, reply.status]).toEqual([path, status]);
  }
});

it('lets go of a body once it has answered, though the connection stays open', async () => {
  expect(await (await fetch(`${base}/failing/kept`, json('{"a":1}'))).json()).toEqual({ a: 1 });
  await expect.poll(() => kept?.body as unknown).toBeUndefined();
  expect(kept?.socket.destroyed).toBe(false);

  expect((await fetch(`${base}/failing/wrong-list`, json('[{}]'))).status).toBe(400);
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  await expect.poll(() => (collect(), list?.deref())).toBeUndefined();
});

it('goes on after a rejection that nobody awaits', async () => {
  const program = `import { startServer } from './server/index.ts';
    const { PORT } = await startServer();
    process.on('unhandledRejection', async () => {
      const reply = await fetch('http://localhost:' + PORT + '/api/unknown');
      console.log('answers', reply.status);
      process.exit();
    });
    void Promise.reject(new Error('nobody awaits'));`;
  const { stdout, stderr } = await runApart(program);
  expect([stderr, stdout]).toEqual(['[Error] nobody awaits\n', expect.stringContaining('answers 401')]);
});

it('lets only a sign-in token of an active account into /api', async () => {
  const secret = settings.jwtSecret ?? '';
  const missing = { error: 'Token de autentificare lipsă' };
  const invalid = { error: 'Token invalid sau expirat' };
  const cases: [string, string | null, string, unknown][] = [
    ['no token', null, '', missing],
    ['an empty bearer token beside a good one in the query', 'Bearer ', `?token=${token}`, missing],
    ['another secret', `Bearer ${jwt.sign({ id: 1, email: '', role: 'user' }, 'other')}`, '', invalid],
    ['another algorithm', `Bearer ${jwt.sign({ id: 1 }, secret, { algorithm: 'HS512' })}`, '', invalid],
    ['a token for a link', `Bearer ${signLink('sso', { id: 1 }, 60)}`, '', invalid],
    ['a state of the e-Factura sign-in', `Bearer ${signLink('efacturaState', { id: 1 }, 60)}`, '', invalid],
    ['an id that is no number', `Bearer ${jwt.sign({ id: '1' }, secret)}`, '', invalid],
    ['an expired token', `Bearer ${jwt.sign({ id: 1 }, secret, { expiresIn: -1 })}`, '', invalid],
    [
      'an account that does not exist',
      `Bearer ${generateToken({ id: 999, email: '', role: 'user' })}`,
      '',
      invalid,
    ],
    ['two tokens', null, `?token=${token}&token=${token}`, invalid],
  ];
  for (const [name, header, query, body] of cases) {
    const reply = await fetch(`${base}/api/unknown${query}`, {
      headers: header ? { Authorization: header } : {},
    });
    expect([name, reply.status, await reply.json()]).toEqual([name, 401, body]);
  }
  const reply = await fetch(`${base}/api/unknown?token=${token}`, { headers: { Authorization: 'Basic x' } });
  expect(reply.status).toBe(404);
  expect(reply.headers.get('referrer-policy')).toBe('no-referrer');
  expect(reply.headers.get('cache-control')).toBe('no-store');
});

it('lets other sites ask, and sends the security headers', async () => {
  const reply = await fetch(`${base}/api/unknown`, {
    method: 'OPTIONS',
    headers: { Origin: 'https://exemplu.ro' },
  });
  expect(reply.status).toBe(204);
  expect(reply.headers.get('access-control-allow-origin')).toBe('*');
  expect(reply.headers.get('cross-origin-resource-policy')).toBe('cross-origin');
  expect(reply.headers.get('content-security-policy')).toBeNull();
  expect(reply.headers.get('referrer-policy')).toBe('strict-origin-when-cross-origin');
});

it('keeps replies with names and amounts out of the browser’s cache', async () => {
  const cacheOf = async (path: string) =>
    (await fetch(base + path, { headers: { Authorization: `Bearer ${token}` } })).headers.get(
      'cache-control',
    );
  expect([await cacheOf('/api/imports'), await cacheOf('/api/auth/me')]).toEqual(['no-store', 'no-store']);
  expect(await cacheOf('/failing/named/x')).toBeNull();
});

it('gives up requests that are sent in half, but no upload', async () => {
  const { port } = new URL(base);
  const started = performance.now();
  function send(...lines: string[]) {
    const socket = connect(Number(port), 'localhost');
    socket.write(lines.join('\r\n'));
    socket.resume();
    return { socket, closed: once(socket, 'close') };
  }
  const body = ['Content-Length: 9', '', '{"a'];
  const upload = send(
    'POST /api/upload HTTP/1.1',
    'Host: localhost',
    `Authorization: Bearer ${token}`,
    'Content-Type: multipart/form-data; boundary=x',
    ...body,
  );
  const others = [
    send('POST /api/auth/login HTTP/1.1'),
    send('POST /api/auth/register HTTP/1.1', 'Host: localhost', 'Content-Type: application/json', ...body),
    send('POST /api/unknown HTTP/1.1', 'Host: localhost', 'Content-Type: text/plain', ...body),
  ];
  await Promise.race(others.map(({ closed }) => closed));
  expect(performance.now() - started).toBeGreaterThan(arrival.limit * 0.9);
  await Promise.all(others.map(({ closed }) => closed));
  await delay(arrival.limit / 2);
  expect(upload.socket.closed).toBe(false);
  upload.socket.destroy();
});

it.each([
  [
    'a secret that can be guessed',
    { JWT_SECRET: 'a' },
    /First keep its value as SMTP_ENC_KEY and EFACTURA_ENC_KEY, then/,
  ],
  [
    'one key kept',
    { JWT_SECRET: 'a', SMTP_ENC_KEY: 'a' },
    /First keep its value as EFACTURA_ENC_KEY, then choose/,
  ],
  ['no secret', { JWT_SECRET: '' }, /JWT_SECRET is missing: nobody can sign in/],
  ['a port that is none', { PORT: 'abc' }, /^PORT trebuie să fie un număr, nu „abc”\.$/m],
])('says at the start what is wrong with its settings: %s', async (_case, wrong, said) => {
  const program = `import { startServer } from './server/index.ts';
    await startServer().catch(({ message }) => console.error(message)); process.exit();`;
  expect((await runApart(program, wrong)).stderr).toMatch(said);
});

it('says when a public page is missing', async () => {
  const reply = await fetch(`${base}/nicaieri`);
  expect([reply.status, await reply.text()]).toEqual([404, 'Pagina nu a fost găsită']);
  const page = await fetch(`${base}/nicaieri`, { headers: { Accept: 'text/html,*/*;q=0.8' } });
  expect([page.status, await page.text()]).toEqual([
    404,
    expect.stringMatching(/<html lang="ro">.*<h1>Pagina nu a fost găsită<.*site-footer/s),
  ]);
});

it('holds back failed sign-ins, and floods', async () => {
  // Of an address that has asked for nothing else.
  const ask = (path: string, { headers, ...request }: RequestInit = {}) =>
    fetch(base + path, { ...request, headers: { ...headers, 'X-Forwarded-For': '10.9.8.7' } });
  const signIn = () => ask('/api/auth/login', json('{}'));
  for (let i = 0; i < 30; i += 1) expect((await signIn()).status).toBe(400);
  const refused = await signIn();
  expect(refused.status).toBe(429);
  expect(await refused.text()).toBe(
    'Prea multe încercări de autentificare. Încercați din nou peste 15 minute.',
  );
  expect(refused.headers.get('ratelimit-limit')).toBe('30');
  const disable = { ...json('{}'), headers: { Authorization: `Bearer ${token}` } };
  expect((await ask('/api/auth/2fa/disable', disable)).status).toBe(429);

  let last: Response | null = null;
  for (let i = 0; i < 2000 && last?.status !== 429; i += 1) last = await ask('/api/unknown');
  expect(await last?.text()).toBe('Prea multe cereri. Încercați din nou în câteva minute.');
});

/** In a process and on a database of its own. */
function runApart(program: string, settings: NodeJS.ProcessEnv = {}) {
  const env = { ...process.env, DB_PATH: join(testFolder, `${randomUUID()}.db`), ...settings };
  const options = ['--import', 'tsx', '--input-type=module', '--eval', program];
  return promisify(execFile)(process.execPath, options, { cwd: appFolder, env });
}

function json(body: string): RequestInit {
  return { method: 'POST', headers: { 'Content-Type': 'application/json' }, body };
}
