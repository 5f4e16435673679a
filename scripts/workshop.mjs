// What the npm commands share: nothing here needs an installed package.
import { execFileSync, spawn } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { parseEnv } from 'node:util';

export const home = dirname(import.meta.dirname);
const windows = process.platform === 'win32';

/** Installs the packages of the lock file, unless they are there already, by whatever command they came. */
export function installPackages() {
  const installed = packagesIn('node_modules/.package-lock.json');
  const missing = Object.entries(packagesIn('package-lock.json')).some(([name, { version, optional }]) => {
    // The first entry is the project itself; optional ones may be meant for another machine.
    if (name === '' || (optional && !installed[name])) return false;
    return installed[name]?.version !== version;
  });
  if (!missing) return;
  console.log('Instalez pachetele…');
  run('npm', ['ci', '--no-audit', '--no-fund']);
}

function packagesIn(lock) {
  return JSON.parse(read(join(home, lock)) ?? '{}').packages ?? {};
}

/** What is built, from what, into what (one file of it), and how. */
const builds = {
  brand: {
    to: 'server/fonts/arial.ttf',
    from: ['brand', 'scripts/brand.mjs', 'package-lock.json'],
    with: ['node', ['scripts/brand.mjs']],
  },
  server: {
    to: 'build/server/index.js',
    from: ['server', 'contract', 'desktop', 'tsconfig.json', 'tsconfig.build.json', 'package-lock.json'],
    with: ['node', ['node_modules/typescript/bin/tsc', '-p', 'tsconfig.build.json']],
  },
  client: {
    to: 'client/dist/index.html',
    from: ['client', 'contract', 'package-lock.json'],
    with: [
      'node',
      ['node_modules/vite/bin/vite.js', 'build', 'client', '--logLevel', 'warn'],
      // The test runner's own value would build a development version, half as large again.
      { env: { ...process.env, NODE_ENV: 'production' } },
    ],
  },
};

/** Builds the named parts, those only whose sources have changed since their last build. */
export function build(names = Object.keys(builds)) {
  for (const name of names) {
    const { to, from, with: command } = builds[name];
    const stamp = join(home, 'build', `.${name}`);
    const sources = digest(from.flatMap((path) => describe(join(home, path))).join('\n'));
    if (existsSync(join(home, to)) && read(stamp) === sources) continue;
    console.log(`Construiesc: ${name}…`);
    run(...command);
    mkdirSync(dirname(stamp), { recursive: true });
    writeFileSync(stamp, sources);
  }
}

/** The settings of a new checkout: an SQLite file, and a secret of its own. What somebody has written there stays. */
export function writeFirstSettings(folder = home) {
  const file = join(folder, '.env');
  const written = read(file) ?? '';
  const { JWT_SECRET, PORT = '3000', ...settings } = { ...parseEnv(written), ...process.env };
  if (existsSync(file) && JWT_SECRET) return;
  const lines = [`JWT_SECRET=${randomBytes(48).toString('base64url')}`, ''];
  if (!settings.APP_URL) lines.unshift(`APP_URL=http://localhost:${PORT}`);
  const namesDatabase = /^\s*DB_/m.test(written);
  if (!namesDatabase) lines.unshift('DB_TYPE=sqlite');
  const separator = written === '' || written.endsWith('\n') ? '' : '\n';
  writeFileSync(file, written + separator + lines.join('\n'), { mode: 0o600 });
  chmodSync(file, 0o600);
  console.log(`Am scris .env (${namesDatabase ? '' : 'bază de date SQLite, '}secret nou).`);
}

/** Runs a command to its end; its failure ends this program with its code. */
export function run(command, parameters, options = {}) {
  try {
    execFileSync(command, parameters, { cwd: home, stdio: 'inherit', shell: windows, ...options });
  } catch (error) {
    if (typeof error.status === 'number') process.exit(error.status || 1);
    throw error;
  }
}

/** Starts a command that goes on beside this one. */
export function start(command, parameters, options = {}) {
  return spawn(command, parameters, { cwd: home, stdio: 'inherit', shell: windows, ...options });
}

function describe(path) {
  const status = statSync(path, { throwIfNoEntry: false });
  if (!status) return [];
  if (!status.isDirectory()) return [`${path} ${digest(readFileSync(path))}`];
  return readdirSync(path)
    .filter((name) => name !== 'dist' && name !== 'node_modules')
    .sort()
    .flatMap((name) => describe(join(path, name)));
}

function read(path) {
  return existsSync(path) ? readFileSync(path, 'utf8') : null;
}

function digest(content) {
  return createHash('sha256').update(content).digest('hex');
}
