/*
 * Keeps real browser pages open while an import moves from being read to being checked to being
 * finished, and checks that the pages catch up without a reload. Most tests write the state
 * straight into the imports row, move the page's clock on with lookAgain, then wait for the new
 * text. Two others send a file through the program interface and hold the tax authority's answer,
 * so that the states in between last long enough to be seen. The database and
 * settings.outside.anaf are shared by the tests, while the person and the imports are made afresh
 * in each.
 */
import { setTimeout } from 'node:timers/promises';
import type { Page, Route } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { cuiCanonic } from '../../contract/companyCodes.ts';
import { importPlaces } from '../../server/base/work/places.ts';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { runAllVerifications } from '../../server/services/corelatii/index.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { d394 } from '../fixtures/declarations.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile } from '../fixtures/soundBooks/index.ts';
import { startAnaf } from '../peers/anaf.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { programOf } from '../setup/program.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;

// base is filled in here, so it may be read only inside tests and hooks, not while the file is
// being loaded.
beforeAll(async () => {
  ({ base } = await startTestServer());
});

afterAll(closeDatabase);

/** Every page that looks again does so within this time. */
const lookAgain = (page: Page) => page.clock.runFor(10_000);

// The row passes through four states: processing, imported, verified with unfinished still set,
// and verified with unfinished cleared. Four pages stay open through all of them, and what they
// show must follow the row.
test('a page that is open while its import is read, checked and ended gets the whole by itself', async () => {
  const { userId, browser } = await person(base);
  const db = getDatabase();
  const { importId } = await importFixture(db, auditFile(), { userId });
  // The checks run before the row is set back to processing, so their results are already stored.
  // From here on it is the state alone that tells the pages what they may show.
  await runAllVerifications(importId);
  // The text goes straight into the SET clause, so it must be literal SQL written in this test;
  // only the id is bound.
  const become = (state: string) => db.run(`UPDATE imports SET ${state} WHERE id = ?`, [importId]);
  // With no company name yet, the heading has to fall back on the file name, which is why
  // 'martie.xml ·' is awaited below and 'Exemplu SRL ·' only after the file has been read.
  await become("status = 'processing', unfinished = 'run', company_name = NULL, filename = 'martie.xml'");

  const open = async (path: string) => {
    const { page } = await visit(browser);
    // The clock has to be installed before the page loads, so that the timers the page sets are
    // ones that runFor can fire.
    await page.clock.install();
    await page.goto(`${base}/app/import/${importId}${path}`);
    return page;
  };
  // The last path climbs out of the import: /app/import/7/../../dashboard-saft is resolved to
  // /app/dashboard-saft, so one helper opens all four.
  const [statement, results, journal, list] = await Promise.all(
    ['/cash-flow', '/verificari?status=avertisment', '/jurnal', '/../../dashboard-saft'].map(open),
  );
  if (!statement || !results || !journal || !list) throw new Error('A page is missing');
  for (const page of [statement, results, journal]) {
    await page.getByText('Importul este încă în lucru').waitFor();
    await page.getByText('martie.xml ·').waitFor();
    // Half-read books must not show amounts: something like '12,50' anywhere in the main part
    // fails. count() does not wait, so it means something only after the two waits above have
    // shown that the page is drawn.
    expect(
      await page
        .locator('main')
        .getByText(/\d,\d\d/)
        .count(),
    ).toBe(0);
  }
  expect(await statement.getByRole('link', { name: 'Vezi progresul' }).getAttribute('href')).toBe(
    `/app/upload?import=${importId}`,
  );
  await list.getByText('în lucru').waitFor();
  await lookAt(statement, 'import-in-lucru');
  await lookAt(list, 'importuri-in-lucru');
  // This narrow page has no installed clock and is not moved on later; it serves only the notice
  // and its picture.
  const phone = await visit({ ...browser, ...narrow });
  await phone.page.goto(`${base}/app/import/${importId}`);
  await phone.page.getByText('Importul este încă în lucru').waitFor();
  await lookAt(phone.page, 'import-in-lucru-ingust');

  // unfinished stays 'run', so only the reading is over. The statement and the journal need no
  // more than that, while the results page must go on waiting.
  await become("status = 'imported', company_name = 'Exemplu SRL'");
  await Promise.all([statement, results, journal, list].map(lookAgain));
  await statement.getByText('Exemplu SRL ·').waitFor();
  await statement.getByText('Sinteza fluxurilor de numerar').waitFor();
  await journal.getByRole('heading', { name: 'Jurnal (pagina 1 / 1)' }).waitFor();
  await results.getByText('Verificările sunt încă în curs').waitFor();
  // Results are in the database already, yet no table may appear before the status says verified.
  expect(await results.locator('main table').count()).toBe(0);
  await list.getByText('se verifică').waitFor();
  await lookAt(results, 'import-in-verificare');

  // What its reader has opened stays open until the end, and after it.
  await journal.getByPlaceholder('Caută...').fill('neapăsat');
  // The results are now shown although the import is still ending, so the table and the notice
  // 'Importul se încheie' stand side by side.
  await become("status = 'verified'");
  await Promise.all([statement, results, journal, list].map(lookAgain));
  const shown = results.getByRole('region').locator('tbody tr');
  await shown.first().waitFor();
  await results.getByText('Importul se încheie').waitFor();
  // The comparison is stored before the import is marked as ended, so the look that notices the
  // end can also bring the tab for declarations.
  await db.run(
    `INSERT INTO declaration_comparisons (user_id, import_id, declaration_type, results, created_at, error_count)
     VALUES (?, ?, 'D300', '[]', '2025-04-10 08:00:00', 3)`,
    [userId, importId],
  );
  await become('unfinished = NULL, file_path = NULL');
  await Promise.all([statement, results, journal, list].map(lookAgain));
  await results.getByRole('tab', { name: /Corelații Declarații/ }).waitFor();
  for (const page of [statement, results, journal]) {
    await page.getByText('Importul se încheie').waitFor({ state: 'detached' });
  }
  expect(results.url()).toContain('status=avertisment');
  // The text was typed but not confirmed with Enter, so it lives only in the field; a full reload
  // or a rebuilt form would lose it.
  expect(await journal.getByPlaceholder('Caută...').inputValue()).toBe('neapăsat');
  await list.getByText('verificat').waitFor();
});

