/*
 * Stores hand-made verification results for an import and follows them in the browser, down to
 * journal entries, invoices, payments and partners. Each test calls `importWith` with an empty
 * array, adds its results once the import exists, and calls `store` before it opens the page; the
 * order matters because results may refer to ids that only the import creates. The tests also hold
 * the list to its promises about filters, going back, very long lists and re-verification.
 */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import {
  addResult,
  type VerificationResult,
  type ResultSubject,
} from '../../server/services/corelatii/results.ts';
import { buildContinuityTable } from '../../server/services/corelatii/resultTables.ts';
import { findRule } from '../../server/services/corelatii/rules/index.ts';
import { saveResults } from '../../server/services/corelatii/storedResults.ts';
import { enrichResultsWithTips } from '../../server/services/corelatii/suggestions.ts';
import { auditFile, credit, debit } from '../fixtures/auditFile.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
});

afterAll(closeDatabase);

/** An import with a faulty entry on a Saturday and these results; and the browser of its owner. */
async function importWith(results: VerificationResult[]) {
  // The entry has a debit of 100 against a credit of 90, so it is 10 out of balance. The
  // re-verification test relies on this: the real verification has to report "Debit ≠ Credit" by
  // itself. The "&" in the description shows whether text is escaped once, twice or not at all.
  const file = auditFile();
  const entry = file.post([debit('604', 100), credit('401', 90)], {
    transaction_date: '2025-03-08',
    description: 'Hârtie & toner',
  });
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), file, { userId });
  const supplier = file.supplier('Papetărie SRL').supplier_id;
  // Empty if the file has no purchases; the invoice result of the first test needs a real number
  // here.
  const invoice = file.purchases[0]?.invoice_no ?? '';
  // `store` goes back to the caller unused. It keeps hold of the same array, so it saves whatever
  // has been added by the time it is called; anything added later is not stored.
  return { importId, userId, browser, entry: entry.transaction_id, invoice, supplier, store };

  async function store() {
    enrichResultsWithTips(results);
    await saveResults(getDatabase(), importId, [results]);
  }
}

