/*
 * Follows SAF-T files from the drop zone through upload, waiting and progress to the list of
 * imports. Some tests send files through the page; others create the import directly and play its
 * progress through an emitter registered under the import's id, so that each step comes exactly
 * when the test wants it. The helpers file and choose write a file to disk and hand it to the
 * page. Tests share one server and one database, so their queries are limited to the person or
 * import at hand.
 */
import { mkdirSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { importPlaces } from '../../server/base/work/places.ts';
import { createProgressEmitter, progressEmitters } from '../../server/services/intake/progress.ts';
import { createImport } from '../../server/services/intake/uploadPipeline.ts';
import { auditFile, companyCode } from '../fixtures/auditFile.ts';
import { d300, d394, pdfForm } from '../fixtures/declarations.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { testFolder } from '../setup/environment.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
/**
 * Both addresses are set in beforeAll; app is the root of the pages, while base also serves the
 * API.
 */
let base: string;
let app: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
  app = `${base}/app`;
});
afterAll(closeDatabase);

const samples = join(import.meta.dirname, '../../samples');
/**
 * Read when the module loads. README.md lies in the same folder and is left out by its ending; the
 * first test reads it for the results to expect.
 */
const sampleFiles = readdirSync(samples)
  .filter((name) => /\.(xml|pdf)$/.test(name))
  .map((name) => join(samples, name));

