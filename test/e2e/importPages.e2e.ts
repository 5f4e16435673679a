/*
 * Tests the pages of a single import and the list of imports: summary, journal, invoices,
 * payments, paper and keyboard. Data comes from small fixture files, or from `storeLargeImport`
 * where paging and speed matter. Several tests hold back or fail chosen requests, to fix an order
 * of events that would otherwise be left to chance. Most of them also go back, reload or change
 * the address, because search, page and tab must survive that. `rowsAreThere` is the common sign
 * that a page of the journal has arrived.
 */
import { execFileSync } from 'node:child_process';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { storeLargeImport } from '../../bench/largeImport.ts';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { runAllVerifications } from '../../server/services/corelatii/index.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { lookAt, narrow, typeAtOnce, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
});

afterAll(closeDatabase);

test('the summary tells what an import holds, leads to the results of a category, and is kept as a report', async () => {
  const { userId, browser } = await person(base);
  const file = auditFile();
  // A closing balance that the postings do not explain gives the verifications a problem to find.
  file.account('5121').closing_debit_balance = 7;
  const { importId } = await importFixture(getDatabase(), file, { userId });
  await runAllVerifications(importId);

  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}`);
  await page.getByText('Contabilitate de angajament').waitFor();
  // The browser remembers the last import that was opened. Storage keeps only text, hence the
  // comparison with a string.
  expect(await page.evaluate('localStorage.lastImportId')).toBe(String(importId));
  // The opening balances of both sides.
  expect(await page.getByText('22.380,00').count()).toBe(2);
  await lookAt(page, 'sumar');

  await page.getByRole('combobox', { name: 'Limba raportului' }).selectOption('en');
  // Both run together, so the wait for the download is in place before the button is pressed.
  const [report] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'Raport PDF', exact: true }).click(),
  ]);
  expect(report.suggestedFilename()).toBe('Report_SAF-T_Exemplu_SRL_03_2025.pdf');

  await page.getByRole('button', { name: 'Salvează' }).click();
  // Enter accepts the name that the dialog proposes, and the row read below must hold that name.
  await page.getByRole('dialog').getByRole('textbox', { name: 'Nume raport' }).press('Enter');
  await page.getByText('Raport salvat cu succes!').waitFor();
  expect(
    await getDatabase().get('SELECT name, route, type FROM saved_reports WHERE user_id = ?', [userId]),
  ).toEqual({ name: 'Raport Exemplu SRL — 3/2025', route: `/import/${importId}`, type: 'detalii' });

  await page.getByRole('link', { name: /^Balanță \d+ OK/ }).click();
  await page.getByRole('button', { name: 'Balanță', pressed: true }).waitFor();
  expect(faults).toEqual([]);

  // Another user with the same server and the real id. The pages may show neither the firm nor an
  // empty list, since an empty list would suggest that the import exists.
  const stranger = await visit((await person(base)).browser);
  for (const path of ['', '/jurnal', '/facturi']) {
    await stranger.page.goto(`${base}/app/import/${importId}${path}`);
    await stranger.page.getByText('Import negăsit').first().waitFor();
    expect(await stranger.page.getByText(/Nicio|Exemplu SRL/).count()).toBe(0);
  }
  // Read as a property, a key that was never stored gives undefined. An import that was not found
  // must not be remembered as the last one.
  expect(await stranger.page.evaluate('localStorage.lastImportId')).toBeUndefined();
  // Trying again could not help here, so only the way to the list is offered.
  expect(await stranger.page.getByRole('button', { name: 'Încearcă din nou' }).count()).toBe(0);
  await lookAt(stranger.page, 'import-negasit');
  await stranger.page.getByRole('link', { name: 'Lista importurilor' }).click();
  await stranger.page.getByText('Niciun import SAF-T încă.').waitFor();
});

test('"back" returns to the same search, page and place of a list', async () => {
  const { userId, browser } = await person(base);
  const db = getDatabase();
  // A thousand lines at a hundred to the page make the ten pages that the journal shows at the end
  // of this test.
  const importId = await storeLargeImport(db, userId, 1000);
  // Seventy more rows make the list longer than its box, so that a match has to be scrolled to.
  for (let n = 0; n < 70; n += 1) {
    await db.run(
      "INSERT INTO imports (user_id, filename, company_name, data_import, status) VALUES (?, 'd406.xml', ?, '2025-04-11T08:00:00.000Z', 'verified')",
      [userId, `Firma ${n} Construcții SRL`],
    );
  }
  const { page, faults } = await visit(browser);
  const back = async (url: RegExp) => {
    await page.goBack();
    await page.waitForURL(url);
  };

  await page.goto(`${base}/app/dashboard-saft`);
  // Typed in small letters and without diacritics. The space after the 7 keeps numbers such as 17
  // and 70 out, so exactly one firm matches.
  await page.getByPlaceholder('Caută CIF sau firmă...').fill('firma 7 constructii');
  await page.getByText('1/1').waitFor();
  await page.waitForURL(/cauta=/);
  const list = page.getByRole('region', { name: 'Importuri recente' });
  const scrolled = () => list.evaluate((box) => Math.round(box.scrollTop));
  await expect.poll(scrolled).toBeGreaterThan(500);
  // It goes there smoothly, and rows above may still come.
  let place = 0;
  // Returns how far the list has moved since the last call and keeps the new position. The first
  // call measures from 0 and so gives more than 500, which means that at least two readings half a
  // second apart are needed before the list counts as at rest. `place` then holds the position
  // that "back" must restore.
  const movedOn = async () => {
    const before = place;
    place = await scrolled();
    return place - before;
  };
  await expect.poll(movedOn, { interval: 500 }).toBe(0);
  // The row of the match is the one marked as current.
  await page.locator('tr[aria-current]').getByRole('link', { name: 'Sumar' }).click();
  await page.getByRole('heading', { name: 'Sumar import' }).waitFor();
  await back(/cauta=/);
  await page.getByText('1/1').waitFor();
  // Names may wrap otherwise while the rows above still come: the match stays in the middle, give or take a row.
  await expect.poll(async () => Math.abs((await scrolled()) - place)).toBeLessThan(60);

  await page.goto(`${base}/app/import/${importId}/jurnal`);
  // Capitals must find the lines all the same. The hits fill three pages, so there is a second
  // page to come back to.
  await page.getByPlaceholder('Caută...').fill('LINIA 1');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Jurnal (pagina 1 / 3)' }).waitFor();
  await page.getByRole('button', { name: 'Următor ›' }).click();
  await page.waitForURL(/pagina=2/);
  await page.getByRole('link', { name: 'Import', exact: true }).click();
  await page.getByRole('heading', { name: 'Sumar import' }).waitFor();
  await back(/pagina=2/);
  await page.getByRole('heading', { name: 'Jurnal (pagina 2 / 3)' }).waitFor();
  // The words must stand in the box again, not only in the address.
  expect(await page.getByPlaceholder('Caută...').inputValue()).toBe('LINIA 1');
  // The tab leads to the whole journal.
  await page
    .getByRole('navigation', { name: 'Importul curent' })
    .getByRole('link', { name: 'Jurnal' })
    .click();
  await page.getByRole('heading', { name: 'Jurnal (pagina 1 / 10)' }).waitFor();
  expect(faults).toEqual([]);
});

test('a search that is typed while the next page is on its way does not call it off, and "back" finds it', async () => {
  const { userId, browser } = await person(base);
  await importFixture(getDatabase(), auditFile(), { userId });
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/dashboard-saft`);
  const search = page.getByPlaceholder('Caută CIF sau firmă...');
  await search.waitFor();
  // `held` stays open until `arrive` is called. The function given to a promise runs at once, so
  // `arrive` is already the real one when the next line begins.
  let arrive = () => {};
  const held = new Promise<void>((resolve) => (arrive = resolve));
  // The script of the calendar page is held back, which keeps the change of page under way while
  // the search is being typed.
  await page.route('**/assets/CalendarFiscal*.js', async (route) => held.then(() => route.continue()));
  await page.getByRole('link', { name: 'Calendar Fiscal' }).click();
  await search.pressSequentially('exemplu');
  // The search is in the address before the script is let through. The calendar must still open,
  // and going back must find the search with its one match.
  await page.waitForURL(/cauta=exemplu/);
  arrive();
  await page.getByRole('heading', { name: 'Calendar Fiscal' }).waitFor();
  await page.goBack();
  await page.getByText('1/1').waitFor();
  expect(faults).toEqual([]);
});

