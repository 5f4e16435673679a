/*
 * Checks what `writeFirstSettings` adds to a settings file that is absent or partly filled: what
 * is written stays, the address follows the port, and a given database host gets no `DB_TYPE`.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseEnv } from 'node:util';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

const workshop = './workshop.mjs';
/**
 * Importing by a variable gives an untyped module, so the cast supplies the signature.
 */
const { writeFirstSettings } = (await import(workshop)) as { writeFirstSettings(folder: string): void };

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvanta-settings-'));
  // Values from the surrounding environment could otherwise sway the result.
  for (const name of ['JWT_SECRET', 'PORT', 'APP_URL']) vi.stubEnv(name, undefined);
  vi.spyOn(console, 'log').mockImplementation(() => undefined);
});
afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.unstubAllEnvs();
});

it.each([
  [null, { DB_TYPE: 'sqlite', APP_URL: 'http://localhost:3000' }],
  ['PORT=4000', { PORT: '4000', DB_TYPE: 'sqlite', APP_URL: 'http://localhost:4000' }],
  ['DB_HOST=db\nAPP_URL=https://a.ro\n', { DB_HOST: 'db', APP_URL: 'https://a.ro' }],
])('completes the settings of a first start: %j', (written, expected) => {
  const file = join(folder, '.env');
  if (written !== null) writeFileSync(file, written);
  writeFirstSettings(folder);
  const first = readFileSync(file, 'utf8');
  expect(parseEnv(first)).toEqual({ ...expected, JWT_SECRET: expect.stringMatching(/^.{64}$/) as string });
  // A second start must change nothing; a new secret would replace the one already in use.
  writeFirstSettings(folder);
  expect(readFileSync(file, 'utf8')).toBe(first);
});