test('the sample company goes from the drop zone to its check results', async () => {
  const { browser, userId } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${app}/dashboard-saft`);
  await page.getByText('Niciun import SAF-T încă.').waitFor();
  await lookAt(page, 'importuri-gol');
  await page.getByRole('link', { name: '+ Verifică SAF-T' }).first().click();

  await choose(page, ...sampleFiles);
  const selection = page.getByRole('region', { name: 'Fișiere selectate' });
  await selection.getByRole('row', { name: 'D394 41872368 Tâmplăria Făget SRL 03 / 2025' }).waitFor();
  expect(await selection.getByRole('row').allInnerTexts()).toHaveLength(5);
  await lookAt(page, 'import-selectie');
  await page.getByRole('button', { name: 'Importă și Verifică' }).click();

  await page.getByRole('heading', { name: 'Tâmplăria Făget SRL' }).waitFor();
  // The titles of the declarations start with their form, such as D3 and two digits, followed by
  // an underscore.
  expect(await page.getByText(/^D3\d\d_/).allInnerTexts()).toHaveLength(3);
  // The import's own warnings, and those of each declaration's comparison.
  expect(await page.getByText(/^\W*\d+ (Avertismente|Avert\.)$/).count()).toBe(4);
  await page.getByRole('button', { name: 'Tâmplăria Făget SRL' }).waitFor();
  await lookAt(page, 'import-rezultat');
  await page.getByRole('link', { name: 'Vezi Verificările' }).click();
  await page.waitForURL(/\/import\/\d+\/verificari$/);
  // Back from the checks leads to the list, not to the upload that is already done.
  await page.goBack();
  await page.waitForURL(`${app}/dashboard-saft`);
  expect(faults).toEqual([]);

  // status is written with its table because imports has a column of that name too. Everything but
  // 'ok' counts as a finding.
  const results = await getDatabase().all<{ cod_regula: string }>(
    "SELECT cod_regula FROM verificari JOIN imports i ON i.id = import_id WHERE user_id = ? AND verificari.status <> 'ok'",
    [userId],
  );
  // Codes of three or four capitals, a hyphen and three digits. The import must produce each code
  // named there, and may produce more.
  const promised = readFileSync(join(samples, 'README.md'), 'utf8').match(/[A-Z]{3,4}-\d{3}/g) ?? [];
  expect(results.map(({ cod_regula }) => cod_regula)).toEqual(expect.arrayContaining(promised));
});

test('files that do not belong together are refused, most of them before anything is sent', async () => {
  const { browser } = await person(base);
  const { page, faults } = await visit({ ...narrow, ...browser });
  await page.goto(`${app}/upload`);
  // One file differs from the SAF-T in its company, the other in its month, so each causes a
  // warning of its own.
  const otherCompany = file('d300.xml', d300({ cui: companyCode(7_654_321) }));
  const otherMonth = file('d394.xml', d394({ luna: 4 }));
  await choose(page, otherCompany, otherMonth);
  const warnings = page.getByRole('alert').getByRole('listitem');
  const send = page.getByRole('button', { name: 'Importă și Verifică' });
  // Without a SAF-T there is nothing to compare with, so its absence is the one warning, although
  // the two files do not match each other either.
  await page.getByText('Lipsește fișierul SAF-T (D406).').waitFor();
  expect(await warnings.allInnerTexts()).toEqual(['Lipsește fișierul SAF-T (D406).']);
  expect(await send.isEnabled()).toBe(false);

  // Adds to the selection: the two earlier files are still there and are now compared with this
  // one.
  await choose(page, file('d406.xml', auditFile().xml()));
  await page.getByText('CIF diferit').waitFor();
  expect(await warnings.allInnerTexts()).toEqual([
    `CIF diferit: SAF-T are ${companyCode(1_234_567)}, D300 (d300.xml) are ${companyCode(7_654_321)}.`,
    'Perioadă diferită: SAF-T 3/2025, D394 4/2025.',
  ]);
  expect(await send.isEnabled()).toBe(false);
  await lookAt(page, 'import-nepotrivit');

  // Taking out both offenders is enough for the warning to go and the button to work again.
  await page.getByRole('row', { name: 'D300' }).getByRole('button', { name: 'Elimină' }).click();
  await page.getByRole('row', { name: 'D394' }).getByRole('button', { name: 'Elimină' }).click();
  await page.getByRole('alert').waitFor({ state: 'detached' });
  expect(await send.isEnabled()).toBe(true);
  // Asked here, ahead of the upload that the server turns down.
  expect(faults).toEqual([]);

  // The server alone compares the forms, and what it says is shown.
  await choose(page, file('formular.pdf', pdfForm(d394({ luna: 4 }))));
  // The period is read from the form, yet the button stays enabled although April does not fit
  // March.
  await page.getByRole('row', { name: '04 / 2025 formular.pdf' }).waitFor();
  await send.click();
  await page.getByRole('alert').getByText('Perioadă diferită: SAF-T 3/2025, D394 4/2025.').waitFor();
  // The refused form stays in the selection, so that the user sees which file is meant.
  expect(await page.getByRole('row', { name: 'formular.pdf' }).count()).toBe(1);

  // Another try is for the form alone.
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Reîncearcă' }).click();
  await chooser;
  await page.getByRole('row', { name: 'formular.pdf' }).waitFor({ state: 'detached' });
  expect(await send.isEnabled()).toBe(true);
});

test('a file that cannot be read ends with what to do, and its corrected version goes through', async () => {
  const { browser, userId } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${app}/upload`);
  // Both are turned down for their type, and one message names the two.
  await choose(page, file('a.docx', 'x'), file('b.txt', 'x'));
  await page.getByText(/neacceptat: a\.docx.*neacceptat: b\.txt/).waitFor();
  // Another try is for what was refused: what is good stays.
  await choose(page, file('d300.xml', d300()));
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Reîncearcă' }).click();
  await chooser;
  await page.getByText('neacceptat').waitFor({ state: 'detached' });
  await page.getByRole('row', { name: 'd300.xml' }).getByRole('button', { name: 'Elimină' }).click();
  // When the last file is removed, the focus goes to the drop zone instead of getting lost with
  // the button.
  await page.locator('.drop-zone:focus').waitFor();

  const xml = auditFile().xml();
  // Cut by 500 characters and filled up with blanks to the old length: 10.000 characters would
  // become 9.500 and 500 blanks. The whole file written over it later is therefore just as long,
  // and its length does not give the change away.
  const path = file('taiat.xml', xml.slice(0, -500).padEnd(xml.length));
  const refusal = page.getByText('Din acest import nu s-a păstrat nimic');
  // Cut as well, but not filled up.
  await choose(page, file('primul.xml', xml.slice(0, -900)));
  await page.getByRole('button', { name: 'Importă și Verifică' }).click();
  await refusal.waitFor();
  // Another file in place of the refused one, not beside it.
  await choose(page, path);
  await page.getByRole('row', { name: 'primul.xml' }).waitFor({ state: 'detached' });
  // Choosing a new file also clears the message about the previous one.
  expect(await refusal.count()).toBe(0);
  await page.getByRole('button', { name: 'Importă și Verifică' }).click();
  await refusal.waitFor();
  await lookAt(page, 'import-esuat');
  expect(page.url()).toBe(`${app}/upload`);
  // Two failed attempts, and not a single import is left for this person.
  expect(await getDatabase().all('SELECT id FROM imports WHERE user_id = ?', [userId])).toEqual([]);

  // Sending the earlier version again would fail without a word from the server.
  file('taiat.xml', xml);
  await page.getByRole('button', { name: 'Importă și Verifică' }).click();
  await page.getByText('taiat.xml s-a modificat între timp.').waitFor();
  await choose(page, path);
  await page.getByRole('button', { name: 'Importă și Verifică' }).click();
  await page.getByRole('link', { name: 'Vezi Verificările' }).waitFor();
  expect(faults).toEqual([]);
});

