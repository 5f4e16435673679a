import { randomUUID } from 'node:crypto';
import { createWriteStream, existsSync } from 'node:fs';
import {
  copyFile,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  rm,
  rmdir,
  stat,
  writeFile,
  type FileHandle,
} from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { hostname } from 'node:os';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { Transform } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { crc32, deflateRawSync } from 'node:zlib';
import { openPromise, type Entry, type ZipFile } from 'yauzl';
import { zipArchive, type ZipEntry } from '../server/base/documents/zip.ts';
import { codeOf, knownCause, messageOf, plainMessage } from '../server/utils/errors.ts';
import type { DataFolder } from './dataFolder.ts';
import { startBeside } from './serverProcess.ts';
import type { Shell } from './shell.ts';

export interface BackupManifest {
  app: 'Corvanta';
  version: string;
  createdAt: string;
  platform: string;
  hostname: string;
}

type Failed = { ok: false; canceled: true } | { ok: false; error: string };
export type BackupAnswer = { ok: true; filePath: string } | Failed;
export type RestoreAnswer = { ok: true; manifest: BackupManifest; safetyDir: string } | Failed;

const canceled = { ok: false, canceled: true } as const;

/** Saves the database and all files into one archive, while the server goes on working. */
export async function createBackup(folder: DataFolder, version: string, shell: Shell): Promise<BackupAnswer> {
  if (existsSync(folder.unfinishedRestore)) {
    return { ok: false, error: `O restaurare nu s-a încheiat, deci datele nu sunt întregi. ${halfRestored}` };
  }
  const now = new Date().toISOString();
  const manifest: BackupManifest = {
    app: 'Corvanta',
    version,
    createdAt: now,
    platform: process.platform,
    hostname: hostname(),
  };
  const name = `corvanta-backup-${now.replace(/[:.]/g, '-').slice(0, 19)}.zip`;
  const path = `/${randomUUID()}`;
  let failure: unknown = null;
  // The window saves what an address delivers; this one nobody else knows, and it lives as long as the transfer.
  const server = createServer((request, response) => {
    if (request.url !== path) return void response.writeHead(404).end();
    response.setHeader('Content-Type', 'application/zip');
    response.setHeader('Content-Disposition', `attachment; filename="${name}"`);
    pipeline(zipArchive(entriesOf(folder, manifest), 1), response).catch((error: unknown) => {
      // A cancelled dialog ends the transfer too.
      if (codeOf(error) !== 'ERR_STREAM_PREMATURE_CLOSE') failure = error;
    });
  });
  try {
    await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
    const { port } = server.address() as AddressInfo;
    const filePath = await shell.save(`http://127.0.0.1:${port}${path}`);
    if (failure) throw failure;
    return filePath ? { ok: true, filePath } : canceled;
  } catch (error) {
    console.error('[Backup]', messageOf(error));
    return { ok: false, error: plainMessage(error) };
  } finally {
    server.close();
    server.closeAllConnections();
  }
}

/** The manifest comes first, so that the user is asked at once where to save. */
async function* entriesOf(folder: DataFolder, manifest: BackupManifest): AsyncGenerator<ZipEntry> {
  yield { name: 'manifest.json', content: JSON.stringify(manifest, null, 2) };
  try {
    await copyDatabase(folder);
    yield { name: 'data/kelvaro.db', content: (await open(folder.databaseCopy)).createReadStream() };
  } finally {
    await rm(folder.databaseCopy, { force: true });
  }
  for await (const file of filesBelow(folder.uploads)) {
    // An import clears its files away when it is done.
    const handle = await open(file).catch(unlessMissing);
    const name = `uploads/${relative(folder.uploads, file).split(sep).join('/')}`;
    if (handle)
      yield { name, isPacked: await isPacked(handle), content: handle.createReadStream({ start: 0 }) };
  }
}

/** E-invoices are archives themselves: packing them once more takes far longer and saves nothing. */
async function isPacked(file: FileHandle): Promise<boolean> {
  const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(65_536), position: 0 });
  return deflateRawSync(buffer.subarray(0, bytesRead), { level: 1 }).length > bytesRead * 0.95;
}

