/*
 * Plays a browser window that was open while the server was updated, by answering requests for
 * certain asset files with HTML. `open` signs a new person in, opens a page and counts document
 * loads, and the tests use that count to tell a reload from a move within the application. The
 * routes have to be in place before the window asks for the file in question, and removed before a
 * reload that is meant to succeed.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase } from '../../server/config/database.ts';
import { useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
});
afterAll(() => closeDatabase());

/**
 * `prepare` runs before the first navigation, so its routes already apply to the opening load. The
 * listener is in place by then too, so an opened page counts as 1. `loads` is handed out as a
 * function because a plain number would stay at the value it had on return.
 */
async function open(path: string, prepare?: (page: Page) => Promise<unknown>) {
  const { browser } = await person(base);
  const { page } = await visit(browser);
  let loads = 0;
  page.on('domcontentloaded', () => loads++);
  await prepare?.(page);
  await page.goto(`${base}/app/${path}`);
  return { page, loads: () => loads };
}

/**
 * The star stands for the part of the file name that changes from build to build.
 */
const calendarFile = '**/assets/CalendarFiscal-*.js';
/** As an update leaves it to open windows: the server has the entry page in its place. */
const withoutCalendar = (page: Page) =>
  page.route(calendarFile, (route) => route.fulfill({ contentType: 'text/html' }));

test('a window that an update has left behind opens further pages, and asks before it loses a list', async () => {
  const { page, loads } = await open('verificare-bulk');
  const list = page.getByLabel('Lista de CUI-uri');
  await list.fill('41872368');
  // The window is already open and has not visited the calendar, so its file is still to be
  // fetched. A browser refuses to run HTML as a module, and the import fails.
  await withoutCalendar(page);
  const calendar = page.getByRole('link', { name: 'Calendar Fiscal' });
  const question = page.getByRole('dialog', { name: 'Reîncărcați fereastra?' });

  await calendar.click();
  await question.getByText(/Se pierde: lista de la „Verificare Bulk CUI”/).waitFor();
  await question.getByRole('button', { name: 'Anulează' }).click();
  await question.waitFor({ state: 'detached' });
  // Cancelling has to leave the typed list in place, and the count of 1 shows that nothing was
  // reloaded behind the question.
  expect([await list.inputValue(), loads()]).toEqual(['41872368', 1]);

  await calendar.click();
  const reload = question.getByRole('button', { name: 'Reîncarcă' });
  await reload.waitFor();
  // The file must be within reach again before the reload, or the calendar would fail a second
  // time.
  await page.unroute(calendarFile);
  await reload.click();
  await page.getByRole('heading', { name: 'Calendar Fiscal', level: 1 }).waitFor();
  expect(loads()).toBe(2);
});

test('such a window does not blame a workbook for what the update took away', async () => {
  const { page } = await open('verificare-bulk', (opened) =>
    opened.route('**/assets/xlsx-*.js', (route) => route.fulfill({ contentType: 'text/html' })),
  );
  // The content is no real workbook, but that must not matter: the code that reads workbooks
  // cannot be loaded, and the message has to speak of that.
  const workbook = { name: 'firme.xlsx', mimeType: '', buffer: Buffer.from('any') };
  await page.locator('input[type=file]').setInputFiles(workbook);
  await page.getByText(/^Fișierele Excel nu se pot citi acum.*reîncărcați fereastra/).waitFor();
});

test('a page that cannot be fetched is not loaded for ever, and says so', async () => {
  const { page, loads } = await open('calendar-fiscal', withoutCalendar);
  const told = page.getByText('Pagina nu s-a deschis');
  await told.waitFor();
  // Whoever asks for it again gets one more try.
  await page.getByRole('link', { name: 'Calendar Fiscal' }).click();
  await expect.poll(loads).toBe(2);
  await told.waitFor();
  await page.getByRole('link', { name: 'Coduri CAEN' }).click();
  await page.getByRole('heading', { name: 'Căutare coduri CAEN' }).waitFor();
  // Moving on to a page whose file can be fetched needs no further load, so the count stays at 2.
  expect(loads()).toBe(2);
});