test('every page of an import says what its upload did not bring', async () => {
  const { userId, browser } = await person(base);
  const db = getDatabase();
  const { importId } = await importFixture(db, auditFile(), { userId });
  await runAllVerifications(importId);
  // Written straight into the database, as though the upload had brought a declaration that could
  // not be read.
  await db.run("UPDATE imports SET unread_declarations = 'D394 d394.xml' WHERE id = ?", [importId]);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}/verificari`);
  await page.getByText('D394 d394.xml').waitFor();
  await lookAt(page, 'declaratie-necitita');

  // The same import now counts as broken off, and both its summary and its balance must say so.
  await db.run("UPDATE imports SET status = 'error' WHERE id = ?", [importId]);
  for (const path of ['', '/balanta']) {
    await page.goto(`${base}/app/import/${importId}${path}`);
    await page.getByText('Importul s-a întrerupt').waitFor();
  }
  await lookAt(page, 'import-intrerupt');
  await page.goto(`${base}/app/dashboard-saft`);
  await page.getByText('întrerupt').first().waitFor();
  expect(faults).toEqual([]);
});

test('a journal of 200,000 lines is turned page by page and searched without a wait', async () => {
  const { userId, browser } = await person(base);
  const importId = await storeLargeImport(getDatabase(), userId, 200_000);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}/jurnal`);
  await page.getByText('Note contabile — 200.000 de înregistrări').waitFor();
  const title = (text: string) => page.getByRole('heading', { name: `Jurnal (pagina ${text})` }).waitFor();
  const turn = (name: string) => page.getByRole('button', { name }).click();
  await lookAt(page, 'jurnal');

  // A hundred lines hold 25 entries of four lines, each in one shade and none like its neighbours.
  const shades = await page
    .locator('tbody tr')
    .evaluateAll((rows) => rows.map((row) => row.getAttribute('data-shade') ?? '0').join(''));
  // Four shades for four entries of four lines make a pattern of 16 characters. Seven of them are
  // 112, cut to the 100 rows of a page; the 25th entry begins the cycle again with shade 0.
  expect(shades).toBe('0000111122223333'.repeat(7).slice(0, 100));

  const pager = page.getByRole('button', { name: 'Ultima »' });
  // The position is rounded to whole pixels. It is taken on the first page and compared on the
  // last, so that the buttons stay under the pointer of someone who keeps pressing.
  const placeOfPager = async () => {
    const { x, y } = (await pager.boundingBox()) ?? { x: 0, y: 0 };
    return [Math.round(x), Math.round(y)];
  };
  const place = await placeOfPager();
  const limit = 5000;
  // Measures the way from the first page to the last, in milliseconds, until rows are there. After
  // a slow run it returns to page 1, because the next attempt needs the same starting point; after
  // a quick one it stays on page 2000, where the steps below go on.
  const waitForLast = async () => {
    const start = performance.now();
    await turn('Ultima »');
    await title('2000 / 2000');
    await rowsAreThere(page);
    const wait = performance.now() - start;
    if (wait < limit) return wait;
    // A busy machine may take as long once.
    await turn('« Prima');
    await title('1 / 2000');
    return wait;
  };
  await expect.poll(waitForLast, { timeout: 60_000 }).toBeLessThan(limit);
  expect(await placeOfPager()).toEqual(place);

  // The reply to the first press comes last.
  let arrive = () => {};
  const held = new Promise<void>((resolve) => (arrive = resolve));
  // The reply for page 1999 is held while the reader already goes on to page 1.
  await page.route('**/jurnal-lines?page=1999&*', async (route) => held.then(() => route.continue()));
  const late = page.waitForResponse('**/jurnal-lines?page=1999&*');
  await turn('‹ Anterior');
  await turn('« Prima');
  await rowsAreThere(page);
  arrive();
  // Only when the late reply has arrived completely does the check mean anything: title and rows
  // must still be those of page 1.
  await (await late).finished();
  await title('1 / 2000');
  await page.getByText('01.03.2025').first().waitFor();

  const box = page.getByPlaceholder('Caută...');
  await box.fill('notei 4999');
  // Words that were typed but not sent do not take part in turning the page, so this is page 2 of
  // the whole journal.
  await turn('Următor ›');
  await title('2 / 2000');
  await box.press('Enter');
  // The words match entry 4999 and entries 49990 to 49999. These are 11 entries of four lines
  // each, 44 in all, which fit on one page and need no pager.
  await page.getByText('Note contabile — 44 de înregistrări').waitFor();
  await title('1 / 1');
  expect(await pager.count()).toBe(0);
  await box.fill('nimic de acest fel');
  await page.getByRole('button', { name: 'Caută', exact: true }).click();
  await page.getByText('Nicio înregistrare găsită').waitFor();
  // Escape drops the search and brings back the whole journal.
  await box.press('Escape');
  await page.getByText('Note contabile — 200.000 de înregistrări').waitFor();
  expect(faults).toEqual([]);
});