// These pages are not tied to one import, so while the only file is being read they could easily
// claim that there is nothing to show. Seven of them are opened, with and without a firm in the
// address, and followed to the end.
test('pages over all periods of a firm say that its first file is being read, and get the whole by themselves', async () => {
  const { userId, browser } = await person(base);
  const db = getDatabase();
  const { importId } = await importFixture(db, soundFile('trading', '2025-08'), { userId });
  await runAllVerifications(importId);
  const become = (state: string) => db.run(`UPDATE imports SET ${state} WHERE id = ?`, [importId]);
  await become("status = 'processing', unfinished = 'run'");
  const firm = cuiCanonic(soundFile('trading', '2025-08').header.cui);
  const open = async (path: string, options = browser) => {
    const { page } = await visit(options);
    await page.clock.install();
    await page.goto(`${base}/app/${path}`);
    return page;
  };
  const [history, trade, historyOfFirm, tradeOfFirm, products, firms, correlation] = await Promise.all([
    open('istoric-verificari'),
    open('statistica-ue', { ...browser, ...narrow }),
    open(`istoric-verificari?firma=${firm}`, { ...browser, ...narrow }),
    open(`statistica-ue?firma=${firm}&trim=3&an=2025`),
    open(`analiza-produse?firma=${firm}`),
    open('sinteza-firme'),
    open('correlatie-d394'),
  ]);
  // The keys become part of the picture names, as in firma-in-lucru-history.
  const pages = { history, trade, historyOfFirm, tradeOfFirm, products, firms, correlation };
  for (const [name, page] of Object.entries(pages)) {
    await page.getByText('Importul este încă în lucru').waitFor();
    // These are the phrases for an account without data. The class [ÎI] accepts the word with or
    // without its diacritic. The notice is awaited first because count() looks only once.
    expect(await page.getByText(/Nu există|Nu este încărcată|nu are facturi|[ÎI]ncarcă întâi/).count()).toBe(
      0,
    );
    await lookAt(page, `firma-in-lucru-${name}`);
  }

  await become("status = 'imported'");
  await Promise.all(Object.values(pages).map(lookAgain));
  for (const page of Object.values(pages)) await page.getByText('Verificările sunt încă în curs').waitFor();
  // What needs no results is there as soon as the file has been read.
  await tradeOfFirm.getByText('Germania (DE)').waitFor();
  await products.getByText('Luni acoperite').waitFor();
  await firms.getByText('Băcănia Dealul Verde SRL', { exact: true }).waitFor();

  await become("status = 'verified', unfinished = NULL");
  await Promise.all(Object.values(pages).map(lookAgain));
  // This page was opened without a firm, so one has to be searched for before it has a rate to
  // show; historyOfFirm has its firm from the address.
  await history.getByLabel('CUI Firmă').fill('srl');
  await history.keyboard.press('Enter');
  for (const page of [history, historyOfFirm]) {
    await page.locator('.stat', { hasText: 'Ultima Conformitate' }).getByText(/\d%/).waitFor();
  }
  // Here too the firm was not in the address and is picked by hand, by the same canonical code
  // that the other addresses carry.
  await trade.getByLabel('Firma').selectOption(firm);
  await tradeOfFirm.getByText('Germania (DE)').waitFor();
  await firms.getByText('Băcănia Dealul Verde SRL', { exact: true }).waitFor();
  await correlation.getByText('Nu s-au găsit potriviri automate').waitFor();
  for (const page of Object.values(pages)) {
    await page.getByText('Verificările sunt încă în curs').waitFor({ state: 'detached' });
  }
});

