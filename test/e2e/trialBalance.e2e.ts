/*
 * Drives a browser through the trial balance page of an import: marks on wrong balances, search,
 * the ledger of an account, trying out other closing balances, long lists, printing and failed
 * loads. open stores a fixture for a person, visits its page and hands back the locators that the
 * tests work with. Each test prepares its own AuditFile, so the expected amounts follow from the
 * postings and balances set there. The server is started once, and its address is shared through
 * base. The printing tests also need the pdftotext program on the machine.
 */
import { execFileSync } from 'node:child_process';
import type { BrowserContextOptions } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { auditFile, credit, debit, type AuditFile } from '../fixtures/auditFile.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
/**
 * Set in beforeAll, so it can be read inside tests and helpers, but not while the module loads.
 */
let base: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
});
afterAll(closeDatabase);

/** The trial balance of a file, as its owner opens it. */
async function open(file: AuditFile, options: BrowserContextOptions = {}) {
  // One person both owns the import and looks at it: userId goes into the database, browser into
  // the options of the visit.
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), file, { userId });
  // browser is spread last, so whatever it sets wins over the options of a test.
  const { page, faults } = await visit({ ...options, ...browser });
  await page.goto(`${base}/app/import/${importId}/balanta`);
  const table = page.getByRole('region', { name: 'Balanță' });
  // The code has to match exactly: a loose '401' would also find 401.100 and its like. The locator
  // is looked up anew at each use, so row can be called before the row exists.
  const row = (code: string) => table.getByRole('row').filter({ has: page.getByText(code, { exact: true }) });
  // count() and innerText() in the tests do not wait for the table to fill, so open returns only
  // when a known row is there.
  await row('1012').waitFor();
  return { page, faults, table, row };
}

/** A closing balance two cents off, one below zero, and an account that nobody uses. */
function faultyFile(): AuditFile {
  const file = auditFile();
  file.account('5121').closing_debit_balance = 21_190.02;
  file.account('5311', { closing_debit_balance: -340 });
  // The tab of class 8 shows this account. Class 9 gets none, and its tab is expected to say so.
  file.account('8033', { opening_debit_balance: 70, closing_debit_balance: 70 });
  // Has no figures, so it stays hidden until the filter for accounts in use is switched off.
  file.account('409');
  return file;
}

