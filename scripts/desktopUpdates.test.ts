/*
 * Runs the updater against a local server and checks which releases it offers, downloads and hands
 * over. `files` is what the server answers with: it is refilled before each test, and a test
 * changes it to play a forged feed or a tampered installer. `open` makes an updater for a given
 * installed version and collects in `told` what it reports, in order. The installer's path is
 * shared by all tests, so a file that one leaves is there for the next.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { isNewer, openUpdater, readRelease, signedContent, type Release } from '../desktop/updates.ts';

const ours = keys();
const somebodys = keys();
const installerBytes = Buffer.from('the installer of 1.10.0');
/**
 * The hash is that of `installerBytes`, so the release is consistent until a test changes one of
 * the two.
 */
const release: Release = {
  version: '1.10.0',
  date: '2026-04-30',
  notes: '- **Nou**',
  file: 'Corvanta-Setup-1.10.0.exe',
  sha512: createHash('sha512').update(installerBytes).digest('hex'),
};

const folder = mkdtempSync(join(tmpdir(), 'corvanta-updates-'));
const installer = join(folder, 'update.exe');
let files: Record<string, string | Buffer>;
const server = createServer((request, response) => {
  // The lookup happens at each request, so a test may replace a file between the check and the
  // download.
  const file = files[request.url ?? ''];
  if (file === undefined) response.writeHead(404).end();
  else response.end(file);
});
// Port 0 lets the system choose a free one; `open` reads it afterwards, so it must be called
// inside a test.
beforeAll(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)));
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});
beforeEach(() => {
  files = { '/latest.json': signed(release), [`/${release.file}`]: installerBytes };
});

// Parts compare as numbers, not as text: 1.10.0 is newer than 1.9.9 because 10 > 9. Whatever is
// not three plain numbers, such as `2.0` or `9.9.9-beta`, is not offered, however high it looks.
it.each([
  ['1.8.4', '1.8.3', true],
  ['1.10.0', '1.9.9', true],
  ['2.0.0', '1.99.99', true],
  ['1.8.3', '1.8.3', false],
  ['1.9.9', '1.10.0', false],
  ['1.8.3', '2.0.0', false],
  ['2.0', '1.8.3', false],
  ['9.9.9-beta', '1.8.3', false],
])('offers %s to %s: %s', (version, than, expected) => {
  expect(isNewer(version, than)).toBe(expected);
});

it('reads a release only as it was signed, by the right key', () => {
  expect(readRelease(signed(release), ours.publicKey)).toEqual(release);
  // The change is laid over a signed release whose old signature stays, so the signature no longer
  // fits the content.
  const forged = (change: object) => JSON.stringify({ ...JSON.parse(signed(release)), ...change });
  for (const text of [
    signed(release, somebodys.privateKey),
    JSON.stringify(release),
    forged({ version: '9.0.0' }),
    forged({ file: 'another.exe' }),
    forged({ sha512: createHash('sha512').update('another').digest('hex') }),
    forged({ signature: '' }),
  ]) {
    expect(() => readRelease(text, ours.publicKey)).toThrow('semnătură valabilă');
  }
  // Here the signature is right: a file name that leads out of the folder is refused even from the
  // holder of the key.
  expect(() => readRelease(signed({ ...release, file: '../x.exe' }), ours.publicKey)).toThrow('nepermis');
});

it('fetches the newer version when asked, and hands it over while it is the signed one', async () => {
  const { updater, told } = open('1.9.0');
  // Without a check before it, a download has no release to fetch and stays silent.
  await updater.download();
  expect(told).toEqual([]);

  await updater.check();
  // `splice(0)` empties the list as it reads it, so that the next expectation sees only what the
  // download tells.
  expect(told.splice(0)).toEqual([
    ['updater:available', { version: '1.10.0', releaseDate: '2026-04-30', releaseNotes: '- **Nou**' }],
  ]);
  expect(await updater.ready()).toBeNull();

  await updater.download();
  const size = installerBytes.length;
  expect(told).toEqual([
    ['updater:progress', { percent: 100, transferred: size, total: size }],
    ['updater:downloaded', { version: '1.10.0' }],
  ]);
  expect(readFileSync(installer)).toEqual(installerBytes);
  expect(await updater.ready()).toBe(installer);

  // The file is changed after a successful download, so `ready` must compare it with the signed
  // hash again instead of remembering the earlier result.
  writeFileSync(installer, 'something else');
  expect(await updater.ready()).toBeNull();
});

it('keeps nothing of an installer that was tampered with', async () => {
  const { updater, told } = open('1.9.0');
  await updater.check();
  files[`/${release.file}`] = Buffer.from('the installer of a thief');
  await updater.download();
  expect(told.at(-1)).toEqual(['updater:error', 'Actualizarea descărcată nu este cea semnată.']);
  // The test before leaves a file at this path, so nothing may remain of that one either.
  expect(existsSync(installer)).toBe(false);
  expect(await updater.ready()).toBeNull();
});

it('tells of a check that failed only who has asked for it', async () => {
  files = {};
  const { updater, told } = open('1.9.0');
  // With `false` nobody has asked, and the same 404 that is reported below stays untold.
  await updater.check(false);
  expect(told).toEqual([]);
  await updater.check();
  expect(told).toEqual([['updater:error', 'Serverul de actualizări a răspuns cu 404.']]);
});

it('offers neither the same version, nor an older one, nor a forged one', async () => {
  for (const version of ['1.10.0', '1.11.0']) {
    const { updater, told } = open(version);
    await updater.check();
    await updater.download();
    // The single entry shows that the download after a refused offer did nothing, not even report
    // an error.
    expect(told).toEqual([['updater:not-available', undefined]]);
  }
  files['/latest.json'] = signed(release, somebodys.privateKey);
  const { updater, told } = open('1.9.0');
  await updater.check();
  await updater.download();
  expect(told).toEqual([['updater:error', 'Actualizarea nu are o semnătură valabilă.']]);
  expect(existsSync(installer)).toBe(false);
});

function open(version: string) {
  const told: unknown[][] = [];
  const updater = openUpdater({
    feed: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    key: ours.publicKey,
    version,
    installer,
    tell: (channel, detail) => told.push([channel, detail]),
  });
  return { updater, told };
}

function signed(content: Release, key = ours.privateKey): string {
  return JSON.stringify({
    ...content,
    signature: sign(null, signedContent(content), key).toString('base64'),
  });
}

function keys() {
  return generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
}