test('a waiting upload tells its place, and a second window follows it to the end', async () => {
  const { browser } = await person(base);
  const { page, context, faults } = await visit(browser);
  // The executor of a Promise runs at once, so release is the real resolve before the next line is
  // reached. The empty function just gives it a first value.
  let release = () => {};
  const held = new Promise<void>((resolve) => (release = resolve));
  // Both places are taken until release is called, which makes the upload below the first in line.
  const holders = [importPlaces.use(() => held), importPlaces.use(() => held)];

  await page.goto(`${app}/upload`);
  await choose(page, file('d406.xml', auditFile().xml()), file('d300.xml', d300()));
  await page.getByRole('button', { name: 'Importă și Verifică' }).click();
  await page.getByText('În așteptare, locul 1 la rând.').waitFor();
  await lookAt(page, 'import-asteptare');

  // Opened in the same context, so it shares the login of the first window.
  const second = await context.newPage();
  await second.goto(`${app}/upload`);
  await second.getByRole('link', { name: 'Exemplu SRL' }).click();
  await second.getByText('În așteptare, locul 1 la rând.').waitFor();
  // The place in the queue survives a reload.
  await page.reload();
  await page.getByText('În așteptare, locul 1 la rând.').waitFor();

  // Lets both holders finish, which frees a place for the upload. Neither window is touched again,
  // so both must learn of the end by themselves.
  release();
  await Promise.all(holders);
  for (const window of [page, second])
    await window.getByRole('link', { name: 'Vezi Verificările' }).waitFor();
  expect(faults).toEqual([]);
});

test('a run is followed step by step, its failure told everywhere, and a forgotten one leads on', async () => {
  const { browser, userId } = await person(base);
  const { page, faults } = await visit(browser);
  // Creates the import without processing it, so nothing happens to it but what the test sends.
  const { importId } = await createImport(userId, 'd406.xml', 'd406.xml');
  // Read in the watched folder, which reports no progress.
  await createImport(userId, 'mai.xml', '/documente/mai.xml');
  const emitter = createProgressEmitter(userId);
  // Registered by hand, so that the pages find this emitter under the id of the import.
  progressEmitters.set(importId, emitter);
  emitter.send({ step: 'upload_done', message: 'Fișiere încărcate' });
  emitter.send({ step: 'import_journal', message: 'Import note contabile...' });
  // An empty message with news: the step is the same, and the counts are added to its line. All
  // three events are sent before the page opens, so it has to catch up on them.
  emitter.send({ step: 'import_journal', message: '', news: { transactions: 812, lines: 2034 } });

  await page.goto(`${app}/dashboard-saft`);
  // A click needs exactly one match: the import without an emitter must not offer this link.
  await page.getByRole('link', { name: 'Progres' }).click();
  await page.getByText('Import note contabile — 812 tranzacții, 2.034 de linii').waitFor();
  await lookAt(page, 'import-pasi');
  emitter.send({ step: 'decl_d390', message: 'Procesare D390...' });
  await page.getByText('Corelație D390 ↔ SAF-T').first().waitFor();

  await page.getByRole('link', { name: 'Dashboard SAF-T' }).click();
  await page.waitForURL(`${app}/dashboard-saft`);
  // Sent while the list is open, which has to tell the failure as well as the progress page.
  emitter.send({ step: 'error', message: 'Fișierul XML este deteriorat' });
  await page.getByText('Fișierul XML este deteriorat').waitFor();

  // Without its emitter the run can no longer be followed, although the list still offers the
  // link.
  progressEmitters.delete(importId);
  await page.getByRole('link', { name: 'Progres' }).click();
  await page.getByText('Procesarea s-a întrerupt. Verificați lista importurilor.').waitFor();
  await lookAt(page, 'import-intrerupt');
  await page.getByText('Se procesează acum').waitFor();

  const { importId: finished } = await importFixture(getDatabase(), auditFile(), { userId });
  // An import that is finished does not stop at the upload page but leads on to its checks.
  await getDatabase().run("UPDATE imports SET status = 'verified' WHERE id = ?", [finished]);
  await page.goto(`${app}/upload?import=${finished}`);
  await page.waitForURL(`${app}/import/${finished}/verificari`);
  expect(faults).toEqual([]);
});