/** As it stands at one moment, whatever the server writes meanwhile. */
async function copyDatabase({ database, databaseCopy }: DataFolder): Promise<void> {
  await rm(databaseCopy, { force: true });
  await new Promise<void>((done, reject) => {
    const copying = startBeside('database-copy', { stdio: ['ignore', 'ignore', 'ignore', 'ipc'] }, [
      database,
      databaseCopy,
    ]);
    copying.once('message', (reason) =>
      reject(new Error(`Baza de date nu a putut fi copiată: ${String(reason)}`)),
    );
    copying.once('error', reject);
    copying.once('exit', (code) =>
      code === 0 ? done() : reject(new Error('Baza de date nu a putut fi copiată.')),
    );
  });
}

/** In bytes. */
export async function sizeOfFolder(folder: string): Promise<number> {
  let size = 0;
  for await (const file of filesBelow(folder)) size += (await stat(file)).size;
  return size;
}

async function* filesBelow(folder: string): AsyncGenerator<string> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* filesBelow(path);
    else if (entry.isFile()) yield path;
  }
}

/** What a restore needs of the running program. */
interface RestoredProgram {
  folder: DataFolder;
  shell: Shell;
  stopServer: () => Promise<void>;
  startServer: () => Promise<unknown>;
  /** Takes the sign-in out of the window; the returned function gives it back where it still belongs. */
  suspendSignIn: () => Promise<(isSameData: boolean) => Promise<void>>;
}

/** Replaces all data by those of an archive. What was there stays in a safety folder, and comes back on a failure. */
export async function restoreBackup(program: RestoredProgram): Promise<RestoreAnswer> {
  const { folder, shell } = program;
  const archive = await shell.chooseFile('.zip');
  if (!archive) return canceled;
  let manifest: BackupManifest;
  try {
    manifest = await readManifest(archive);
  } catch (error) {
    return { ok: false, error: `Arhivă invalidă: ${messageOf(error)}` };
  }
  const { version = '?', hostname = '?' } = manifest;
  const isWanted = await shell.ask({
    title: 'Confirmare restaurare',
    message: 'Restaurarea va înlocui complet datele existente.',
    detail:
      `Backup creat: ${localTime(manifest.createdAt)}\nVersiune: ${version}\nDe pe: ${hostname}\n\n` +
      'Datele actuale (firme, importuri, fișiere) vor fi suprascrise. Această acțiune nu poate fi anulată. Continui?',
    action: 'Restaurează',
  });
  if (!isWanted) return canceled;

  const resumeSignIn = await program.suspendSignIn();
  await program.stopServer();
  const safetyDir = join(folder.path, `pre-restore-${Date.now()}`);
  try {
    // Another try must not take half of the data for the present ones.
    await undoRestore(folder);
    await replaceData(folder, archive, safetyDir);
  } catch (error) {
    console.error('[Restore]', messageOf(error));
    // On half of the data nobody may work: the next start puts back the rest first.
    if (existsSync(folder.unfinishedRestore)) {
      await resumeSignIn(true);
      return { ok: false, error: `${plainMessage(error)} ${halfRestored}` };
    }
    await program.startServer().catch((failure: unknown) => console.error('[Restore]', messageOf(failure)));
    await resumeSignIn(true);
    return { ok: false, error: plainMessage(error) };
  }
  try {
    await program.startServer();
  } catch (error) {
    // Whose account the restored data have under that number, nobody can tell now: the sign-in stays out.
    return {
      ok: false,
      error: `Restaurarea a reușit, dar serverul nu a putut fi pornit: ${plainMessage(error)}`,
    };
  }
  await resumeSignIn(false);
  await shell.reload().catch((error: unknown) => console.error('[Restore]', messageOf(error)));
  return { ok: true, manifest, safetyDir };
}

/** "31.12.2026, 08:03", as the clock of this computer has it. */
function localTime(text: string | undefined): string {
  const moment = new Date(text ?? '');
  if (Number.isNaN(moment.getTime())) return '?';
  return moment.toLocaleString('ro-RO', {
    day: '2-digit',
    month: '2-digit',
    year: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  });
}

async function readManifest(archive: string): Promise<BackupManifest> {
  for await (const { zip, entry, name } of entriesIn(archive)) {
    if (name !== 'manifest.json') continue;
    const manifest = JSON.parse(await text(await zip.openReadStreamPromise(entry))) as BackupManifest | null;
    if (manifest?.app !== 'Corvanta') throw new Error('Fișier backup invalid (manifest necunoscut)');
    return manifest;
  }
  throw new Error('manifest.json lipsă');
}