test('invoices of one number stay apart; a list that fails says so and comes when it is opened again', async () => {
  const { userId, browser } = await person(base);
  const file = auditFile();
  // Two suppliers use the same invoice number, so the number alone cannot tell which lines belong
  // to which invoice.
  file.purchase({ supplier: 'Hârtie & Co', invoice_no: '1', lines: [{ account_id: '604', amount: 100 }] });
  file.purchase({ supplier: 'Papetărie SRL', invoice_no: '1', lines: [{ account_id: '628', amount: 250 }] });
  // The 51 sales, S-0 to S-50, are one more than a page of 50 holds, so there is a second page to
  // search from.
  for (let n = 0; n < 51; n += 1) {
    file.sale({
      customer: 'Atelier Nord SRL',
      invoice_no: `S-${n}`,
      lines: [{ account_id: '704', amount: n }],
    });
  }
  const count = file.sales.length;
  const { importId } = await importFixture(getDatabase(), file, { userId });

  const { page } = await visit(browser);
  const searches: string[] = [];
  page.on('request', (request) => {
    // Keeps the query of each request for invoices that carries a search, to count afterwards how
    // often the server was asked.
    const { pathname, search, searchParams } = new URL(request.url());
    if (pathname.endsWith('/facturi') && searchParams.get('search')) searches.push(search);
  });
  // The list of payments fails for as long as this route stands.
  await page.route('**/plati/plati?*', (route) =>
    route.fulfill({ status: 500, json: { error: 'Baza de date e oprită' } }),
  );
  await page.goto(`${base}/app/import/${importId}/facturi`);
  const dialog = page.getByRole('dialog', { name: 'Factură 1' });
  for (const [supplier, amount, total] of [
    ['Hârtie & Co', '100,00', '119,00'],
    ['Papetărie SRL', '250,00', '297,50'],
  ] as const) {
    const row = page
      .getByRole('row')
      .filter({ hasText: /^1\d\d\.\d\d\.\d{4}/ })
      .filter({ hasText: supplier });
    // Total and net amount stand in neighbouring cells. With 19% VAT, 100,00 becomes 119,00 and
    // 250,00 becomes 297,50.
    expect(await row.innerText()).toContain(`${total}\t${amount}`);
    await row.press('Enter');
    await dialog.getByRole('row', { name: `Total ${amount}` }).waitFor();
    // Head, one line and total. Lines of the other invoice with this number would make more.
    expect(await dialog.getByRole('row').count()).toBe(3);
    if (supplier === 'Hârtie & Co') await lookAt(page, 'factura');
    await page.keyboard.press('Tab');
    // Tab must have brought the focus to the close button inside the dialog, and Enter there
    // closes it.
    await dialog.getByRole('button', { name: 'Închide' }).and(page.locator(':focus')).press('Enter');
    await dialog.waitFor({ state: 'hidden' });
  }

  // The count is a dash because the list could not be loaded.
  await page.getByRole('tab', { name: 'Plăți (-)' }).click();
  await page.getByText('Baza de date e oprită').waitFor();
  await page.unroute('**/plati/plati?*');
  await page.getByRole('tab', { name: `Facturi Emise (${count})` }).click();
  await page.getByText(`Pagina 1 din 2 (${count} de facturi)`).waitFor();
  await page.getByRole('button', { name: 'Următor →' }).click();
  await page.getByText(`Pagina 2 din 2 (${count} de facturi)`).waitFor();
  // The search starts from page 2. It finds S-5 and S-50, which explains the count of two.
  await typeAtOnce(page.getByPlaceholder('Caută după nr. factură sau client...'), 'S-5');
  await page.getByRole('tab', { name: 'Facturi Emise (2)' }).waitFor();
  await page.waitForURL(/tab=sales&cauta=S-5/);
  // One request for the finished text, and for page 1. A request with page 2 or with half a word
  // would lengthen this list.
  expect(searches).toEqual(['?tip=sales&page=1&limit=50&search=S-5']);

  // Opening the tab again must ask the server anew and not repeat the earlier failure.
  await page.getByRole('tab', { name: 'Plăți' }).click();
  await page.getByRole('tab', { name: 'Plăți (1)' }).waitFor();
  await page.getByRole('row', { name: /Papetărie SRL.*1\.190,00/ }).waitFor();
  await lookAt(page, 'facturi-plati');
});

