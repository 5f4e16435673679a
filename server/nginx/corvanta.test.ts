/*
 * Runs the site's nginx configuration in a real nginx process and checks that a large upload
 * reaches the application and that tokens stay out of the logs. `startProxy` adapts the
 * configuration, starts nginx in a folder of its own and waits until it answers; the `logs` it
 * returns reads whatever nginx wrote there. The process is kept in one shared variable that is
 * killed after each test, so a test may start only one proxy.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { createUser } from '../../test/fixtures/importFixture.ts';
import { testFolder } from '../../test/setup/environment.ts';
import { programOf } from '../../test/setup/program.ts';
import { startTestServer } from '../../test/setup/server.ts';
import { getDatabase } from '../config/database.ts';

let nginx: ChildProcess;
afterEach(() => nginx.kill());

it('lets large files through, and writes no token into a log', async () => {
  const { base } = await startTestServer();
  const proxy = await startProxy(new URL(base).port);
  const program = await programOf(await createUser(getDatabase()), () => proxy.base);
  // About 3 MB, where nginx by itself stops at 1 MB with a 413. An error about the XML shows that
  // the application has read the file.
  const file = { name: 'd394.xml', content: `<declaratie394 ${' '.repeat(3_000_000)}` };
  expect(await program.send('/api/v1/upload/d394', 'file', file)).toMatchObject({
    body: { error: expect.stringMatching(/XML|declara/i) as string },
  });

  await askWithTokens(proxy.base, 401);
  // nginx writes a line once the request is over, hence the polling. The flag `s` lets `.*` run
  // across lines, so the three requests must appear in this order.
  await expect
    .poll(proxy.logs)
    .toMatch(
      /"POST \/api\/v1\/upload\/d394" \d+ .*"GET \/api\/imports" 401 .*"GET \/api\/public\/vreport\/\.\.\." 401/s,
    );
  expect(proxy.logs()).not.toContain('secret');
});

it('writes none either while the application is away', async () => {
  // Nothing is expected to listen on port 9, so nginx answers 502 itself and also reports the
  // failure in its error log.
  const proxy = await startProxy('9');
  await askWithTokens(proxy.base, 502);
  await expect.poll(proxy.logs).toMatch(/vreport.* 502/);
  expect(proxy.logs()).not.toContain('secret');
});

it('nor does the address that asks for certificates', async () => {
  const proxy = await startProxy('9', 'certificat.conf');
  expect((await fetch(`${proxy.base}/whoami?t=secret`)).status).toBe(502);
  expect(proxy.logs()).not.toContain('secret');
});

async function askWithTokens(base: string, expected: number): Promise<void> {
  for (const path of ['/api/imports?token=secret', '/api/public/vreport/secret']) {
    // The secret travels in the query, in the path and in the referrer, each of which nginx may
    // log.
    const reply = await fetch(base + path, { headers: { Referer: `${base}/?token=secret` } });
    expect([path, reply.status]).toEqual([path, expected]);
  }
}

/** The site as it stands, but for its port, the certificate and where it writes. */
async function startProxy(applicationPort: string, file = 'corvanta.conf') {
  const folder = mkdtempSync(join(testFolder, 'nginx-'));
  const port = await freePort();
  // Without `ssl` and the certificate lines the site speaks plain HTTP on `port`, which is the one
  // that `base` names.
  const site = readFileSync(join(import.meta.dirname, file), 'utf8')
    .replace(/listen 443 ssl( http2)?/, `listen 127.0.0.1:${port}`)
    .replace('listen 80', `listen 127.0.0.1:${await freePort()}`)
    .replace(/^ *ssl_certificate.*$/gm, '')
    .replace('127.0.0.1:3000', `127.0.0.1:${applicationPort}`)
    .replaceAll('/var/log/nginx', folder);
  const temporary = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map(
    (kind) => `${kind}_temp_path ${folder}/${kind};`,
  );
  // With `daemon off` nginx stays the child process that `kill` reaches. `main.log` ends in
  // `.log`, so `logs` covers the errors too.
  writeFileSync(
    join(folder, 'nginx.conf'),
    `user ${userInfo().username}; daemon off; pid ${folder}/pid; error_log ${folder}/main.log;
     events {} http { ${temporary.join(' ')} ${site} }`,
  );
  nginx = spawn('nginx', ['-p', folder, '-c', 'nginx.conf'], {
    stdio: 'inherit',
    env: { ...process.env, PATH: `${process.env.PATH}:/usr/sbin` },
  });
  const base = `http://127.0.0.1:${port}`;
  // Any reply counts, even an error status; only a refused connection gives null and is tried
  // again.
  await expect
    .poll(() =>
      fetch(base).then(
        ({ ok }) => ok || 'answers',
        () => null,
      ),
    )
    .not.toBeNull();
  return {
    base,
    logs: () =>
      readdirSync(folder)
        .filter((name) => name.endsWith('.log'))
        .map((name) => readFileSync(join(folder, name), 'utf8'))
        .join(''),
  };
}

async function freePort(): Promise<number> {
  // Port 0 lets the system choose; the probe must close before nginx can bind the port.
  const probe = createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  const { port } = probe.address() as AddressInfo;
  probe.close();
  return port;
}