test('the time that a run may take begins when it no longer waits', async () => {
  const { browser, userId } = await person(base);
  const { page } = await visit(browser);
  // Installed before the page is opened, so that its timers run on the clock that the test moves.
  await page.clock.install();
  const { importId } = await createImport(userId, 'd406.xml', 'd406.xml');
  const emitter = createProgressEmitter(userId);
  progressEmitters.set(importId, emitter);
  emitter.send({ step: 'upload_done', message: 'Fișiere încărcate', news: { place: 1 } });
  await page.goto(`${app}/upload?import=${importId}`);
  await page.getByText('În așteptare, locul 1 la rând').waitFor();
  // Twenty minutes of waiting are more than a run may take, and still must not end it.
  await page.clock.fastForward('20:00');
  // The first news of work starts the time allowed; 15 minutes and 1 second later it is over.
  emitter.send({ step: 'import_journal', message: '', news: { transactions: 812, lines: 2034 } });
  await page.getByText('812 tranzacții').waitFor();
  await page.clock.fastForward('15:01');
  await page.getByText('Timeout — procesarea a durat prea mult').waitFor();
  progressEmitters.delete(importId);

  // It goes on all the same, and is asked after again when the server has not answered: once for the whole list.
  const underWay = page.getByText('Se procesează acum');
  await underWay.waitFor();
  const asked: string[] = [];
  page.on('request', (request) => asked.push(request.url()));
  // Listens for the answer before the clock moves, because the page asks as soon as its timer is
  // due.
  const halfAMinute = async () => {
    const answered = page.waitForResponse('**/api/imports');
    await page.clock.fastForward(30_000);
    await answered;
  };
  // Fails a single time: the page must keep what it shows and ask again half a minute later.
  await page.route('**/api/imports', (route) => route.fulfill({ status: 500 }), { times: 1 });
  await halfAMinute();
  await underWay.waitFor();
  await getDatabase().run("UPDATE imports SET status = 'error' WHERE id = ?", [importId]);
  await halfAMinute();
  await underWay.waitFor({ state: 'hidden' });
  // The Set removes repetitions, so any request to another address would show up here.
  expect([...new Set(asked)]).toEqual([`${base}/api/imports`]);
});

test('the list finds a company and deletes an import', async () => {
  const { browser, userId } = await person(base);
  const db = getDatabase();
  const company = (company_name: string, cui: number) =>
    importFixture(db, auditFile({ company_name, cui: companyCode(cui) }), { userId });
  // The order matters: the latest import comes first in the list, so the search meets Transport
  // before Materiale.
  await company('Alfa Materiale SRL', 2_051_884);
  await company('Delta & Fiii SRL', 903_441);
  await company('Alfa Transport SRL', 3_412_009);
  const { page, faults } = await visit(browser);
  await page.goto(`${app}/dashboard-saft`);

  const search = page.getByPlaceholder('Caută CIF sau firmă...');
  const focused = page.locator('tr[aria-current]');
  // A single letter finds nothing, although it occurs in all three names.
  await search.fill('a');
  await page.getByText('0 rezultate').waitFor();
  await search.fill('alfa');
  await page.getByText('1/2').waitFor();
  expect(await focused.innerText()).toContain('Alfa Transport SRL');
  await search.press('Enter');
  await page.getByText('2/2').waitFor();
  expect(await focused.innerText()).toContain('Alfa Materiale SRL');
  await lookAt(page, 'importuri-cautare');
  // On from 2/2 leads round to 1/2, so it is Alfa Transport that gets deleted below.
  await search.press('Enter');

  // On a phone as well, where the whole row stands below its company.
  await page.setViewportSize({ width: 390, height: 844 });
  await lookAt(page, 'importuri-telefon');
  await focused.getByRole('button', { name: 'Șterge' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Șterge' }).click();
  await page.getByText('1/1').waitFor();
  // The row with the focused button is gone, so the focus has to move to a link in another row.
  await page.locator('tr a:focus').waitFor();
  expect(await db.all('SELECT id FROM imports WHERE user_id = ?', [userId])).toHaveLength(2);
  // The bar no longer names the company of the import that is gone.
  await page.getByRole('button', { name: 'Delta & Fiii SRL' }).waitFor();
  await search.press('Escape');
  await page.getByRole('row', { name: 'Delta & Fiii SRL' }).waitFor();
  expect(await focused.count()).toBe(0);

  for (let left = 2; left > 0; left -= 1) {
    await page.getByRole('button', { name: 'Șterge' }).first().click();
    const question = page.getByRole('dialog');
    await question.getByText(/acest import: (Alfa|Delta) .*SRL, 3\/2025\?$/).waitFor();
    await question.getByRole('button', { name: 'Șterge' }).click();
    // The dialog must be gone before the next round, in which its button would answer to the same
    // name.
    await question.waitFor({ state: 'detached' });
  }
  // The last one has no neighbour to pass the focus to.
  await page.getByText('Niciun import SAF-T încă.').waitFor();
  await page.locator('[role=region]:focus').waitFor();
  expect(faults).toEqual([]);
});

/** As the user finds them on their disk. */
function file(name: string, content: string | Uint8Array): string {
  // Tests use the same folder, and a name used twice is overwritten. A test must therefore write
  // its file before choosing it, even if an earlier one used that name.
  const folder = join(testFolder, 'files');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), content);
  return join(folder, name);
}

async function choose(page: Page, ...paths: string[]): Promise<void> {
  // Sets the files on the input directly, without the system's dialog. The input takes just these
  // paths; adding them to earlier ones is up to the page.
  await page.locator('input[type=file]').setInputFiles(paths);
}
