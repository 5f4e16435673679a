import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserContextOptions } from 'playwright-core';
import type { UploadStarted } from '../../contract/uploads.ts';
import { appFolder } from '../../server/config/folders.ts';
import { getDatabase } from '../../server/config/database.ts';
import { soundMonths, soundXml } from '../fixtures/soundBooks/index.ts';
import { createUser } from '../fixtures/importFixture.ts';
import { startSmtpServer } from '../peers/smtpServer.ts';
import { signIn } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';
import { knowsProgram } from '../setup/settingsPage.ts';
import { uploadsTo, type UploadedFile } from '../setup/uploads.ts';

/** What the pictures show: an accountant with the sample company and with two firms of which there are two months. */
export interface World {
  base: string;
  ana: Account;
  /** Numbers of imports by the names that addresses use for them. */
  imports: Record<string, number>;
  mails: Awaited<ReturnType<typeof startSmtpServer>>['mails'];
}

export interface Account {
  token: string;
  browser: BrowserContextOptions;
  /** For the pages of somebody who knows the tour and the news. */
  settle: string;
}

const email = 'ana.popescu@conta-exemplu.ro';

export async function createWorld(mails: World['mails']): Promise<World> {
  const { base } = await startTestServer();
  await holdDatabaseClock();
  const ana = await newAccount(base, email);
  const { send, follow } = uploadsTo(base, ana.token);
  const imports: Record<string, number> = {};
  const upload = async (name: string, ...files: UploadedFile[]) => {
    const { status, body } = await send('/api/upload-multi', 'files', ...files);
    if (status !== 200) throw new Error(`${name}: ${JSON.stringify(body)}`);
    const { importId } = body as UploadStarted;
    await follow(importId);
    imports[name] = importId;
  };
  for (const company of ['services', 'trading'] as const) {
    for (const month of soundMonths) {
      const file = { name: `D406_${month}.xml`, content: soundXml(company, month) };
      await upload(`${company}-${month.slice(5)}`, file);
    }
  }
  // Last, so that the pages without an import of their own open the sample.
  await upload('sample', ...sampleFiles());
  return { base, ana, imports, mails };
}

/** Somebody called like the accountant of all pictures, with nothing imported yet. */
export async function newAccount(base: string, email?: string): Promise<Account> {
  const userId = await createUser(getDatabase(), email);
  await getDatabase().run(
    "UPDATE users SET name = 'Ana Popescu', onboarding_completed = 1, twofa_prompt_dismissed = 1 WHERE id = ?",
    [userId],
  );
  return { ...(await signIn(base, userId)), settle: knowsProgram(userId) };
}

export const samples = join(appFolder, 'samples');

function sampleFiles(): UploadedFile[] {
  return readdirSync(samples)
    .filter((name) => /\.(xml|pdf)$/.test(name))
    .map((name) => ({ name, content: new Uint8Array(readFileSync(join(samples, name))) }));
}

/** The database reads the system's clock for times that it fills in itself; those become the fixed one too. */
async function holdDatabaseClock(): Promise<void> {
  const db = getDatabase();
  const now = new Date().toISOString().slice(0, 19).replace('T', ' ');
  const columns = await db.all<{ place: string; name: string }>(
    `SELECT t.name AS place, c.name FROM sqlite_master t JOIN pragma_table_info(t.name) c
      WHERE t.type = 'table' AND c.dflt_value LIKE '%CURRENT_TIMESTAMP%'`,
  );
  for (const { place, name } of columns) {
    await db.run(
      `CREATE TRIGGER fixed_${place}_${name} AFTER INSERT ON ${place} WHEN NEW.${name} > '${now}'
        BEGIN UPDATE ${place} SET ${name} = '${now}' WHERE rowid = NEW.rowid; END`,
    );
  }
}
