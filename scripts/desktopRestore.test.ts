import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createWriteStream, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { beforeAll, expect, it, vi } from 'vitest';
import { createBackup, restoreBackup, undoRestore } from '../desktop/backup.ts';
import { openDataFolder } from '../desktop/dataFolder.ts';
import type { Shell } from '../desktop/shell.ts';
import { zipArchive } from '../server/base/documents/zip.ts';
import { testFolder } from '../test/setup/environment.ts';
import { held } from '../test/setup/heldFolder.ts';

vi.mock('node:fs/promises', async (original) =>
  (await import('../test/setup/heldFolder.ts')).withHeldFolder(original),
);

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

it('nobody works on half of the data: neither the server, nor another restore, nor a back-up', async () => {
  const folder = openDataFolder(join(testFolder, 'half'));
  writeFileSync(folder.database, 'old');
  writeFileSync(join(folder.uploads, 'old.zip'), 'old');
  const [small, damaged] = ['small', 'damaged'].map((name) => join(testFolder, `${name}.zip`)) as [
    string,
    string,
  ];
  const entries = [
    { name: 'manifest.json', content: '{"app":"Corvanta"}' },
    { name: 'data/kelvaro.db', content: 'new', isPacked: true },
  ];
  await pipeline(zipArchive(entries), createWriteStream(small));
  writeFileSync(damaged, readFileSync(small, 'latin1').replace('new', 'old'), 'latin1');

  const startServer = vi.fn(async () => {});
  const save = vi.fn(async () => '');
  const restore = (file: string) => {
    const shell = { chooseFile: async () => file, ask: async () => true, reload: async () => {}, save };
    const done = async () => {};
    return restoreBackup({
      folder,
      shell: shell as unknown as Shell,
      stopServer: done,
      startServer,
      suspendSignIn: async () => done,
    });
  };
  held.path = folder.uploads;
  const toldWhatHelps = {
    ok: false,
    error: expect.stringContaining('Închideți programul și porniți-l din nou'),
  };
  expect(await restore(damaged)).toEqual(toldWhatHelps);
  expect(await restore(small)).toEqual(toldWhatHelps);
  expect(await createBackup(folder, '1', { save } as unknown as Shell)).toEqual(toldWhatHelps);
  await expect(undoRestore(folder)).rejects.toThrow('busy');
  expect(startServer).not.toHaveBeenCalled();
  expect(save).not.toHaveBeenCalled();

  // The system leaves files of its own wherever somebody looks.
  const kept = readdirSync(folder.path).filter((name) => name.startsWith('pre-restore-'));
  expect(kept).toHaveLength(1);
  writeFileSync(join(folder.path, kept[0]!, '.DS_Store'), '');
  held.path = '';
  expect(await undoRestore(folder)).toBe(true);
  expect(readFileSync(folder.database, 'utf8')).toBe('old');
  expect(readdirSync(folder.uploads)).toEqual(['old.zip']);
  expect(await restore(small)).toMatchObject({ ok: true });
  expect(startServer).toHaveBeenCalledOnce();
});
