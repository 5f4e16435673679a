import { mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startProgram } from '../../desktop/program.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { startEfactura } from '../peers/efactura.ts';
import { startWebService } from '../peers/webService.ts';
import { lookAt } from '../setup/browser.ts';
import { useDisplay } from '../setup/display.ts';
import { testFolder } from '../setup/environment.ts';
import { knowsProgram, signInAs } from '../setup/settingsPage.ts';

/* The program as it runs on its user's computer, in a window that nobody sees. */

useDisplay();
const [ana, ion] = ['ana@exemplu.ro', 'ion@exemplu.ro'];
const saved = join(testFolder, 'saved');
const opened: string[] = [];
const programs = new Map<string, NonNullable<Awaited<ReturnType<typeof startProgram>>>>();
let web: Awaited<ReturnType<typeof startWebService>>;
let efactura: Awaited<ReturnType<typeof startEfactura>>;

beforeAll(async () => {
  const account = { password: 'parola', name: null };
  web = await startWebService({ id: 71, email: ana, ...account }, { id: 72, email: ion, ...account });
  web.efactura = { clientId: 'id', clientSecret: 'secret', redirectUri: `${web.url}/callback` };
  efactura = await startEfactura(() => []);
  Object.assign(process.env, {
    WEB_SERVICE_URL: web.url,
    EFACTURA_LOGIN_BASE_URL: efactura.url,
    EFACTURA_API_BASE_URL: efactura.url,
  });
  mkdirSync(saved);
});
afterAll(async () => {
  for (const { shell, ended } of programs.values()) {
    await shell.page.close();
    await ended;
  }
  await web.close();
  await efactura.close();
});

test('the window belongs to its user, opens documents and leaves other addresses to the system', async () => {
  const page = await openProgram('office');
  await signIn(page, ana);
  await page.getByRole('link', { name: 'Pagina publică' }).click();
  await expect.poll(() => opened).toEqual(['https://corvanta.ro/']);

  const samples = join(import.meta.dirname, '../../samples');
  await visit(page, 'upload');
  await page.locator('input[type=file]').setInputFiles(join(samples, 'D406_41872368_2025_03.xml'));
  await page.getByRole('button', { name: 'Importă și Verifică' }).click();
  await page.getByRole('link', { name: 'Vezi Verificările' }).click();
  await page.getByRole('link', { name: 'Raport PDF' }).click();
  await expect.poll(() => opened.length).toBe(2);
  const report = opened[1] ?? '';
  expect(report.startsWith(saved)).toBe(true);
  expect(readFileSync(report, 'latin1').slice(0, 5)).toBe('%PDF-');

  expect((await fetch(page.url())).status).toBe(403);
  expect(await startProgram(places('office'))).toBeNull();
  await expect.poll(() => page.context().pages()).toEqual([page]);
  expect(opened).toHaveLength(2);
});

test('the data of one computer are opened on another; a damaged archive changes nothing', async () => {
  const office = pageOf('office');
  const figures = await importsOf(office);
  expect(figures).toHaveLength(1);
  await visit(office, 'setari');
  const backup = office.getByRole('button', { name: 'Creează backup' });
  await backup.scrollIntoViewIfNeeded();
  await lookAt(office, 'desktop-backup');
  // An import goes on meanwhile.
  await office.evaluate(`{
    const form = new FormData();
    form.append('saftFile', new File([${JSON.stringify(auditFile().xml())}], 'd406.xml'));
    void fetch('/api/upload', { method: 'POST', body: form,
      headers: { Authorization: 'Bearer ' + localStorage.getItem('token') } });
  }`);
  await backup.click();
  await office.getByText(`Backup salvat cu succes: ${saved}`).waitFor();
  const archive = join(saved, readdirSync(saved).find((name) => name.endsWith('.zip')) ?? '');
  expect(archive).toMatch(/corvanta-backup-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d\.zip$/);

  // Ion's account has the number there that Ana's has in the archive.
  const home = await openProgram('home');
  await signIn(home, ion);
  await restore(home, archive);
  await home.waitForURL(/\/login/);
  await signIn(home, ana, false);
  expect(await importsOf(home)).toEqual(expect.arrayContaining(figures));

  const bytes = readFileSync(archive);
  const middle = Math.floor(bytes.length / 2);
  bytes.fill(0, middle, middle + 1000);
  const damaged = join(saved, 'damaged.zip');
  writeFileSync(damaged, bytes);
  await restore(home, damaged);
  await home.getByText('Arhiva este deteriorată: data/kelvaro.db').waitFor();
  expect(await importsOf(home)).toEqual(expect.arrayContaining(figures));
  expect(
    readdirSync(join(testFolder, 'home')).filter((name) => name.startsWith('pre-restore-')),
  ).toHaveLength(1);

  writeFileSync(damaged, 'no archive');
  await restore(home, damaged, false);
  await home.getByText('Arhivă invalidă: ').waitFor();
});