test('the trial balance shows what is wrong, finds accounts, and opens what stands behind them', async () => {
  const { page, faults, table, row } = await open(faultyFile());
  const tab = (name: string) => page.getByRole('tab', { name });
  const marks = table.getByRole('button', { name: 'Sold final calculat (SI + Rulaje) diferă' });
  // A difference of two cents is enough for a mark.
  expect(await row('5121').getByRole('button').count()).toBe(1);
  expect(await marks.count()).toBe(2);
  expect(await row('5311').getAttribute('data-status')).toBe('eroare');
  expect(await table.locator('.bad').allInnerTexts()).toEqual(['-340,00']);
  // The total adds the closing balances as they stand in the file, wrong or not: 21.190,02 −
  // 340,00 = 20.850,02.
  expect(await row('Total Clasa 5 — Trezorerie').innerText()).toContain('20.850,02');
  await lookAt(page, 'balanta');

  // Read before the click, because the filter starts switched on. The click takes it off, 409
  // appears and the text of the tab changes.
  const inUse = await tab('Conturi Financiare (1-7)').innerText();
  await page.getByRole('button', { name: 'Doar conturi cu sold sau rulaj' }).click();
  await row('409').waitFor();
  expect(await tab('Conturi Financiare (1-7)').innerText()).not.toBe(inUse);

  const search = page.getByPlaceholder('Caută cont sau denumire...');
  const current = table.locator('tr[aria-current]');
  // Three accounts match, and the search goes round in a circle: one back from 1 is 3, and one on
  // from 3 is 1.
  await search.fill('tva');
  await page.getByText('1 / 3').waitFor();
  expect(await current.innerText()).toContain('4423');
  await page.getByRole('button', { name: 'Anterior' }).click();
  await page.getByText('3 / 3').waitFor();
  await search.press('Enter');
  await page.getByText('1 / 3').waitFor();
  await lookAt(page, 'balanta-cautare');
  await search.fill('nimic');
  await page.getByText('0 rezultate').waitFor();
  await search.press('Escape');
  expect(await current.count()).toBe(0);

  await row('401').getByRole('link').click();
  const ledger = page.getByRole('dialog', { name: 'Fișa de cont 401 Furnizori' });
  await ledger.getByText('3 înregistrări').waitFor();
  const cells = await ledger.getByRole('row').allInnerTexts();
  // innerText parts cells by tabs, and the last four hold the figures. The opening balance is
  // 1.190 on the credit side; then 1.190 + 1.190 = 2.380, + 595 = 2.975, − 1.190 = 1.785. The last
  // row sums the turnover without the opening balance: 1.190 debit, and 1.190 + 595 = 1.785
  // credit.
  expect(cells.map((text) => text.split(/\s*\t\s*/).slice(-4))).toEqual([
    ['Debit', 'Credit', 'Sold', 'D/C'],
    ['-', '1.190,00', '1.190,00', 'C'],
    ['-', '1.190,00', '2.380,00', 'C'],
    ['-', '595,00', '2.975,00', 'C'],
    ['1.190,00', '-', '1.785,00', 'C'],
    ['1.190,00', '1.785,00', '1.785,00', 'C'],
  ]);
  await ledger.getByText('05.03.2025').waitFor();
  await lookAt(page, 'balanta-fisa');
  await page.keyboard.press('Escape');
  // Closing the ledger gives the focus back to the link that opened it. That may come a moment
  // after the key, hence the polling.
  await expect.poll(() => page.evaluate('document.activeElement.innerText')).toBe('401');

  await tab('Extrabilanțiere (8)').click();
  await row('8033').waitFor();
  await tab('Gestiune (9)').click();
  await page.getByText('Niciun cont în această categorie').waitFor();
  expect(faults).toEqual([]);
});

test('other closing balances are tried out by keyboard, and explained', async () => {
  const { page, faults, row } = await open(faultyFile());
  // As long as the what-if mode is off, a click on the row beside its link opens no dialog.
  await row('401').click();
  expect(await page.getByRole('dialog').count()).toBe(0);
  await page.getByRole('button', { name: 'Analiză What-if' }).click();
  await page.getByText('Mod What-if activ').waitFor();
  await lookAt(page, 'balanta-what-if');

  // The code opens the ledger, as otherwise; the rest of the row is for trying out.
  await row('1012').getByRole('link', { name: '1012' }).click();
  await page.getByRole('dialog', { name: 'Fișa de cont 1012' }).waitFor();
  await page.keyboard.press('Escape');
  await row('1012').getByText('Capital subscris').click();
  await page.getByRole('dialog').getByLabel('SF Credit').waitFor();
  await page.keyboard.press('Escape');
  // The row itself takes the focus, and Enter does the same as the click before.
  await row('1012').focus();
  await page.keyboard.press('Enter');
  const hint = page.getByText('Modifică soldurile finale de mai sus');
  await hint.waitFor();
  // As the page writes amounts; what is none changes nothing.
  await page.getByLabel('SF Credit').fill('21.000,50');
  // 21.190,00 − 21.000,50 = 189,50.
  await page.getByText('▼ 189,50').waitFor();
  const simulated = page.getByRole('region', { name: 'Impact' }).getByRole('row', { name: 'Cont 1012' });
  expect((await simulated.innerText()).split(/\s*\t\s*/)).toEqual([
    'Cont 1012',
    '-',
    '-',
    '21.190,00',
    '21.000,50',
  ]);
  await page.getByText('datoriile firmei (ce datorează) ar fi cu 189,50 lei mai mici.').waitFor();
  await lookAt(page, 'balanta-simulare');
  // Not a number in this notation. The page asks for a proper one and keeps the result of the last
  // amount it could read.
  await page.getByLabel('SF Credit').fill('21.0,5');
  await page.getByText('Scrieți un număr, de exemplu 1.500,50.').waitFor();
  await page.getByText('▼ 189,50').waitFor();
  // Fast fingers are ahead of what the page has read.
  await page.evaluate(`for (const text of ['9,5', '9,50.']) {
    document.activeElement.value = text;
    document.activeElement.dispatchEvent(new Event('input'));
  }`);
  // 21.190,00 − 9,50 = 21.180,50. The field must keep what was typed, with its trailing point, and
  // not be rewritten from the amount.
  await page.getByText('▼ 21.180,50').waitFor();
  expect(await page.getByLabel('SF Credit').inputValue()).toBe('9,50.');
  // The point parts thousands, so this is the original 21.190,00 again: nothing is changed, and
  // the hint returns.
  await page.getByLabel('SF Credit').fill('21.190');
  await hint.waitFor();
  expect(faults).toEqual([]);
});

