/*
 * Restores a small back-up over old data and checks that an interruption or a refusal leaves that
 * old data recoverable. The first test runs the restore in a child process that kills itself at a
 * chosen file operation, then undoes it from here. The second stays in this process, where `held`
 * makes the uploads folder refuse to move, and checks what restore, back-up and undo answer
 * meanwhile. Both read the archive that `beforeAll` writes or smaller ones of their own, and each
 * works in a fresh data folder.
 */
import { spawnSync } from 'node:child_process';
import { createWriteStream, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { beforeAll, expect, it, vi } from 'vitest';
import { createBackup, restoreBackup, undoRestore } from '../desktop/backup.ts';
import { openDataFolder } from '../desktop/dataFolder.ts';
import type { Shell } from '../desktop/shell.ts';
import { zipArchive } from '../server/base/documents/zip.ts';
import { testFolder } from '../test/setup/environment.ts';
import { held } from '../test/setup/heldFolder.ts';

// This replaces the module only in the test's own process; the child of the first test loads the
// real one and patches it itself.
vi.mock('node:fs/promises', async (original) =>
  (await import('../test/setup/heldFolder.ts')).withHeldFolder(original),
);

const archive = join(testFolder, 'backup.zip');

beforeAll(async () => {
  // Three uploads give the restore several steps to be killed between, so that some new files can
  // be in place and others not.
  const files = ['1.xml', '2.xml', '3.xml'].map((name) => ({ name: `uploads/${name}`, content: 'new' }));
  const entries = [
    { name: 'manifest.json', content: '{"app":"Corvanta"}' },
    { name: 'data/kelvaro.db', content: 'new' },
    ...files,
  ];
  await pipeline(zipArchive(entries), createWriteStream(archive));
});

/** Every case has a folder of its own. */
const newFolder = () => openDataFolder(mkdtempSync(join(testFolder, 'data-')));

/** The program as far as a restore needs it, whose user always agrees; it is killed instead of the given step. */
const restoring = `
  const [archive, path, step, time] = process.argv.slice(1);
  const { default: files } = await import('node:fs/promises');
  const { [step]: real } = files;
  let times = 0;
  files[step] = (...given) => {
    times += 1;
    return times < Number(time) ? real(...given) : process.kill(process.pid, 'SIGKILL');
  };
  (await import('node:module')).syncBuiltinESMExports();

  const { restoreBackup } = await import('${join(import.meta.dirname, '../desktop/backup.ts')}');
  const { openDataFolder } = await import('${join(import.meta.dirname, '../desktop/dataFolder.ts')}');
  const done = async () => {};
  const shell = { chooseFile: async () => archive, ask: async () => true, reload: done };
  const folder = openDataFolder(path);
  await restoreBackup({ folder, shell, stopServer: done, startServer: done, suspendSignIn: async () => done });`;

// The number says which call of the step is replaced by the kill. With `rename` and 2, the first
// call goes through, as 1 < 2, and the second ends the process before anything is renamed.
it.each([
  ['before anything has moved', 'rename', 2],
  ['between the database and its log', 'rename', 3],
  ['when all has moved', 'mkdir', 2],
  ['amid the new files', 'mkdir', 5],
  ['just before its end', 'rm', 1],
])('a restore that is killed %s costs nothing', async (_when, step, time) => {
  const folder = newFolder();
  // The log beside the database and a file in a subfolder make the old state more than one file,
  // so an undo that brought back only a part would show.
  writeFileSync(folder.database, 'old');
  writeFileSync(`${folder.database}-wal`, 'log');
  mkdirSync(join(folder.uploads, 'efactura'));
  writeFileSync(join(folder.uploads, 'efactura', 'old.zip'), 'old');

  // With `-e` there is no script path in `process.argv`, so the script's `slice(1)` begins at the
  // archive. tsx is loaded for the `.ts` modules that it imports.
  const program = ['--import', 'tsx', '--input-type=module', '-e', restoring];
  const { signal } = spawnSync(process.execPath, [...program, archive, folder.path, step, String(time)], {
    stdio: 'inherit',
  });
  // If the step were called fewer times than the table says, the restore would end normally, the
  // signal would be null, and the case would fail instead of testing nothing.
  expect(signal).toBe('SIGKILL');

  expect(await undoRestore(folder)).toBe(true);
  expect(readFileSync(folder.database, 'utf8')).toBe('old');
  expect(readFileSync(`${folder.database}-wal`, 'utf8')).toBe('log');
  // The exact list also proves that no new upload, such as `1.xml`, stayed among the old ones.
  expect(readdirSync(folder.uploads, { recursive: true })).toEqual(['efactura', 'efactura/old.zip']);
  expect(readdirSync(folder.path).filter((name) => /^(pre-)?restore/.test(name))).toEqual([]);
  // The first undo used up what the restore had left, so a second finds nothing to do and must say
  // so.
  expect(await undoRestore(folder)).toBe(false);
});

it('nobody works on half of the data: neither the server, nor another restore, nor a back-up', async () => {
  const folder = newFolder();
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
  // As latin1 each byte is one character, so the archive survives the round trip. The replacement
  // has the same length and leaves the offsets right, while the recorded checksum still belongs to
  // `new`.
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
  // From here until the path is emptied, the uploads folder is held, and the calls below share the
  // state that the first refused restore leaves behind.
  held.path = folder.uploads;
  const toldWhatHelps = {
    ok: false,
    error: expect.stringContaining('Închideți programul și porniți-l din nou'),
  };
  expect(await restore(damaged)).toEqual(toldWhatHelps);
  expect(await restore(small)).toEqual(toldWhatHelps);
  expect(await createBackup(folder, '1', { save } as unknown as Shell)).toEqual(toldWhatHelps);
  await expect(undoRestore(folder)).rejects.toThrow('busy');
  // Had the server been started after a refusal, it would have worked on data of which a part was
  // set aside.
  expect(startServer).not.toHaveBeenCalled();
  expect(save).not.toHaveBeenCalled();

  // The system leaves files of its own wherever somebody looks.
  const kept = readdirSync(folder.path).filter((name) => name.startsWith('pre-restore-'));
  // One folder after two attempts: the second restore did not set the half-moved data aside again.
  expect(kept).toHaveLength(1);
  // A foreign file among what was set aside must not keep the undo from finishing.
  writeFileSync(join(folder.path, kept[0]!, '.DS_Store'), '');
  held.path = '';
  expect(await undoRestore(folder)).toBe(true);
  expect(readFileSync(folder.database, 'utf8')).toBe('old');
  expect(readdirSync(folder.uploads)).toEqual(['old.zip']);
  expect(await restore(small)).toMatchObject({ ok: true });
  // The only start belongs to the last restore, the one that succeeded.
  expect(startServer).toHaveBeenCalledOnce();
});
