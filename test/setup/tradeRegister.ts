import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { closeOnrcPool } from '../../server/config/tradeRegister.ts';
import { settings } from '../../server/config/settings.ts';
import { type Registration, writeRegisterFiles } from '../fixtures/registerFiles.ts';
import startMariadb from './mariadbServer.ts';

const scripts = join(import.meta.dirname, '../../server/onrc');

/**
 * A trade register for the tests of one file, on a server of its own and loaded as an operator loads it: with the
 * firms of `test/fixtures/firms.ts`, or with other registrations.
 *
 *   beforeAll(async () => { register = await startTradeRegister(); });
 *   afterAll(() => register.close());
 */
export async function startTradeRegister(registrations?: Iterable<Registration>) {
  const folder = mkdtempSync(join(tmpdir(), 'corvanta-register-'));
  let port = 0;
  const stop = await startMariadb({ provide: (_name, value) => (port = Number(value)) });
  const environment = {
    ...process.env,
    MYSQL_HOST: '127.0.0.1',
    MYSQL_TCP_PORT: String(port),
    MYSQL_USER: 'root',
    MYSQL_PASS: '',
    WORK_BASE: join(folder, 'work'),
  };
  const register = {
    folder,
    port,
    environment,
    /** Answers what a script printed; fails when it ends with an error. */
    async run(script: string, ...parameters: string[]): Promise<string> {
      const { stdout } = await promisify(execFile)('bash', [join(scripts, script), ...parameters], {
        env: environment,
      });
      return stdout;
    },
    load: (month = '2026.04') => register.run('import-onrc.sh', join(folder, month)),
    async close(): Promise<void> {
      await closeOnrcPool();
      await stop();
      rmSync(folder, { recursive: true, force: true });
    },
  };
  try {
    writeRegisterFiles(join(folder, '2026.04'), registrations);
    await register.load();
  } catch (error) {
    await register.close();
    throw error;
  }
  const place = { host: '127.0.0.1', port, portText: String(port), user: 'root', password: '' };
  Object.assign(settings.onrc, place, { configured: true });
  return register;
}
