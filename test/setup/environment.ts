import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';

/** Every test file has a folder of its own and a known environment, whatever `.env` says. */
export const testFolder = mkdtempSync(join(tmpdir(), 'corvanta-test-'));

Object.assign(process.env, {
  PORT: '0',
  JWT_SECRET: 'a secret that only the tests know',
  UPLOADS_DIR: join(testFolder, 'uploads'),
  DB_TYPE: 'sqlite',
  DB_PATH: join(testFolder, 'test.db'),
  DESKTOP_MODE: '',
  // As on an accountant's computer: a time that is read in the wrong zone is off by hours.
  TZ: 'Europe/Bucharest',
  // Operators write it with a slash at its end as well; links must not have two.
  APP_URL: 'http://localhost:3000/',
  PUBLIC_BASE_URL: 'http://localhost:3000',
  SMTP_HOST: '',
});

afterAll(() => rmSync(testFolder, { recursive: true, force: true }));