test('from a result down to the journal lines behind it', async () => {
  const results: VerificationResult[] = [];
  const { importId, userId, browser, entry, invoice, supplier, store } = await importWith(results);
  // The id of the credit line exists only in the database. It goes into the subject of the first
  // result, which lets the page mark that line as the one with the problem.
  const line = await getDatabase().get<{ id: number }>(
    "SELECT id FROM transaction_lines WHERE import_id = ? AND transaction_id = ? AND account_id = '401'",
    [importId, entry],
  );
  // Fills in what the results of this test have in common. The amount is long on purpose of the
  // height check further down: it must still fit on one line of its column.
  const add = (
    code: string,
    status: 'eroare' | 'avertisment' | 'ok',
    title: string,
    details: string,
    subject?: ResultSubject,
  ) =>
    addResult(results, 'Jurnal', title, code, status, details, 987_654_321.09, 90, 'Legea 82/1991', subject);
  add('JRN-001', 'eroare', 'Debit ≠ Credit', 'Hârtie &amp; toner', {
    kind: 'transaction',
    code: entry,
    line: line?.id,
  });
  // This and the next result share a code, so the page folds them into one row, "2 documente
  // afectate", which has to be opened before "Materiale" can be reached.
  add('COR-002', 'eroare', 'Neconcordanță 604', 'Materiale', { kind: 'account', code: '604' });
  add('COR-002', 'eroare', 'Neconcordanță 401', 'Furnizori', { kind: 'account', code: '401' });
  add('DUB-001', 'eroare', 'Cumpărată de 2 ori', 'Risc', { kind: 'purchase', code: invoice });
  // The HTML comments here and in the next result are marks for the page, not text for the reader.
  // One gives the supplier whose payments are shown under "Detalii"; neither may appear on the
  // page, as is checked below.
  add('PAY-002', 'avertisment', 'Plăți neconcordante', `Două sume.\n<!--PAYDETAIL:${supplier}-->`);
  add('FRN-001', 'avertisment', 'Sold analitic', 'Diferență: 10.\n<!--COMPARE:suppliers:401.1-->');
  add('ABC-001', 'avertisment', 'Fără sfaturi', 'Cont 604', { kind: 'account', code: '604' });
  // A link of this shape opens the entries of its day in a dialog. Its `href` is "#", so the
  // address is compared afterwards to see that the click did not change it.
  const day = '<a href="#" class="wkd-date-link" data-wkd-date="2025-03-08">2025-03-08 (Sâmbătă)</a>';
  add(
    'WKD-001',
    'avertisment',
    'Zile nelucrătoare',
    `Din 9.<br><strong>Top:</strong><ul><li>${day}</li></ul>`,
  );
  // Details may carry text from elsewhere. The image must not become an element, while the line
  // break between the two words has to survive.
  add('RAU-001', 'avertisment', 'Text străin', 'Unu<img src="x" onerror="document.title = 1">\nDoi');
  add('LEG-001', 'ok', 'CUI valid', 'CUI: 12345674');
  await store();

  const { page, faults } = await visit(browser);
  const address = `${base}/app/import/${importId}/verificari`;
  let requests = 0;
  // Adds 1 for each request whose address contains "/verificari?" and 0 for others. The page's own
  // address has no question mark here, so only the fetching of the list counts.
  page.on('request', (request) => (requests += Number(request.url().includes('/verificari?'))));
  await page.goto(address);
  const row = (text: string) => page.getByRole('row').filter({ hasText: text });
  const dialog = page.getByRole('dialog');

  // The entry opens within the list, so it is sought as a region of the page; the account sheet
  // further down opens in a dialog.
  await row('Debit ≠ Credit').getByRole('button', { name: 'Nota contabilă' }).click();
  await page
    .getByRole('region', { name: `Nota contabilă ${entry}` })
    .getByText('90,00')
    .first()
    .waitFor();
  await page.getByRole('cell', { name: 'Linia cu problema: 401' }).waitFor();
  await row('Debit ≠ Credit').getByRole('button', { name: 'Fragment XML' }).click();
  await page.getByText(`<TransactionID>${entry}</TransactionID>`).waitFor();
  await row('Cumpărată de 2 ori').getByRole('button', { name: 'Factura' }).click();
  await page.getByRole('region', { name: 'Liniile facturii' }).getByText('Hârtie').waitFor();
  await row('Debit ≠ Credit').getByText('Legea 82/1991').click();
  await page.getByText('Este cea mai gravă eroare').waitFor();
  await row('2 documente afectate').click();
  await row('Materiale').getByRole('button', { name: 'Fișa contului' }).click();
  await dialog.getByText('Hârtie & toner').waitFor();
  await page.keyboard.press('Escape');
  await lookAt(page, 'verificari');
  expect(await heightOfAmount(page, '987.654.321,09')).toBeLessThan(20);
  // On a laptop they begin in the upper third.
  const window = page.viewportSize() ?? expect.fail();
  // A third of 768 is 256 pixels, the lowest point at which the list may begin. The position is
  // polled because the layout may settle a little after the resize, and the former size is put
  // back afterwards for the steps that follow.
  await page.setViewportSize({ width: 1366, height: 768 });
  await page.evaluate('window.scrollTo(0, 0)');
  const list = page.getByRole('region', { name: 'Rezultatele' });
  await expect.poll(async () => (await list.boundingBox())?.y).toBeLessThan(768 / 3);
  await lookAt(page, 'verificari-laptop');
  await page.setViewportSize(window);

  await row('Plăți neconcordante').getByRole('button', { name: 'Detalii' }).click();
  await dialog.getByRole('region', { name: 'Payments' }).getByText('Total plătit').waitFor();
  await lookAt(page, 'verificari-plati');
  await page.keyboard.press('Escape');
  await row('Zile nelucrătoare').getByRole('button', { name: 'Toate detaliile' }).click();
  await page.getByRole('link', { name: '2025-03-08 (Sâmbătă)' }).click();
  await dialog.getByRole('cell', { name: 'C 90,00' }).waitFor();
  await lookAt(page, 'verificari-zi');
  await page.keyboard.press('Escape');
  expect(page.url()).toBe(address);
  // Pressed anywhere, a row does what its only button does.
  await row('Fără sfaturi').getByText('Legea 82/1991').click();
  await dialog.getByText('Hârtie & toner').waitFor();
  await page.keyboard.press('Escape');

  expect(await page.getByText(/COMPARE|PAYDETAIL/).count()).toBe(0);
  expect(await row('Text străin').getByText('Unu').innerText()).toBe('Unu\nDoi');
  expect(await page.locator('img').count()).toBe(0);

  // The warnings are PAY-002, FRN-001, ABC-001, WKD-001 and RAU-001, and the errors are JRN-001,
  // DUB-001 and COR-002 twice. The result that is "ok" is in neither number, and a folded group
  // counts each of its results.
  await page.getByRole('button', { name: 'Avertismente (5)' }).click();
  await row('Debit ≠ Credit').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Erori (4)' }).click();
  await row('Debit ≠ Credit').waitFor();
  expect(await row('Text străin').count()).toBe(0);
  // Still the one request from opening the page: the filters work on the list that is already in
  // the browser.
  expect(requests).toBe(1);

  // "Back" finds the filter and what was open.
  await page.waitForURL(/status=eroare/);
  expect(await page.getByText('← Înapoi').count()).toBe(1);
  await page.getByRole('link', { name: 'Import', exact: true }).click();
  await page.getByRole('heading', { name: 'Sumar import' }).waitFor();
  await page.goBack();
  await row('Materiale').waitFor();
  await page.getByRole('region', { name: `Nota contabilă ${entry}` }).waitFor();
  expect(await row('Text străin').count()).toBe(0);

  await page.getByRole('button', { name: 'Salvează' }).click();
  // Enter accepts the name that the dialog proposes. The route saved with it is the bare address
  // of the list, without the filter that is on at this moment.
  await dialog.getByRole('textbox', { name: 'Nume raport' }).press('Enter');
  await page.getByText('Raport salvat cu succes!').waitFor();
  expect(
    await getDatabase().get('SELECT name, route FROM saved_reports WHERE user_id = ?', [userId]),
  ).toEqual({
    name: 'Verificări Exemplu SRL — 3/2025',
    route: `/import/${importId}/verificari`,
  });
  expect(faults).toEqual([]);
});

