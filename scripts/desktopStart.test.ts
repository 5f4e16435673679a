/*
 * Starts the desktop program where it can find no browser, and checks that it ends with code 1
 * after showing a message that names what it needs.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { testFolder } from '../test/setup/environment.ts';

it('says what is missing where no browser is installed', async () => {
  const programs = join(testFolder, 'bin');
  const shown = join(testFolder, 'shown');
  mkdirSync(programs);
  // The system's message box.
  writeFileSync(join(programs, 'zenity'), `#!/bin/sh\necho "$@" > '${shown}'\n`, { mode: 0o755 });
  const main = join(import.meta.dirname, '../desktop/main.ts');
  const env = { PATH: programs, XDG_DATA_HOME: testFolder, HOME: testFolder };
  const code = await new Promise((ended) => {
    execFile(process.execPath, ['--import', 'tsx', main], { env }).once('exit', ended);
  });
  expect(code).toBe(1);
  expect(readFileSync(shown, 'utf8')).toContain('Corvanta are nevoie de Microsoft Edge');
});
