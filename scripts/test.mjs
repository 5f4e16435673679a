// Everything that must hold: types, lint, server tests on both back ends, browser tests.
// Arguments go to the test runner: `npm test -- server/services` runs the tests below that folder only.
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { build, home, installPackages, run } from './workshop.mjs';

const some = process.argv.slice(2);
process.chdir(home);
installPackages();
installTools();
build(['brand']);
if (some.length === 0) await readSources();
const runner = ['node_modules/vitest/vitest.mjs', 'run'];
if (process.env.CI === 'true') runTwice();
else run('node', [...runner, ...some]);

/**
 * A build does not fall to one bad moment of a busy machine. Many a test needs the database as its file begins, so
 * files in which something failed run once more, one at a time; whoever fails again has failed.
 */
function runTwice() {
  const list = join(home, 'build', 'failed-tests.json');
  rmSync(list, { force: true });
  const env = { ...process.env, FAILED_FILES: list };
  const { status } = spawnSync('node', [...runner, ...some], { stdio: 'inherit', env });
  if (status === 0) return;
  const failed = existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')) : [];
  // More than a few have a fault in common.
  if (failed.length === 0 || failed.length > 10) process.exit(status ?? 1);
  const names = failed.join('\n');
  console.log(`\nOnce more, one file at a time:\n${names}`);
  run('node', [...runner, '--maxWorkers', '1', ...failed]);
  console.log(`\nAll others passed at once; these only on a second try:\n${names}`);
}

/** Types, lint and formatting, side by side; what each has to say comes in one piece. */
async function readSources() {
  const readers = [
    ['typescript/bin/tsc', '-p', 'tsconfig.json', '--noEmit'],
    ['vue-tsc/bin/vue-tsc.js', '-p', 'client/tsconfig.json', '--noEmit'],
    ['eslint/bin/eslint.js', '.'],
    ['prettier/bin/prettier.cjs', '--check', '--log-level', 'warn', '.'],
  ];
  const ends = readers.map(([program, ...parameters]) => {
    const reader = spawn('node', [`node_modules/${program}`, ...parameters]);
    const said = [];
    for (const stream of [reader.stdout, reader.stderr]) stream.on('data', (piece) => said.push(piece));
    return new Promise((resolve) => {
      reader.on('close', (code) => {
        process.stdout.write(Buffer.concat(said));
        resolve(code);
      });
    });
  });
  if ((await Promise.all(ends)).some((code) => code !== 0)) process.exit(1);
}

/** Programs that the tests start, and the Debian packages that hold them. */
function installTools() {
  const tools = {
    'mariadb-server': () => onPath('mariadbd') || existsSync('/usr/sbin/mariadbd'),
    'nginx-light': () => onPath('nginx') || existsSync('/usr/sbin/nginx'),
    chromium: () => onPath('chromium'),
    xvfb: () => onPath('Xvfb'),
    'poppler-utils': () => onPath('pdftoppm'),
    'php-cli': () => onPath('php'),
    'php-curl': () => runs('php', '-r', 'exit(function_exists("curl_init") ? 0 : 1);'),
    'fonts-noto-color-emoji': () => existsSync('/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf'),
  };
  const missing = () => Object.keys(tools).filter((name) => !tools[name]());
  if (missing().length === 0) return;
  if (onPath('apt-get') && process.getuid?.() === 0) {
    const options = {
      stdio: ['ignore', 'inherit', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    };
    run('apt-get', ['update', '-qq'], options);
    run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...missing()], options);
  }
  if (missing().length > 0) {
    console.error(
      `Testele au nevoie de: ${missing().join(', ')}\n  sudo apt-get install ${missing().join(' ')}`,
    );
    process.exit(1);
  }
}

function onPath(program) {
  return runs('which', program);
}

function runs(program, ...values) {
  try {
    execFileSync(program, values, { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}