// FIRMA is replaced by the fixture's firm code when the address is built. Each path is tried with
// the list of imports answering late, and then with the other answers late.
test.each([
  'comparatie',
  'istoric-verificari?firma=FIRMA',
  'statistica-ue',
  'statistica-ue?firma=FIRMA&trim=3&an=2025',
  'analiza-produse?firma=FIRMA',
  'sinteza-firme',
])('%s never says that nothing was uploaded, whichever answer comes late', async (path) => {
  const { userId, browser } = await person(base);
  const db = getDatabase();
  const { importId } = await importFixture(db, soundFile('trading', '2025-08'), { userId });
  await db.run("UPDATE imports SET status = 'processing', unfinished = 'run' WHERE id = ?", [importId]);
  const { page } = await visit(browser);
  await page.clock.install();
  // A false message may stand for a moment only, which a wait or a count would miss. The observer
  // is in place before the page's own scripts and notes each match in window.untrue. The body may
  // not exist at the first changes, hence the optional access.
  await page.addInitScript(`
    window.untrue = [];
    new MutationObserver(() => {
      const told = /Nu există|Nu este încărcată|nu are facturi|[ÎI]ncarcă întâi/.exec(document.body?.innerText);
      if (told) window.untrue.push(told[0]);
    }).observe(document, { subtree: true, childList: true, characterData: true });
  `);
  const late = async (route: Route) => {
    // This delay runs in the test process on real time, so moving the page's clock does not
    // shorten it.
    await setTimeout(300);
    await route.continue();
  };
  // The closing $ limits this to the list itself; an address such as /api/imports/7 is not held
  // up.
  const imports = /\/api\/imports$/;
  await page.route(imports, late);
  await page.goto(
    `${base}/app/${path.replace('FIRMA', cuiCanonic(soundFile('trading', '2025-08').header.cui))}`,
  );
  const notice = page.getByText('Importul este încă în lucru');
  await notice.waitFor();

  await page.unroute(imports);
  // Now the roles are turned round. The slash after imports leaves the plain list undelayed, so
  // the page can learn that the import has ended before its own data arrives.
  const others = /\/api\/(comparatie|istoric|statistica|analiza|sinteza|imports\/)/;
  await page.route(others, late);
  await db.run("UPDATE imports SET status = 'verified', unfinished = NULL WHERE id = ?", [importId]);
  // The wait is set up before the clock moves, since an answer that came earlier would not be
  // counted.
  const answered = page.waitForResponse(others);
  await lookAgain(page);
  await answered;
  await notice.waitFor({ state: 'detached' });
  expect(await page.evaluate('window.untrue')).toEqual([]);
});

// Two imports of the same file give the search two matches; only the second is put back to
// processing.
test('whoever searches the list of imports keeps his place while one is read', async () => {
  const { userId, browser } = await person(base);
  const db = getDatabase();
  await importFixture(db, auditFile(), { userId });
  const { importId } = await importFixture(db, auditFile(), { userId });
  await db.run("UPDATE imports SET status = 'processing', unfinished = 'run' WHERE id = ?", [importId]);
  const { page } = await visit(browser);
  await page.clock.install();
  await page.goto(`${base}/app/dashboard-saft?cauta=exemplu`);
  const place = page.getByRole('status').filter({ hasText: '/2' });
  await place.getByText('1/2').waitFor();
  await page.getByLabel('Caută în importuri').press('Enter');
  await place.getByText('2/2').waitFor();
  await db.run("UPDATE imports SET status = 'imported' WHERE id = ?", [importId]);
  await lookAgain(page);
  // Seeing the new state first proves that the list has been refreshed, so the '2/2' read next is
  // not left over from before.
  await page.getByText('se verifică').waitFor();
  expect(await place.innerText()).toBe('2/2');
});