test('a link leads to one payment among many, and "back" to the page that was in view', async () => {
  const { userId, browser } = await person(base);
  const file = auditFile();
  // These 120 receipts and the one that the fixture already has give 121, or three pages of up to
  // 50.
  for (let n = 1; n <= 120; n += 1) {
    const received = { payment_ref_no: `I-${n}`, transaction_date: '2025-03-22' };
    file.receive({ customer: 'Atelier Nord SRL', amount: n, ...received });
  }
  const { importId } = await importFixture(getDatabase(), file, { userId });
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}/facturi?plata=I-77`);
  // The address names a payment and no page, so the page must find out by itself that it stands on
  // the second and mark its row.
  const found = page.locator('[aria-current=true]').filter({ hasText: 'I-77' });
  await found.waitFor();
  await expect.poll(() => found.isVisible()).toBe(true);
  await page.getByText('Pagina 2 din 3 (121 de încasări)').waitFor();
  await page.getByRole('tab', { name: 'Plăți (1)' }).waitFor();
  await lookAt(page, 'facturi-incasari');

  await page.getByRole('button', { name: '← Anterior' }).click();
  // An exact name is needed, since I-2 is also the beginning of I-20.
  await page.getByRole('cell', { name: 'I-2', exact: true }).waitFor();
  await page.getByRole('link', { name: 'Jurnal', exact: true }).first().click();
  await page.getByRole('heading', { name: 'Jurnal General' }).waitFor();
  await page.goBack();
  // The reader had turned to page 1 before leaving. Going back must lead there and not to page 2,
  // where the payment in the first address stands.
  await page.getByText('Pagina 1 din 3').waitFor();
  await page.getByRole('cell', { name: 'I-2', exact: true }).waitFor();
  expect(faults).toEqual([]);
});

test('on a phone the pages fit the window', async () => {
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), auditFile(), { userId });
  const { page, faults } = await visit({ ...narrow, ...browser });
  for (const [path, ready] of [
    ['', 'Totaluri Jurnal'],
    ['/jurnal', 'Închidere TVA'],
    ['/facturi', 'Papetărie SRL'],
    ['/balanta', 'Capital subscris vărsat'],
  ] as const) {
    await page.goto(`${base}/app/import/${importId}${path}`);
    await page.getByText(ready).first().waitFor();
    expect(await page.evaluate('document.documentElement.scrollWidth')).toBe(390);
    // The summary has an empty path and takes the name 'sumar'; '/jurnal' becomes 'jurnal'.
    await lookAt(page, `${path.slice(1) || 'sumar'}-telefon`);
  }
  expect(faults).toEqual([]);
});

test('every sheet of paper holds something, and those of a table name its columns', async () => {
  const { userId, browser } = await person(base);
  const file = auditFile();
  // Sixty more suppliers make the table longer than one sheet, so the repetition of its head can
  // be seen.
  for (let i = 1; i <= 60; i++) file.supplier(`Furnizorul ${i} SRL`, { opening_credit_balance: i });
  const { importId } = await importFixture(getDatabase(), file, { userId });
  await runAllVerifications(importId);
  const { page } = await visit(browser);
  // Each row gives a path, a text that shows the page is ready, a column name wanted on every
  // sheet, and a text wanted on the last. An empty string is contained in any text, so it switches
  // that check off.
  for (const [path, ready, head, end] of [
    [`import/${importId}/verificari`, 'Toate (', 'Detalii', 'Pagina 1 din 2 · '],
    [`import/${importId}/raport-furnizori`, 'Furnizorul 9 SRL', 'SF Credit', ''],
    ['', 'Evoluția ultimelor verificări', '', ''],
  ] as const) {
    await page.goto(`${base}/app/${path}`);
    await page.getByText(ready).first().waitFor();
    const input = await page.pdf({ preferCSSPageSize: true });
    // `pdftotext` has to be installed; it reads the PDF from standard input and writes to standard
    // output. It ends each page with a form feed, so two sheets split into three pieces, of which
    // the last, empty one is dropped.
    const sheets = execFileSync('pdftotext', ['-', '-'], { input }).toString().split('\f').slice(0, -1);
    expect(sheets.length).toBeGreaterThan(1);
    // Collects the sheets that are blank or lack the column name; there must be none.
    expect(sheets.filter((text) => !text.trim() || !text.includes(head))).toEqual([]);
    expect(sheets.at(-1)).toContain(end);
  }

  // Firefox copies the page as soon as it has told of it: by then its tables must fit the sheet.
  await page.goto(`${base}/app/dashboard-saft`);
  await page.locator('main tbody').getByText('Exemplu SRL').waitFor();
  // The event is sent and the headings are counted in the same breath, so a table that adapts only
  // afterwards would still show its old columns.
  const columns = "dispatchEvent(new Event('beforeprint')); document.querySelectorAll('main th').length";
  expect(await page.evaluate(columns)).toBe(1);
});

test('whoever walks back by keyboard sees where they are', async () => {
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), auditFile(), { userId });
  await runAllVerifications(importId);
  // The low window comes after the signed-in options and wins over them. It makes the rows scroll
  // under the bar and the head of the table.
  const { page } = await visit({ ...browser, viewport: { width: 1280, height: 720 } });
  for (const path of ['verificari', 'balanta']) {
    await page.goto(`${base}/app/import/${importId}/${path}`);
    const inRows = page.locator('tbody').locator('a, button');
    await inRows.first().waitFor();
    // Starting from the last control and stepping backwards makes the browser scroll upwards,
    // where focus can end up beneath what stays fixed at the top.
    await inRows.last().focus();
    const hidden: string[] = [];
    for (let step = 0; step < 40; step += 1) {
      await page.keyboard.press('Shift+Tab');
      // An empty string means that nothing lies over the middle of the focused element. Otherwise
      // its text is kept, so that a failure names what was hidden.
      hidden.push(await page.evaluate(whatHidesFocus));
    }
    expect(hidden.filter(Boolean)).toEqual([]);
  }
});

/** Runs in the page: the name of the focused element when the bar above or a table's head lies over it. */
const whatHidesFocus = `(() => {
  const focused = document.activeElement;
  const { x, y, width, height } = focused.getBoundingClientRect();
  const above = document.elementFromPoint(x + width / 2, y + height / 2)?.closest('.top-bar, thead');
  return above && !above.contains(focused) ? focused.textContent.trim() : '';
})()`;

/**
 * Resolves once the loading notice is gone and a first line of the journal stands in the table.
 * The notice is awaited first, because rows of the page before may still be there while it shows;
 * if there is no notice, that wait ends at once.
 */
async function rowsAreThere(page: Page): Promise<void> {
  await page.getByText('Se încarcă...').waitFor({ state: 'detached' });
  await page
    .getByRole('cell', { name: /Linia \d/ })
    .first()
    .waitFor();
}