test('declarations in the watched folder are verified', async () => {
  const folder = join(testFolder, 'declarații');
  mkdirSync(folder);
  const file = join(folder, 'd406.xml');
  writeFileSync(file, auditFile().xml());
  // Nobody writes it any more.
  utimesSync(file, new Date(0), new Date(0));
  const page = pageOf('office');
  await visit(page, 'setari');
  await page.getByLabel('Folder monitorizat').fill(` ${folder}x `);
  const scan = page.getByRole('button', { name: 'Verifică acum' });
  await scan.click();
  await page.getByText('Folderul nu există.').waitFor();
  await page.getByLabel('Folder monitorizat').fill(folder);
  await scan.click();
  await page.getByText('Scanare completă: 1 verificată, 0 în așteptare, 0 erori.').waitFor();
  await scan.scrollIntoViewIfNeeded();
  await lookAt(page, 'desktop-folder');
});

test('a certificate signs in at the tax authority, and nobody else sees the code', async () => {
  const page = pageOf('office');
  await visit(page, 'setari');
  const connect = page.getByRole('button', { name: 'Conectează semnătura la SPV (certificat local)' });
  await connect.click();
  await page.getByText('Pagina: Alegeți certificatul').waitFor();
  efactura.presented = 'refused';
  await connect.click();
  await page.getByText('ANAF a refuzat autorizarea: access_denied').waitFor();
  efactura.presented = efactura.holders[0] ?? null;
  await connect.click();
  await page.getByText('Semnătura a fost conectată. Facturile se vor prelua local, din SPV.').waitFor();
  expect(web.asked.map(({ path }) => path)).not.toContain('/callback');

  const elsewhere = `desktopBridge.efacturaOauthGetCode({ authorizeUrl: '${web.url}/authorize' })`;
  expect(await page.evaluate(elsewhere)).toEqual({
    ok: false,
    error: `URL de autorizare invalid (se acceptă doar ${new URL(efactura.url).host}).`,
  });
});

function places(name: string) {
  return {
    folder: join(testFolder, name),
    saveTo: saved,
    open: (target: string) => void opened.push(target),
  };
}

async function openProgram(name: string): Promise<Page> {
  const program = await startProgram(places(name));
  if (!program) throw new Error('The program runs already');
  programs.set(name, program);
  program.shell.page.setDefaultTimeout(15_000);
  return program.shell.page;
}

function pageOf(name: string): Page {
  const page = programs.get(name)?.shell.page;
  if (!page) throw new Error(`${name} is not open`);
  return page;
}

/** Somebody who knows the program and, in a new installation, wants no second step. */
async function signIn(page: Page, email: string, isNew = true): Promise<void> {
  await page.evaluate(knowsProgram(1));
  await signInAs(page, email, 'parola');
  await page.waitForURL(/\/app\/(setari)?$/);
  if (!isNew) return;
  await page.reload();
  await page.getByRole('button', { name: 'Nu mai aminti' }).click();
  await page.getByRole('button', { name: 'Am înțeles' }).click();
}

const visit = (page: Page, path: string) => page.goto(new URL(`/app/${path}`, page.url()).href);

async function restore(page: Page, archive: string, isAsked = true): Promise<void> {
  await visit(page, 'setari');
  page.once('filechooser', (chooser) => void chooser.setFiles(archive));
  await page.getByRole('button', { name: 'Restaurează din backup' }).click();
  await page.getByRole('button', { name: 'Alege arhiva' }).click();
  if (!isAsked) return;
  const question = page.getByRole('dialog', { name: 'Confirmare restaurare' });
  await question.waitFor();
  await lookAt(page, 'desktop-restaurare');
  await question.getByRole('button', { name: 'Restaurează' }).click();
}

function importsOf(page: Page): Promise<unknown[]> {
  return page.evaluate(`fetch('/api/imports', {
    headers: { Authorization: 'Bearer ' + localStorage.getItem('token') },
  }).then((reply) => reply.json())`);
}
