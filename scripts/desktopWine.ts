// npm run desktop:wine   tries the installer that `npm run desktop:package` has made, signed, under Wine
//
// No browser runs there, which the program must say, and the window is left out: the installed server verifies the
// sample, and the installed program replaces itself with the signed version of a feed, but not with one that was
// tampered with.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { build } from 'esbuild';
import type { ResultsPage } from '../contract/importViews.ts';
import { startWebService } from '../test/peers/webService.ts';

const home = join(import.meta.dirname, '..');
const releases = join(home, 'releases');
/**
 * `latest.json` is written only when the package was made with a signing key; otherwise this read
 * ends the trial at once.
 */
const release = JSON.parse(readFileSync(join(releases, 'latest.json'), 'utf8')) as {
  version: string;
  file: string;
};
const installer = readFileSync(join(releases, release.file));
const folder = mkdtempSync(join(tmpdir(), 'corvanta-wine-'));
/**
 * Where the silent installation puts the program within the Wine prefix. The user's name in it is
 * the `USER` given to Wine below.
 */
const app = join(folder, 'wine/drive_c/users/tester/AppData/Local/Programs/Corvanta/app');
/**
 * `./wine.cjs` is relative, so it is found only because `start` runs each program in `folder`.
 */
const wine = {
  ...process.env,
  USER: 'tester',
  WINEPREFIX: join(folder, 'wine'),
  WINEDEBUG: '-all',
  // Wine says that it is an older Windows.
  NODE_SKIP_PLATFORM_CHECK: '1',
  NODE_OPTIONS: '--require=./wine.cjs',
};
// Wine connects no socket that was told to stay alive beforehand, as those of `fetch` are.
writeFileSync(
  join(folder, 'wine.cjs'),
  "require('node:net').Socket.prototype.setKeepAlive = function () { return this; };",
);

/** What the sample's description says of its mistakes. */
const mistakes = ['DUB-001', 'PLF-001', 'CNT-017', 'TVA-004', 'PCL-001', 'AFR-014', 'CIP-003'];

// The order matters: the installation comes first because the other steps run what it has put
// there, and the update comes last because it overwrites the installed `package.json`.
try {
  // `/S` makes the installer run silently, as nobody is there to press its buttons.
  await end(start(join(releases, release.file), ['/S']));
  assert.equal(installedVersion(), release.version);
  console.log('Instalat.');
  await startWithoutBrowser();
  await verifySample();
  await updateItself();
  console.log('Pachetul este în regulă.');
} finally {
  // Programs still running in the prefix would hold its files, so they are ended before the folder
  // is removed. The exit code does not matter, as there may be nothing left to end.
  await end(spawn('wineserver', ['-k'], { env: wine }), false);
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}

async function startWithoutBrowser() {
  // Without a browser the program cannot do its work, so its exit code is left unchecked and the
  // message in the log decides.
  await end(start(join(app, 'Corvanta.exe'), [join(app, 'build/desktop/main.js')]), false);
  assert.match(readFileSync(join(folder, 'log'), 'utf8'), /Corvanta are nevoie de Microsoft Edge/);
  console.log('Fără browser, programul spune ce îi lipsește.');
}

async function verifySample() {
  // The server is pointed at this local service through `WEB_SERVICE_URL`, and the sign-in below
  // uses the same address and password.
  const web = await startWebService({ id: 71, email: 'ana@exemplu.ro', password: 'parola', name: null });
  const port = 3998;
  const server = start(join(app, 'Corvanta.exe'), [join(app, 'build/desktop/server-worker.js')], {
    DESKTOP_MODE: '1',
    DB_TYPE: 'sqlite',
    DB_PATH: 'kelvaro.db',
    UPLOADS_DIR: 'uploads',
    JWT_SECRET: 'only for this trial, and long enough for it',
    PORT: String(port),
    WINDOW_KEY: 'window',
    WEB_SERVICE_URL: web.url,
    OUTSIDE_TIME_SCALE: '0.01',
  });
  // The cookie carries the value given to the server as `WINDOW_KEY`. Headers of a single call are
  // added to it and do not replace it.
  const ask = (path: string, options: RequestInit = {}) =>
    fetch(`http://127.0.0.1:${port}${path}`, {
      ...options,
      headers: { Cookie: 'corvanta_window=window', ...options.headers },
    });
  try {
    // Until the server listens, `fetch` rejects, which counts as not ready. After 120 tries with
    // half a second between them, about a minute, the trial fails and shows the log.
    for (let tries = 0; !(await ask('/app/').catch(() => null))?.ok; tries += 1) {
      assert(tries < 120, `Serverul nu a pornit: ${readFileSync(join(folder, 'log'), 'utf8')}`);
      await delay(500);
    }
    const signIn = await ask('/api/auth/login', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ email: 'ana@exemplu.ro', password: 'parola' }),
    });
    // The message is computed even when the status is right, and a body can be read only once, so
    // the text comes from a clone and the original is left for `json()`.
    assert.equal(signIn.status, 200, await signIn.clone().text());
    const { token } = (await signIn.json()) as { token: string };
    const headers = { Authorization: `Bearer ${token}` };
    const name = 'D406_41872368_2025_03.xml';
    const body = new FormData();
    body.append('saftFile', new File([readFileSync(join(home, 'samples', name))], name));
    // No content type is given here, because `fetch` must write it itself with the boundary of the
    // form's parts.
    const upload = await ask('/api/upload', { method: 'POST', headers, body });
    const { importId } = (await upload.json()) as { importId: number };
    // `text()` returns only when the response has ended, so this also waits for the processing
    // before the results are asked for.
    assert.match(
      await (await ask(`/api/upload/progress/${importId}?token=${token}`)).text(),
      /"step":"done"/,
    );
    const results = await ask(`/api/imports/${importId}/verificari?limit=1000`, { headers });
    const { data } = (await results.json()) as ResultsPage;
    const found = data.filter(({ status }) => /^(eroare|avertisment)$/.test(status));
    const reported = new Set(found.map(({ cod_regula: code }) => code));
    // The expected codes need only be among those found; further errors or warnings do not fail
    // the trial.
    for (const code of mistakes)
      assert(reported.has(code), `${code} lipsește din ${[...reported].join(', ')}`);
    const report = await ask(`/api/imports/${importId}/raport/pdf`, { headers });
    assert.equal(Buffer.from(await report.arrayBuffer()).toString('latin1', 0, 5), '%PDF-');
    console.log('Fișierul de probă a fost verificat.');
  } finally {
    // The server would run on by itself, so it is killed and its exit code ignored. The service
    // that it uses is closed only afterwards.
    await end(server, false, true);
    await web.close();
  }
}