/** In letters as wide as Arial's, whichever this computer has. */
async function heightOfAmount(page: Page, text: string): Promise<number> {
  // The font is read here, since the page cannot read the disk, and handed over as base64. It is
  // registered under the name "Segoe UI", so text styled with that family takes these widths on
  // any computer.
  const face = new URL(import.meta.resolve('@expo-google-fonts/arimo/400Regular/Arimo_400Regular.ttf'));
  await page.evaluate(`(async () => {
    const bytes = Uint8Array.from(atob('${readFileSync(face, 'base64')}'), (sign) => sign.charCodeAt(0));
    document.fonts.add(await new FontFace('Segoe UI', bytes).load());
  })()`);
  // A range around the text is measured, not the cell, whose height would include padding and
  // whatever its neighbours need. If no cell has exactly this text, the call throws, so a wrong
  // amount cannot pass as a low one.
  return page.evaluate<number>(`(() => {
    const amount = document.createRange();
    amount.selectNodeContents([...document.querySelectorAll('td')].find((cell) => cell.innerText === '${text}'));
    return amount.getBoundingClientRect().height;
  })()`);
}

test('from a result to the payment or partner that it speaks of, in the list of the documents', async () => {
  const results: VerificationResult[] = [];
  const { importId, browser, supplier, store } = await importWith(results);
  const payment = await getDatabase().get<{ id: number; payment_ref_no: string }>(
    'SELECT id, payment_ref_no FROM payments WHERE import_id = ?',
    [importId],
  );
  const customer = await getDatabase().get<{ customer_id: string; name: string }>(
    'SELECT customer_id, name FROM customers WHERE import_id = ?',
    [importId],
  );
  // `expect.fail` throws and never returns, so both rows are known to exist from here on.
  if (!payment || !customer) expect.fail();
  const add = (title: string, subject: ResultSubject) =>
    addResult(results, 'Plăți', title, null, 'eroare', null, null, null, null, subject);
  // The payment is given by its row id as well as by its reference; the two partners below are
  // found by their code alone.
  add('Unu', { kind: 'payment', code: payment.payment_ref_no, id: payment.id });
  add('Doi', { kind: 'supplier', code: supplier });
  add('Trei', { kind: 'customer', code: customer.customer_id });
  await store();

  const { page, faults } = await visit(browser);
  // Opens the list afresh each time, because following a link leaves it for another page.
  const follow = async (title: string, door: string) => {
    await page.goto(`${base}/app/import/${importId}/verificari`);
    await page.getByRole('row').filter({ hasText: title }).getByRole('link', { name: door }).click();
  };
  await follow('Unu', 'Plata');
  // The list of documents marks the row it was opened for with the class `match`; finding the
  // number somewhere in the list would not be enough.
  await page.locator('tr.match').filter({ hasText: payment.payment_ref_no }).waitFor();
  await follow('Doi', 'Furnizorul');
  await page.locator('tr.match').filter({ hasText: 'Papetărie SRL' }).first().waitFor();
  await lookAt(page, 'verificari-furnizor');
  await follow('Trei', 'Facturile clientului');
  // For a customer the link leads to their invoices, with the name already in the search field.
  // Polled because the click returns before the new page has filled it in.
  await expect.poll(() => page.getByRole('searchbox').inputValue()).toBe(customer.name);
  await page.getByRole('cell', { name: customer.name }).first().waitFor();
  expect(faults).toEqual([]);
});

