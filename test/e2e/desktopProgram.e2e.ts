/*
 * Drives the desktop program through its window, with the outside world replaced by peers: one
 * plays the tax authority, another the web service. The program opened as `office` in the first
 * test stays open, and the later ones fetch its page through `pageOf`, so the tests have to run in
 * their written order. What the first imports is what the second backs up and restores on another
 * computer. Files that the program saves are looked for under `saved`, and whatever it hands to
 * the system is read from the list `opened`.
 */
import { mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startProgram } from '../../desktop/program.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { startEfactura } from '../peers/efactura.ts';
import { lookAt } from '../setup/browser.ts';
import { testFolder } from '../setup/environment.ts';
import { usePrograms, users, visit } from '../setup/programs.ts';

/* The program as it runs on its user's computer, in a window that nobody sees. */

const { places, openProgram, pageOf, signIn, restore, importsOf, saved, opened, web } = usePrograms();
const [ana, ion] = users;
let efactura: Awaited<ReturnType<typeof startEfactura>>;

beforeAll(async () => {
  // The peer is given no messages to list, since these tests need its sign-in and no invoices.
  efactura = await startEfactura(() => []);
  const { url } = web();
  web().efactura = { clientId: 'id', clientSecret: 'secret', redirectUri: `${url}/callback` };
  Object.assign(process.env, { EFACTURA_LOGIN_BASE_URL: efactura.url, EFACTURA_API_BASE_URL: efactura.url });
});
afterAll(() => efactura.close());

test('the window belongs to its user, opens documents and leaves other addresses to the system', async () => {
  const page = await openProgram('office');
  await signIn(page, ana);
  await page.getByRole('link', { name: 'Pagina publică' }).click();
  // Polled, because the address reaches the list some time after the click. The whole list is
  // compared, so the report that follows is sure to be entry 1.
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
  // Read as latin1, where each byte becomes one character, so the binary rest of the PDF cannot
  // upset the comparison of the first five.
  expect(readFileSync(report, 'latin1').slice(0, 5)).toBe('%PDF-');

  // The test process asks for the very address that the window shows and is refused: knowing the
  // address is not enough.
  expect((await fetch(page.url())).status).toBe(403);
  // A second start for the same folder yields null instead of a program. The running one keeps its
  // single page, and nothing more is handed to the system.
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
  // The upload above is marked `void`, so `evaluate` does not wait for its answer and the backup
  // can begin while the import is under way.
  await backup.click();
  await office.getByText(`Backup salvat cu succes: ${saved}`).waitFor();
  // Without a zip the name falls back to an empty string, `join` gives the bare folder, and the
  // pattern below fails with a readable path.
  const archive = join(saved, readdirSync(saved).find((name) => name.endsWith('.zip')) ?? '');
  expect(archive).toMatch(/corvanta-backup-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d\.zip$/);

  // Ion's account has the number there that Ana's has in the archive.
  const home = await openProgram('home');
  await signIn(home, ion);
  await restore(home, archive);
  await home.waitForURL(/\/login/);
  // The restore has set the replaced data aside in one folder, which the page names with its size.
  // The size pattern allows a decimal comma, as in `1,5 MB`.
  const [copy] = safetyCopies('home');
  await home.getByText(new RegExp(`${copy} \\([\\d,]+ MB\\)`)).waitFor();
  await lookAt(home, 'desktop-restaurat');
  await signIn(home, ana, false);
  // The archive may or may not hold the import that was going on meanwhile, so the figures noted
  // before it must be among the result and need not be all of it.
  expect(await importsOf(home)).toEqual(expect.arrayContaining(figures));

  const bytes = readFileSync(archive);
  const middle = Math.floor(bytes.length / 2);
  // A zip keeps its directory at the end, so blanking 1000 bytes in the middle leaves the entries
  // listed and spoils the content of one, here the database. With 50,000 bytes, those from 25,000
  // to 25,999 become zero.
  bytes.fill(0, middle, middle + 1000);
  const damaged = join(saved, 'damaged.zip');
  writeFileSync(damaged, bytes);
  await restore(home, damaged);
  await home.getByText('Arhiva este deteriorată: data/kelvaro.db').waitFor();
  expect(await importsOf(home)).toEqual(expect.arrayContaining(figures));
  // Still the one copy of the successful restore: the failed attempt leaves no second one.
  expect(safetyCopies('home')).toEqual([copy]);

  writeFileSync(damaged, 'no archive');
  await restore(home, damaged, false);
  await home.getByText('Arhivă invalidă: ').waitFor();
});

