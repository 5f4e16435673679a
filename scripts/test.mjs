// Everything that must hold: types, lint, server tests on both back ends, browser tests.
// Arguments go to the test runner: `npm test -- server/services` runs the tests below that folder only.
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { build, home, installPackages, run } from './workshop.mjs';

const some = process.argv.slice(2);
process.chdir(home);
installPackages();
installTools();
build(['brand']);
if (some.length === 0) {
  run('npm', ['run', '--silent', 'typecheck']);
  run('npm', ['run', '--silent', 'lint']);
}
run('node', ['node_modules/vitest/vitest.mjs', 'run', ...some]);

/** Programs that the tests start, and the Debian packages that hold them. */
function installTools() {
  const tools = {
    'mariadb-server': () => onPath('mariadbd') || existsSync('/usr/sbin/mariadbd'),
    chromium: () => onPath('chromium'),
    'poppler-utils': () => onPath('pdftoppm'),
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
  try {
    execFileSync('which', [program], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}
