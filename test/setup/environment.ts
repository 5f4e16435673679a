import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';
import { outsideServices } from '../../server/config/outsideServices.ts';

/** Every test file has a folder of its own and a known environment, whatever `.env` says. */
export const testFolder = mkdtempSync(join(tmpdir(), 'corvanta-test-'));

/** What `.env` may say of e-Factura; a test that needs it sets its own. */
const efactura = [
  'EFACTURA_CLIENT_ID',
  'EFACTURA_CLIENT_SECRET',
  'EFACTURA_REDIRECT_URI',
  'EFACTURA_ENV',
  'EFACTURA_ENC_KEY',
  'WHOAMI_PUBLIC_URL',
  'WHOAMI_PROXY_SECRET',
  'APP_BASE_URL',
];

const nobody = 'http://127.0.0.1:2';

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
  ANTHROPIC_API_KEY: '',
  OPENAI_API_KEY: '',
  ONRC_DB_HOST: '',
  ONRC_DB_PASS: '',
  ONRC_REMOTE_URL: '',
  ONRC_DATA_BASE: join(testFolder, 'onrc-data'),
  ONRC_SCRIPT: join(import.meta.dirname, '../../server/onrc/import-onrc.sh'),
  ONRC_MYSQL_PASS: '',
  // No test leaves the machine: nobody listens here, and a test that needs a service starts its stand-in.
  WEB_SERVICE_URL: nobody,
  ...Object.fromEntries(Object.values(outsideServices).map(({ setting }) => [setting, nobody])),
  ...Object.fromEntries(efactura.map((setting) => [setting, ''])),
  // Every run of checks asks these two about partners, so they are not even set up.
  ANAF_BASE_URL: '',
  VIES_BASE_URL: '',
  OUTSIDE_TIME_SCALE: '0.1',
  // A busy machine keeps a stand-in's answer waiting; tests of silent services shorten it for themselves.
  OUTSIDE_TIMEOUT_SCALE: '1',
});

afterAll(() => rmSync(testFolder, { recursive: true, force: true }));
