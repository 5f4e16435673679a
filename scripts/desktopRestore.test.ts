import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createWriteStream, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { beforeAll, expect, it } from 'vitest';
import { undoRestore } from '../desktop/backup.ts';
import { openDataFolder } from '../desktop/dataFolder.ts';
import { zipArchive } from '../server/base/documents/zip.ts';
import { testFolder } from '../test/setup/environment.ts';

const archive = join(testFolder, 'backup.zip');
const newFiles = Array.from({ length: 1000 }, (_, place) => `${place}.xml`);

beforeAll(async () => {
  const content = Buffer.alloc(20_000, 'new');
  const entries = [
    { name: 'manifest.json', content: '{"app":"Corvanta"}' },
    { name: 'data/kelvaro.db', content },
    ...newFiles.map((name) => ({ name: `uploads/${name}`, content })),
  ];
  await pipeline(zipArchive(entries), createWriteStream(archive));
});

/** The program as far as a restore needs it, whose user always agrees. */
const restoring = `
  const { restoreBackup } = await import('${join(import.meta.dirname, '../desktop/backup.ts')}');
  const { openDataFolder } = await import('${join(import.meta.dirname, '../desktop/dataFolder.ts')}');
  const done = async () => {};
  const shell = { chooseFile: async () => process.argv[1], ask: async () => true, reload: done };
  const folder = openDataFolder(process.argv[2]);
  await restoreBackup({ folder, shell, stopServer: done, startServer: done, suspendSignIn: async () => done });`;

it.each([0, 10, 40])('a restore that is killed after %i ms costs nothing', async (patience) => {
  const folder = openDataFolder(join(testFolder, `killed-${patience}`));
  writeFileSync(folder.database, 'old');
  writeFileSync(`${folder.database}-wal`, 'log');
  mkdirSync(join(folder.uploads, 'efactura'));
  writeFileSync(join(folder.uploads, 'efactura', 'old.zip'), 'old');

  const parameters = ['--import', 'tsx', '--input-type=module', '-e', restoring, archive, folder.path];
  const program = spawn(process.execPath, parameters, { stdio: 'inherit' });
  const ended = once(program, 'exit');
  while (!existsSync(folder.unfinishedRestore)) await delay(1);
  await delay(patience);
  program.kill('SIGKILL');
  await ended;

  expect(await undoRestore(folder)).toBe(true);
  expect(readFileSync(folder.database, 'utf8')).toBe('old');
  expect(readFileSync(`${folder.database}-wal`, 'utf8')).toBe('log');
  expect(readdirSync(folder.uploads, { recursive: true })).toEqual(['efactura', 'efactura/old.zip']);
  expect(readdirSync(folder.path).filter((name) => /^(pre-)?restore/.test(name))).toEqual([]);
  expect(await undoRestore(folder)).toBe(false);
});