/**
 * Names the entries in a program's folder that hold data set aside by a restore. The tests above
 * may use this constant because they run only after the whole module has been evaluated.
 */
const safetyCopies = (name: string) =>
  readdirSync(join(testFolder, name)).filter((entry) => entry.startsWith('pre-restore-'));

test('declarations in the watched folder are verified', async () => {
  const folder = join(testFolder, 'declarații');
  mkdirSync(folder);
  const file = join(folder, 'd406.xml');
  writeFileSync(file, auditFile().xml());
  // Nobody writes it any more.
  utimesSync(file, new Date(0), new Date(0));
  const page = pageOf('office');
  await visit(page, 'setari');
  // The `x` at the end makes it a folder that does not exist.
  await page.getByLabel('Folder monitorizat').fill(` ${folder}x `);
  const scan = page.getByRole('button', { name: 'Verifică acum' });
  await scan.click();
  await page.getByText('Folderul nu există.').waitFor();
  await page.getByLabel('Folder monitorizat').fill(folder);
  await scan.click();
  // A locator is only a query, so the same one serves for both files. The second scan that
  // verifies counts 1 again and not 2, as the file verified before is not counted anew.
  const verified = page.getByText('Scanare completă: 1 verificată, 0 în așteptare, 0 erori.');
  await verified.waitFor();
  const april = join(folder, 'aprilie.xml');
  writeFileSync(april, auditFile().next().xml());
  // Of a time to come: the scan sees it change, however long after it comes.
  utimesSync(april, new Date('2100-01-01'), new Date('2100-01-01'));
  await scan.click();
  await page.getByText('aprilie.xml: încă se copiază, se verifică la scanarea următoare').waitFor();
  await scan.scrollIntoViewIfNeeded();
  await lookAt(page, 'desktop-folder-copiere');
  // Nobody asks again.
  await verified.waitFor();
  await scan.scrollIntoViewIfNeeded();
  await lookAt(page, 'desktop-folder');
});

test('a certificate signs in at the tax authority, and nobody else sees the code', async () => {
  const page = pageOf('office');
  await visit(page, 'setari');
  const connect = page.getByRole('button', { name: 'Conectează semnătura la SPV (certificat local)' });
  await connect.click();
  // No certificate has been presented yet, so the sign-in ends on the page for choosing one. From
  // here on `presented` decides how the peer answers the next press of the same button.
  await page.getByText('Pagina: Alegeți certificatul').waitFor();
  efactura.presented = 'refused';
  await connect.click();
  await page.getByText('ANAF a refuzat autorizarea: access_denied').waitFor();
  efactura.presented = efactura.holders[0] ?? null;
  await connect.click();
  await page.getByText('Semnătura a fost conectată. Facturile se vor prelua local, din SPV.').waitFor();
  // The redirect address belongs to the web service. That it was not asked for `/callback` shows
  // that the program took the code before any request carried it there.
  expect(web().asked.map(({ path }) => path)).not.toContain('/callback');

  // Calls the bridge directly with an address on another host than the configured one. The refusal
  // comes back as a value with `ok: false`, not as a rejected promise.
  const elsewhere = `desktopBridge.efacturaOauthGetCode({ authorizeUrl: '${web().url}/authorize' })`;
  expect(await page.evaluate(elsewhere)).toEqual({
    ok: false,
    error: `URL de autorizare invalid (se acceptă doar ${new URL(efactura.url).host}).`,
  });
});
