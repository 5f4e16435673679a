import { execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync, statfsSync } from 'node:fs';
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
  const folder = mkdtempSync(join(fastestFolder(), 'corvanta-mariadb-'));
  const port = await freePort();
  const user = userInfo().username;
  execFileSync(
    'mariadb-install-db',
    [
      '--no-defaults',
      `--datadir=${folder}/data`,
      `--user=${user}`,
      '--auth-root-authentication-method=normal',
      '--skip-test-db',
    ],
    { stdio: 'ignore' },
  );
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
  await untilReady(port);
  project.provide('mariadbPort', port);

  return async () => {
    const ended = new Promise((resolve) => server.once('exit', resolve));
    server.kill('SIGKILL');
    await ended;
    rmSync(folder, { recursive: true, force: true });
  };
}

/** Every test file builds the whole schema, which takes six times as long on a disk as in memory. */
function fastestFolder(): string {
  const memory = '/dev/shm';
  if (!existsSync(memory)) return tmpdir();
  const { bavail, bsize } = statfsSync(memory);
  return bavail * bsize > 4e9 ? memory : tmpdir();
}

async function untilReady(port: number): Promise<void> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      const connection = await mysql.createConnection({ host: '127.0.0.1', port, user: 'root' });
      await connection.end();
      return;
    } catch (error) {
      if (attempt === 150) throw error;
      await new Promise((resolve) => setTimeout(resolve, 200));
    }
  }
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
