import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, open, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  OnrcDataFile,
  OnrcImportJob,
  OnrcImportState,
} from '../../../../contract/tradeRegisterAdmin.ts';
import { settings } from '../../../config/settings.ts';
import { isoTime } from '../../../utils/clock.ts';
import { codeOf } from '../../../utils/errors.ts';
import { Refusal } from '../../../utils/refusal.ts';

/**
 * The monthly load: each month's files lie in a folder of their own, a script loads them in a process that outlives
 * the server, and its log tells how far it is.
 */
export const EXPECTED_FILES = [
  '5nomenclator_stari_firma.csv',
  'n_caen.csv',
  'n_versiune_caen.csv',
  'od_firme.csv',
  'od_stare_firma.csv',
  'od_reprezentanti_legali.csv',
  'od_reprezentanti_if.csv',
  'od_caen_autorizat.csv',
  'od_sucursale_alte_state_membre.csv',
] as const;

const importJobs = new Map<string, OnrcImportJob>();

export const validDataExport = (label: string): boolean => /^\d{4}\.\d{2}$/.test(label);

const folderOf = (label: string) => join(settings.onrc.dataBase, label);

export async function listFiles(label: string): Promise<OnrcDataFile[]> {
  const names = await namesIn(label);
  return Promise.all(
    names
      .filter((name) => /\.csv$/i.test(name))
      .map(async (name) => {
        const { size, mtime } = await stat(join(folderOf(label), name));
        return { name, size, mtime: isoTime(mtime) };
      }),
  );
}

/** A file that has come whole takes its place, under the name that the script looks for. */
export async function keepFile(
  label: string,
  path: string,
  name: string,
): Promise<{ name: string; path: string }> {
  const stored = { name: storedName(name), path: join(folderOf(label), storedName(name)) };
  await mkdir(folderOf(label), { recursive: true });
  await rename(path, stored.path);
  return stored;
}

/** The last part of whatever the client calls it. */
export const storedName = (name: string): string => name.split(/[/\\]/).at(-1)?.toLowerCase() ?? '';

export async function removeFile(label: string, name: string): Promise<void> {
  const path = join(folderOf(label), name);
  const found = await stat(path).catch(() => null);
  if (!found?.isFile()) throw new Refusal(404, 'Nu există');
  await rm(path);
}

export async function startImport(label: string): Promise<{ id: string; logPath: string }> {
  const { loadPassword, script, dataBase, host, port, name } = settings.onrc;
  if (!existsSync(folderOf(label))) throw new Refusal(400, 'Nu există directorul cu fișiere');
  if (loadPassword === null) throw new Refusal(500, 'ONRC_MYSQL_PASS nu este configurat în .env');
  if (!existsSync(script)) throw new Refusal(500, `Scriptul ${script} nu există`);
  const present = await namesIn(label);
  const missing = EXPECTED_FILES.filter((file) => !present.includes(file));
  if (missing.length > 0) throw new Refusal(400, `Lipsesc fișiere: ${missing.join(', ')}`);
  if ([...importJobs.values()].some((job) => job.status === 'running' && isAlive(job.pid))) {
    throw new Refusal(409, 'Un import ONRC rulează deja.');
  }

  const id = `imp_${Date.now()}`;
  const logPath = join(dataBase, `import_${id}.log`);
  // Taken before anything is awaited: a second request meets a running load.
  const job: OnrcImportJob = {
    logPath,
    startedAt: isoTime(),
    status: 'running',
    dataExport: label,
    pid: process.pid,
  };
  importJobs.set(id, job);
  try {
    const log = await open(logPath, 'w');
    try {
      // It loads where the application reads, unless the environment says otherwise.
      const place = { MYSQL_HOST: host, MYSQL_TCP_PORT: String(port), ONRC_DB: name };
      const load = spawn('bash', [script, folderOf(label)], {
        detached: true,
        stdio: ['ignore', log.fd, log.fd],
        env: { ...place, ...process.env, MYSQL_PASS: loadPassword },
      });
      await new Promise((resolve, reject) => load.once('spawn', resolve).once('error', reject));
      load.unref();
      job.pid = load.pid ?? 0;
    } finally {
      await log.close();
    }
  } catch (error) {
    importJobs.delete(id);
    throw error;
  }
  return { id, logPath };
}

/** `whenLoaded` is called by the first to hear that the load has ended well. */
export async function importState(id: string, whenLoaded?: () => void): Promise<OnrcImportState> {
  const job = importJobs.get(id);
  if (!job) throw new Refusal(404, 'Job inexistent');
  // The process first: what it wrote last is then in the log.
  const alive = isAlive(job.pid);
  const log = await readFile(job.logPath, 'utf8').catch(() => '');
  if (job.status === 'running') {
    if (log.includes('Import COMPLET')) {
      job.status = 'completed';
      job.partnerCheckTriggered = true;
      whenLoaded?.();
    } else if (!alive) job.status = 'failed';
  }
  return { ...job, log };
}

async function namesIn(label: string): Promise<string[]> {
  try {
    return await readdir(folderOf(label));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return [];
    throw error;
  }
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return codeOf(error) === 'EPERM';
  }
}