test('what a program sends is followed from its place in the queue to the results', async () => {
  const { userId, browser } = await person(base);
  const program = await programOf(userId, () => base);
  const anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  anaf.fault = 'held';
  // The executor of a promise runs at once, so release is the real resolver before anyone calls
  // it; the empty function only gives it a first value.
  let release = () => {};
  const held = new Promise<void>((resolve) => (release = resolve));
  // Both uses last until release() is called. With these places taken, the import sent next has to
  // queue and reports place 1.
  const holders = [importPlaces.use(() => held), importPlaces.use(() => held)];
  // Not awaited here, because the answer is wanted only after the pages have been watched.
  const sent = program.send('/api/v1/upload/saft', 'file', {
    name: 'martie.xml',
    content: auditFile().xml(),
  });
  try {
    const { page } = await visit(browser);
    await page.clock.install();
    const list = async () => (await program.ask('/api/v1/imports')).body.imports as { id: number }[];
    // The import must be listed before the page opens, or there would be no link to follow.
    await expect.poll(async () => (await list()).length).toBe(1);
    await page.goto(`${base}/app/dashboard-saft`);
    await page.getByRole('link', { name: 'Sumar' }).click();
    await page.getByText('Importul este încă în lucru').waitFor();
    await page.getByRole('link', { name: 'Vezi progresul' }).click();
    await page.getByText('În așteptare, locul 1 la rând.').waitFor();
    await page.goBack();
    await page.getByText('Importul este încă în lucru').waitFor();

    release();
    // Once the authority has been asked, its held answer keeps the import in its checks, so the
    // page can be looked at without a race.
    await expect.poll(() => anaf.asked.length).toBeGreaterThan(0);
    await lookAgain(page);
    await page.getByText('Verificările sunt încă în curs').waitFor();
    await page.getByText('Totaluri Balanță').waitFor();
    await lookAt(page, 'sumar-in-verificare');
    anaf.release();
    await sent;
    await lookAgain(page);
    await page.getByRole('link', { name: /^Balanță \d+ OK/ }).waitFor();
    expect(await page.getByText('Verificările sunt încă în curs').count()).toBe(0);
  } finally {
    // The setting is shared with later tests, so it is put back even after a failure. Calling
    // release() a second time does nothing, as a promise settles once. Waiting for the holders and
    // the upload keeps their work from running on into the next test.
    settings.outside.anaf = '';
    release();
    await anaf.close();
    await Promise.all([...holders, sent]);
  }
});

test('a declaration that a program sends says that it is checked, and then what was found', async () => {
  const { userId, browser } = await person(base);
  const program = await programOf(userId, () => base);
  const anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  anaf.fault = 'held';
  const sent = program.send('/api/v1/upload/d394', 'file', { name: 'd394.xml', content: d394() });
  try {
    // The page is opened only once the check is waiting on the authority, so the declaration is
    // sure to be found in progress.
    await expect.poll(() => anaf.asked.length).toBeGreaterThan(0);
    const { page } = await visit(browser);
    await page.clock.install();
    await page.goto(`${base}/app/d394`);
    await page.getByText('În lucru').click();
    await page.getByText('Declarația este încă în lucru').waitFor();
    anaf.release();
    // The upload has to be answered before the clock moves, so that the next look finds the
    // results.
    await sent;
    await lookAgain(page);
    await page.getByRole('heading', { name: /^Rezultate verificare D394/ }).waitFor();
    expect(await page.getByText('Declarația este încă în lucru').count()).toBe(0);
  } finally {
    settings.outside.anaf = '';
    await anaf.close();
    await sent;
  }
});

test('a page whose import fails meanwhile says what to do', async () => {
  const { userId, browser } = await person(base);
  const db = getDatabase();
  const { importId } = await importFixture(db, auditFile(), { userId });
  await db.run("UPDATE imports SET status = 'processing', unfinished = 'run' WHERE id = ?", [importId]);
  const { page } = await visit(browser);
  await page.clock.install();
  await page.goto(`${base}/app/import/${importId}/balanta`);
  await page.getByText('Importul este încă în lucru').waitFor();
  // Here a failure means that the row is gone: the open page asks for an import that no longer
  // exists and must explain that, not keep saying that it is in progress.
  await db.run('DELETE FROM imports WHERE id = ?', [importId]);
  await lookAgain(page);
  await page.getByText('Importul nu s-a încheiat').waitFor();
  await lookAt(page, 'import-esuat');
});

test('one that a stop has cut off names itself', async () => {
  const { userId, browser } = await person(base);
  const db = getDatabase();
  const { importId } = await importFixture(db, auditFile(), { userId });
  // Unlike the deleted one, this import keeps its row, with an error status and no accounts. The
  // page is opened after the fact, so no clock is needed.
  await db.run("UPDATE imports SET status = 'error', total_accounts = 0 WHERE id = ?", [importId]);
  const { page } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}/bilant-contabil`);
  await page.getByText('Importul s-a întrerupt').waitFor();
  await lookAt(page, 'import-intrerupt-gol');
});