test('tens of thousands of results, and tables of thousands of rows, draw only what is in view', async () => {
  const results: VerificationResult[] = [];
  const { importId, browser, store } = await importWith(results);
  const partners = Array.from({ length: 5000 }, (_, n) => ({
    account_id: `F${n}`,
    description: `Partener ${n}`,
    sfDebit: 0,
    sfCredit: n,
    siDebit: 0,
    siCredit: 0,
    diffDebit: 0,
    diffCredit: n,
  }));
  const table = buildContinuityTable(
    partners,
    '2/2025',
    '3/2025',
    'Furnizor',
    '5.000 de furnizori cu diferențe',
    findRule('CSI-002') ?? expect.fail('CSI-002'),
  );
  addResult(results, 'Continuitate solduri', 'Solduri diferite', 'CSI-002', 'eroare', table);
  // With the table above this makes 20,101 results, while the page shows the first 20,000. The
  // table takes one place, which leaves 19,999 for the group, the number awaited below. The titles
  // differ only in what follows the colon, and the page still has to fold them together.
  for (let n = 0; n < 20_100; n += 1) {
    const title = `ID furnizor/client ambele 0: ${n}/2025-03-08`;
    addResult(results, 'Conturi eronate', title, 'CNT-008', 'avertisment', `Tranzacția ${n} nu are partener`);
  }
  await store();

  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}/verificari`);
  await page.getByText('Se arată primele 20.000 din 20.101 rezultate').waitFor();
  await page.getByText('5.000 de furnizori cu diferențe').click();
  await page.getByRole('cell', { name: 'Partener 3', exact: true }).waitFor();
  const group = page.getByText('19.999 de documente afectate');
  await group.scrollIntoViewIfNeeded();
  // Noted before the click: opening thousands of rows must not shift the row that was pressed.
  const place = await group.boundingBox();
  await group.click();
  await page.getByText('Tranzacția 3 nu are partener').waitFor();
  expect((await group.boundingBox())?.y).toBe(place?.y);
  // Thousands of rows are open by now, but only those near the view may exist in the document.
  expect(await page.getByRole('row').count()).toBeLessThan(200);
  // Far enough down that a number of four digits must show, which proves that rows are drawn as
  // they come into view.
  await page.evaluate('window.scrollTo(0, 300_000)');
  await page
    .getByText(/Tranzacția \d{4} nu are partener/)
    .first()
    .waitFor();
  // The head of the group stays in sight, and leads back out of it.
  await page.getByRole('button', { name: 'ID furnizor/client ambele 0' }).click();
  // The group was closed from deep inside. Its rows must go, and the view must return to the
  // group's own row instead of being left at a height that no longer exists.
  await page
    .getByText(/Tranzacția \d+ nu are partener/)
    .first()
    .waitFor({ state: 'detached' });
  expect(await group.isVisible()).toBe(true);
  await page.evaluate('window.scrollTo(0, 0)');

  await page.getByRole('button', { name: 'Erori (1)' }).click();
  // A single error is far below the limit, so the notice about the first 20,000 has to go as well.
  await page.getByText('Se arată primele').waitFor({ state: 'detached' });
  expect(await page.getByRole('button', { name: 'Conturi eronate' }).count()).toBe(0);
  expect(faults).toEqual([]);
});

test('a re-verification replaces the results; one that fails says so and leaves them', async () => {
  const results: VerificationResult[] = [];
  const { importId, browser, store } = await importWith(results);
  addResult(results, 'Jurnal', 'Rezultat vechi', 'VEC-001', 'eroare', 'Dinainte');
  await store();
  const { page } = await visit({ ...narrow, ...browser });
  await page.goto(`${base}/app/import/${importId}/verificari?categorie=Jurnal`);
  await page.getByText('Rezultat vechi').waitFor();
  const again = page.getByRole('button', { name: 'Re-verificare' });

  // Only the re-verification is refused. The old result is looked for after the message, since it
  // was on the page before and must still be there.
  await page.route('**/reverify', (route) =>
    route.fulfill({ status: 500, json: { error: 'Baza de date e oprită' } }),
  );
  await again.click();
  await page.getByText('Baza de date e oprită').waitFor();
  await page.getByText('Rezultat vechi').waitFor();

  // From here the real verification runs. It cannot produce "Rezultat vechi", which was written by
  // hand, so its absence shows that the list was replaced and not added to.
  await page.unroute('**/reverify');
  await again.click();
  await page.getByText('Debit ≠ Credit').waitFor();
  expect(await page.getByText('Rezultat vechi').count()).toBe(0);
  expect(
    await page.getByRole('region', { name: 'Rezultatele' }).evaluate((box) => box.scrollWidth),
  ).toBeLessThan(390);
  await lookAt(page, 'verificari-telefon');

  // It ends when the reader has gone on to another import.
  let end = () => {};
  // The executor runs at once, so `end` is the real resolver before anyone can call it. The route
  // waits on this promise, which keeps the re-verification open until the reader is elsewhere.
  const held = new Promise<void>((resolve) => (end = resolve));
  await page.route('**/reverify', async (route) => {
    await held;
    // The route answers in the server's place, so nothing else would change the import; its
    // counters are set to agree with the answer of zero errors and warnings.
    await getDatabase().run('UPDATE imports SET errors_count = 0, warnings_count = 0 WHERE id = ?', [
      importId,
    ]);
    await route.fulfill({ json: { total: 0, erori: 0, avertismente: 0, ok: 0 } });
  });
  await again.click();
  await page.getByRole('link', { name: 'Acasă' }).click();
  await page.waitForURL(`${base}/app/`);
  // Pretends that another import was opened last. The end of the old run must not overwrite it,
  // and the value is read back as "7" because local storage keeps strings.
  await page.evaluate('localStorage.lastImportId = 7');
  end();
  await page.getByText('Erori: 0, avertismente: 0').waitFor();
  expect(await page.evaluate('localStorage.lastImportId')).toBe('7');
});
