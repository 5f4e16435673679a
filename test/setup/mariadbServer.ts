import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, rmSync, statfsSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import mysql from 'mysql2/promise';
import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    mariadbPort: number;
  }
}

/** A MariaDB server of the tests' own, on a free port and in a folder that goes with it. */
export default async function startMariadb(project: Pick<TestProject, 'provide'>) {
  const folder = ownFolder();
  const user = userInfo().username;
  execFileSync(
    'mariadb-install-db',
    [
      '--no-defaults',
      `--datadir=${folder}/data`,
      // It, too, starts a server for a moment, which clears the temporary tables of all that share its folder.
      `--tmpdir=${folder}`,
      `--user=${user}`,
      '--auth-root-authentication-method=normal',
      '--skip-test-db',
    ],
    { stdio: 'ignore' },
  );
  const { server, port } = await serve(folder, user);
  project.provide('mariadbPort', port);
  // Whoever ends a whole run at once ends this server, too, before it is stopped here.
  const ended = new Promise((resolve) => server.once('exit', resolve));

  return async () => {
    server.kill('SIGKILL');
    await ended;
    rmSync(folder, { recursive: true, force: true });
  };
}

/** Others take ports too: a server that finds its own taken ends, and another one tries the next. */
async function serve(folder: string, user: string) {
  for (let attempt = 1; ; attempt += 1) {
    const port = await freePort();
    const server = spawn(
      'mariadbd',
      [
        '--no-defaults',
        `--datadir=${folder}/data`,
        // A starting server clears the temporary tables of all that share its folder.
        `--tmpdir=${folder}`,
        `--socket=${folder}/socket`,
        `--port=${port}`,
        `--user=${user}`,
        '--bind-address=127.0.0.1',
        // Its data need not outlive the tests.
        '--innodb-flush-log-at-trx-commit=0',
        '--innodb-flush-method=nosync',
        '--innodb-doublewrite=0',
        '--skip-sync-frm',
        '--innodb-buffer-pool-size=512M',
        '--max-connections=500',
        // Neither UTC nor strict, so that a session that relies on its server's settings shows.
        '--default-time-zone=+05:00',
        '--sql-mode=ONLY_FULL_GROUP_BY',
      ],
      { stdio: 'ignore', env: { ...process.env, PATH: `${process.env.PATH}:/usr/sbin` } },
    );
    if (await isReady(server, `${folder}/socket`)) return { server, port };
    if (attempt === 5) throw new Error('mariadbd does not start.');
  }
}

/** Named after its process, so that what a killed run has left in memory goes at the next start. */
function ownFolder(): string {
  const parent = fastestFolder();
  const name = 'corvanta-mariadb-';
  for (const left of readdirSync(parent).filter((entry) => entry.startsWith(name))) {
    const owner = Number(left.slice(name.length).split('-')[0]);
    if (!isAlive(owner)) rmSync(join(parent, left), { recursive: true, force: true });
  }
  return mkdtempSync(join(parent, `${name}${process.pid}-`));
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    // A process of somebody else's lives, too.
    return error instanceof Error && 'code' in error && error.code === 'EPERM';
  }
}

/** Every test file builds the whole schema, which takes six times as long on a disk as in memory. */
function fastestFolder(): string {
  const memory = '/dev/shm';
  if (!existsSync(memory)) return tmpdir();
  const { bavail, bsize } = statfsSync(memory);
  return bavail * bsize > 4e9 ? memory : tmpdir();
}

/** Asks at the server's socket: at the port somebody else might answer. */
async function isReady(server: ChildProcess, socketPath: string): Promise<boolean> {
  for (let attempt = 0; server.exitCode === null && server.signalCode === null; attempt += 1) {
    try {
      const connection = await mysql.createConnection({ socketPath, user: 'root' });
      await connection.end();
      return true;
    } catch (error) {
      if (attempt === 150) throw error;
      await new Promise((resolve) => setTimeout(resolve, 200));
    }
  }
  return false;
}

function freePort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const probe = createServer();
    probe.once('error', reject);
    probe.listen(0, '127.0.0.1', () => {
      const address = probe.address();
      probe.close(() => resolve(typeof address === 'object' && address ? address.port : 0));
    });
  });
}