test('the lines of a busy account come as one scrolls, with the balance after each', async () => {
  const file = auditFile();
  // 1.700 postings of 0,10 add up to 170,00, and the last line but one stands at 169,90.
  for (let i = 1; i <= 1700; i++) file.post([debit('5311', 0.1), credit('5121', 0.1)]);
  const { page, faults, row } = await open(file, narrow);
  await page.evaluate("document.documentElement.dataset.theme = 'dark'");
  await lookAt(page, 'balanta-telefon');

  const asked: (string | null)[] = [];
  // Set up before the ledger is opened, so that its first request is noted too.
  await page.route(/fisa-cont\/5311/, async (route) => {
    asked.push(new URL(route.request().url()).searchParams.get('page'));
    // The last page fails once.
    if (asked.filter((one) => one === '4').length === 1) await route.abort();
    else await route.continue();
  });
  await row('5311').getByRole('link').click();
  await page.getByText('1.700 de înregistrări').waitFor();
  const total = page.getByRole('row', { name: 'Rulaj total' });
  expect((await total.innerText()).split(/\s*\t\s*/)).toEqual(['Rulaj total', '170,00', '-', '170,00', 'D']);
  const lines = page.getByRole('region', { name: 'Fișa de cont' });
  // Jumps straight to the end. Pages 2 and 3 are passed over, and the list of requests below shows
  // that they were not fetched.
  await lines.evaluate((box) => box.scrollTo({ top: box.scrollHeight }));
  await page.getByRole('button', { name: 'Încearcă din nou' }).click();
  await lines.getByRole('row').getByText('169,90').waitFor();
  expect(asked).toEqual(['1', '4', '4']);
  // Of 1.700 entries the document holds just a small part at a time.
  expect(await lines.getByRole('row').count()).toBeLessThan(80);
  await lookAt(page, 'balanta-fisa-telefon');
  // The aborted request is the one complaint allowed.
  expect(faults).toEqual(['Failed to load resource: net::ERR_FAILED']);
});

test('on paper stand all accounts with all their figures, and nothing that only a screen can do', async () => {
  const file = auditFile();
  // Accounts 401.100 to 401.399, which makes 300.
  for (let i = 100; i < 400; i++) file.post([debit(`401.${i}`, 43_162.7), credit('5121', 43_162.7)]);
  const { page, table } = await open(file);
  // The screen holds part of the rows. Printing has to bring in the rest, and the same check at
  // the end shows that they are gone again afterwards.
  expect(await table.getByText(/^401\.\d+$/).count()).toBeLessThan(100);

  // pdftotext reads the PDF from its input and writes to its output. -layout keeps columns side by
  // side, so that an account stays on one line.
  const printed = async (landscape: boolean) =>
    execFileSync('pdftotext', ['-layout', '-', '-'], { input: await page.pdf({ landscape }) }).toString();
  // A sheet laid across is as low as a laptop's window, whose bar names the company.
  expect(await printed(true)).toMatch(/Exemplu SRL · CUI 12345674 ·.* 3\/2025/);
  const sheets = await printed(false);
  const accounts = sheets.split('\n').filter((line) => line.trim().startsWith('401.'));
  expect(accounts).toHaveLength(300);
  // The amount must stand at least twice in each line. Filtering for the lines that fail makes a
  // failure show which ones they are.
  expect(accounts.filter((line) => !/( 43\.162,70 .*){2}/.test(line))).toEqual([]);
  expect(sheets).toContain('Total Clasa 5');
  expect(sheets).not.toMatch(/Meniu|Contul Meu|Analiză What-if|Manual/);
  expect(await table.getByText(/^401\.\d+$/).count()).toBeLessThan(100);

  // Firefox copies the page as soon as it has told of it.
  const copied = "dispatchEvent(new Event('beforeprint')); document.querySelectorAll('main tbody tr').length";
  expect(await page.evaluate(copied)).toBeGreaterThan(300);
});