/** Moves the present data into the safety folder and unpacks the archive; a failure moves them back. */
async function replaceData(folder: DataFolder, archive: string, safetyDir: string): Promise<void> {
  const { uploads } = folder;
  const moved = dataOf(folder).filter((path) => existsSync(path));
  await noteRestore(folder, { safetyDir: basename(safetyDir), moved: moved.map((path) => basename(path)) });
  try {
    await mkdir(safetyDir, { mode: 0o700 });
    for (const path of moved) await rename(path, join(safetyDir, basename(path)));
    await mkdir(uploads, { mode: 0o700 });
    if (!(await unpack(archive, folder))) {
      for (const path of moved.filter((one) => one !== uploads)) {
        await copyFile(join(safetyDir, basename(path)), path);
      }
    }
  } catch (error) {
    await undoRestore(folder);
    throw error;
  }
  await rm(folder.unfinishedRestore);
}

const halfRestored =
  'Închideți programul și porniți-l din nou: datele dinainte de restaurare se pun atunci la loc.';

/** A write-ahead log belongs to the database beside which it was written, and to no other. */
const dataOf = ({ database, uploads }: DataFolder) => [
  database,
  `${database}-wal`,
  `${database}-shm`,
  uploads,
];

interface UnfinishedRestore {
  /** The names of the safety folder, and of all that was there to be moved into it. */
  safetyDir: string;
  moved: string[];
}

/** Whole on the disk before anything moves: without it nobody could tell half a restore from a whole one. */
async function noteRestore({ unfinishedRestore }: DataFolder, restore: UnfinishedRestore): Promise<void> {
  await writeFile(`${unfinishedRestore}.new`, JSON.stringify(restore), { flush: true });
  await rename(`${unfinishedRestore}.new`, unfinishedRestore);
}

/** Puts back what a restore that did not come to its end has moved away; answers whether there was one. */
export async function undoRestore(folder: DataFolder): Promise<boolean> {
  if (!existsSync(folder.unfinishedRestore)) return false;
  const text = await readFile(folder.unfinishedRestore, 'utf8');
  const { safetyDir, moved } = JSON.parse(text) as UnfinishedRestore;
  for (const path of dataOf(folder)) {
    const kept = join(folder.path, safetyDir, basename(path));
    const wasThere = moved.includes(basename(path));
    // Not moved yet, or put back already.
    if (wasThere && !existsSync(kept)) continue;
    await rm(path, { recursive: true, force: true, maxRetries: 5 });
    if (wasThere) await rename(kept, path);
  }
  // What somebody else has put there, such as the system that showed it, is no reason to do without the data.
  await rmdir(join(folder.path, safetyDir)).catch(() => undefined);
  await rm(folder.unfinishedRestore);
  return true;
}

function unlessMissing(error: unknown): void {
  if (codeOf(error) !== 'ENOENT') throw error;
}

/** Whether the archive held a database. */
async function unpack(archive: string, { database, uploads }: DataFolder): Promise<boolean> {
  let hasDatabase = false;
  for await (const { zip, entry, name } of entriesIn(archive)) {
    const isDatabase = name === 'data/kelvaro.db';
    if (name.endsWith('/') || !(isDatabase || name.startsWith('uploads/'))) continue;
    const target = isDatabase ? database : resolve(uploads, name.slice('uploads/'.length));
    if (!isDatabase && !target.startsWith(uploads + sep)) continue;
    await mkdir(dirname(target), { recursive: true, mode: 0o700 });
    await unpackEntry(zip, entry, target, isDatabase).catch((error: unknown) => {
      throw new Error(knownCause(error) ?? `Arhiva este deteriorată: ${name}`);
    });
    hasDatabase ||= isDatabase;
  }
  return hasDatabase;
}

async function unpackEntry(zip: ZipFile, entry: Entry, target: string, flush: boolean): Promise<void> {
  let sum = 0;
  const summed = new Transform({
    transform(piece: Buffer, _encoding, done) {
      sum = crc32(piece, sum);
      done(null, piece);
    },
  });
  const file = createWriteStream(target, { mode: 0o600, flush });
  await pipeline(await zip.openReadStreamPromise(entry), summed, file);
  if (sum !== entry.crc32) throw new Error('The sum is another');
}

/** Names come as they stand, for some archivers write backslashes; where each may go is for the caller to check. */
async function* entriesIn(archive: string): AsyncGenerator<{ zip: ZipFile; entry: Entry; name: string }> {
  const zip = await openPromise(archive, { autoClose: false, decodeStrings: false });
  try {
    for await (const entry of zip.eachEntry()) {
      yield { zip, entry, name: String(entry.fileName).replaceAll('\\', '/') };
    }
  } finally {
    zip.close();
  }
}
