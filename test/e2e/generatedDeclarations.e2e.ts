import { readFile } from 'node:fs/promises';
import type { BrowserContextOptions } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { firmNamed } from '../fixtures/firms.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile } from '../fixtures/soundBooks/index.ts';
import { startAnaf } from '../peers/anaf.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;
let anaf: Awaited<ReturnType<typeof startAnaf>>;

beforeAll(async () => {
  anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  ({ base } = await startTestServer());
});
afterAll(async () => {
  await Promise.all([anaf.close(), closeDatabase()]);
});

async function open(
  path: string,
  options: BrowserContextOptions = {},
  file = soundFile('services', '2025-08'),
) {
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), file, { userId });
  const visitor = await visit({ ...options, ...browser });
  await visitor.page.goto(`${base}/app/import/${importId}/${path}`);
  return { ...visitor, importId };
}

test('an import becomes a D390: its operations, the file to be filed and its preview', async () => {
  const { page, context, faults, importId } = await open('generare-d390');
  const operations = page.getByRole('region', { name: 'Operațiuni intracomunitare' });
  await operations.getByText('Baustudio Linz GmbH').waitFor();
  await lookAt(page, 'generare-d390');

  await page.getByPlaceholder('Caută partener...').fill('ie');
  await expect.poll(() => operations.getByRole('row').count()).toBe(3);
  expect(await operations.getByRole('row').last().innerText()).toMatch(/Total filtrat\s+1\.572/);

  expect(await page.getByLabel('Luna').inputValue()).toBe('8');
  await page.getByLabel('Nume declarant', { exact: true }).fill('Pop & Fiii');
  await lookAt(page, 'generare-d390-formular');
  const downloading = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Descarcă XML' }).click();
  const file = await downloading;
  expect(file.suggestedFilename()).toBe('D390_57618731_2025_8.xml');
  const xml = await readFile(await file.path(), 'utf8');
  expect(xml).toContain('luna="8" an="2025" d_rec="0" nume_declar="Pop &amp; Fiii"');
  expect(xml).toContain(
    '<operatie tip="P" tara="AT" codO="U77192547" denO="Baustudio Linz GmbH" baza="24335"/>',
  );

  const opening = context.waitForEvent('page');
  await page.getByRole('button', { name: 'Previzualizare PDF' }).click();
  await expect.poll(async () => (await opening).url()).toMatch(/^blob:/);
  expect(faults).toEqual([]);

  await getDatabase().run('DELETE FROM imports WHERE id = ?', [importId]);
  await page.getByRole('button', { name: 'Descarcă XML' }).click();
  await page.getByText('Eroare la generare XML').waitFor();
  await page.getByText('Import negăsit').waitFor();
});

test('the D394 carries the activity that the tax authority knows of the firm, whoever empties the field', async () => {
  const { page, faults } = await open('generare-d394');
  const activity = page.getByLabel('CAEN principal');
  const { caen } = firmNamed('Someș Proiect SRL');
  await expect.poll(() => activity.inputValue()).toBe(caen?.[0]);
  await page.getByText('Cumpărări taxare inversă', { exact: true }).waitFor();
  await lookAt(page, 'generare-d394');
  await activity.fill('');
  await lookAt(page, 'generare-d394-formular');
  const downloading = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Descarcă XML' }).click();
  expect(await readFile(await (await downloading).path(), 'utf8')).toContain(`caen="${caen?.[0]}"`);
  expect(faults).toEqual([]);
});

test('both pages fit a phone', async () => {
  for (const [path, text] of [
    ['generare-d390', 'Baustudio Linz GmbH'],
    ['generare-d394', 'Clinica Aurora SRL'],
  ] as const) {
    const { page } = await open(path, narrow);
    await page.getByText(text).waitFor();
    await lookAt(page, `${path}-390`);
    await page.getByText('Rezumat pe tipuri').scrollIntoViewIfNeeded();
    await lookAt(page, `${path}-390-jos`);
    expect(await page.evaluate('document.documentElement.scrollWidth')).toBe(390);
  }
});

test('an import without trade in the Union makes no D390', async () => {
  const { page, faults } = await open('generare-d390', {}, auditFile());
  await page.getByText('Nu au fost identificați parteneri din UE').waitFor();
  expect(await page.getByRole('button', { name: 'Descarcă XML' }).count()).toBe(0);
  await lookAt(page, 'generare-d390-gol');
  expect(faults).toEqual([]);
});