test('a busy account is printed whole, although nobody has scrolled to its end', async () => {
  const file = auditFile();
  // 1 + 2 + … + 700 = 700 × 701 / 2 = 245.350, the balance after the last entry.
  for (let i = 1; i <= 700; i++) file.post([debit('5311', i), credit('5121', i)]);
  const { page, row } = await open(file);
  // Takes the place of the print dialog and leaves a sign in the title that the page has asked for
  // it.
  await page.evaluate('window.print = () => (document.title = "Tipărit")');
  const printed = async () =>
    execFileSync('pdftotext', ['-layout', '-', '-'], { input: await page.pdf() }).toString();

  await row('5311').getByRole('link').click();
  await page.getByText('700 de înregistrări').waitFor();
  // Printed without the page's own shortcut, the ledger has just the entries loaded so far, and
  // the paper says so.
  const before = await printed();
  expect(before).toContain('Aici sunt doar 500 dintre ele');
  expect(before).not.toContain('Se încarcă');
  // The sheet is filed: it says whose it is and of when.
  expect(before).toMatch(/Exemplu SRL · CUI 12345674 ·.* 3\/2025\s+Fișa de cont 5311/);

  // The page answers the shortcut itself and calls print when the remaining entries are in. The
  // new title therefore marks the moment from which the sheet is whole.
  await page.keyboard.press('Control+p');
  await expect.poll(() => page.title()).toBe('Tipărit');
  const whole = await printed();
  expect(whole).toMatch(/ 700,00 +- +245\.350,00 +D/);
  expect(whole).not.toContain('Aici sunt doar');

  // Firefox would lose rows of a table that stands in a grid.
  await page.emulateMedia({ media: 'print' });
  // The Set folds equal values into one, so a single box around a table with another display is
  // enough to fail.
  const around =
    "[...document.querySelectorAll('.modal div:has(table)')].map((box) => getComputedStyle(box).display)";
  expect(new Set(await page.evaluate<string[]>(around))).toEqual(new Set(['block']));
});

test('what could not be loaded says why, and comes with the next try', async () => {
  const { page } = await open(auditFile());
  const failure = { status: 500, json: { error: 'Baza de date nu răspunde' } };
  // In place before the reload, so that the accounts are asked for and refused. The message of the
  // answer has to reach the screen.
  await page.route(/conturi|fisa-cont/, (route) => route.fulfill(failure));
  await page.reload();
  await page.getByText('Baza de date nu răspunde').waitFor();
  // Lifted before the retry, which would otherwise meet the same failure.
  await page.unroute(/conturi|fisa-cont/);
  await page.getByRole('button', { name: 'Încearcă din nou' }).click();

  // The accounts are loaded by now, and the same failure is played for the ledger alone.
  await page.route(/fisa-cont/, (route) => route.fulfill(failure));
  await page.getByRole('link', { name: '401', exact: true }).click();
  await page.getByText('Baza de date nu răspunde').waitFor();
  await page.unroute(/fisa-cont/);
  await page.getByRole('button', { name: 'Încearcă din nou' }).click();
  await page.getByText('3 înregistrări').waitFor();
});