async function updateItself() {
  // The feed reads this variable at each request, so assigning to it changes which installer the
  // next update receives.
  let offered: Buffer = installer;
  const feed = createServer((request, response) => {
    response.end(request.url === '/latest.json' ? readFileSync(join(releases, 'latest.json')) : offered);
  }).listen(0, '127.0.0.1');
  await once(feed, 'listening');
  const program = join(folder, 'update.mjs');
  // The installed runtime cannot count on the sources or on tsx, so the updater is bundled into
  // one plain module. `resolveDir` makes its relative imports start from `desktop`.
  await build({
    stdin: {
      resolveDir: join(home, 'desktop'),
      contents: `
        import { readFileSync } from 'node:fs';
        import { runInstaller } from './system.ts';
        import { openUpdater } from './updates.ts';
        const [app, feed, installer] = process.argv.slice(2);
        const key = readFileSync(app + '/update-key.pem', 'utf8');
        const { version } = JSON.parse(readFileSync(app + '/package.json', 'utf8'));
        const updater = openUpdater({ feed, key, version, installer, tell: console.log });
        await updater.check();
        await updater.download();
        const ready = await updater.ready();
        if (ready) runInstaller(ready, false);`,
    },
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
  const update = async () => {
    // Posing as 0.0.1 makes the release newer than what is installed. The installer brings its own
    // `package.json`, so the version read at the end tells whether it ran.
    writeFileSync(join(app, 'package.json'), JSON.stringify({ version: '0.0.1', type: 'module' }));
    const { port } = feed.address() as AddressInfo;
    const parameters = [program, app, `http://127.0.0.1:${port}`, 'C:\\update.exe'];
    await end(start(join(app, 'Corvanta.exe'), parameters));
    // The installer goes on by itself.
    await end(spawn('wineserver', ['-w'], { env: wine }));
    return installedVersion();
  };
  try {
    // `Buffer.from` copies, so the change below leaves `installer` whole for the second round.
    offered = Buffer.from(installer);
    // One bit of one byte is flipped: the size stays the same and only the hash can tell the
    // difference.
    offered.writeUInt8(offered.readUInt8(offered.length - 100) ^ 1, offered.length - 100);
    assert.equal(await update(), '0.0.1');
    assert.match(readFileSync(join(folder, 'log'), 'utf8'), /nu este cea semnată/);
    console.log('Actualizarea falsificată a fost refuzată.');
    offered = installer;
    assert.equal(await update(), release.version);
    console.log('Programul s-a înlocuit cu versiunea semnată.');
  } finally {
    feed.close();
  }
}

function start(program: string, parameters: string[], settings: NodeJS.ProcessEnv = {}) {
  // All programs append to one log, so a search in it sees the output of the earlier ones too.
  const log = openSync(join(folder, 'log'), 'a');
  return spawn('wine', [program, ...parameters], {
    cwd: folder,
    env: { ...wine, ...settings },
    stdio: ['ignore', log, log],
  });
}

async function end(program: ReturnType<typeof spawn>, mustSucceed = true, byForce = false) {
  // The wait begins before the kill, so that the exit cannot be missed. It also rejects if the
  // program could not be started at all.
  const ended = once(program, 'exit');
  if (byForce) program.kill('SIGKILL');
  const [code] = (await ended) as [number | null];
  // A program ended by a signal has the code null, which counts as a failure when success is
  // demanded.
  if (mustSucceed) assert.equal(code, 0, readFileSync(join(folder, 'log'), 'utf8'));
}

function installedVersion(): string {
  const { version } = JSON.parse(readFileSync(join(app, 'package.json'), 'utf8')) as { version: string };
  return version;
}
