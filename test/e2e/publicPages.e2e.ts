/*
 * Opens the public pages in a real browser against one test server and then checks what a visit
 * leaves behind, in the browser's local storage and in the table site_visits. The tests share that
 * server and its database, so rows of earlier tests are still there and the newest are read first.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
});

afterAll(closeDatabase);

test.each([
  ['landing', '/'],
  ['termeni', '/termeni-si-conditii'],
  ['widget', '/widget-instalare'],
  ['cautare-firma', '/cautare-firma'],
])('the page %s can be read on a desk in the dark and on a phone', async (name, path) => {
  for (const [form, options] of [
    ['1440-dark', { colorScheme: 'dark' as const }],
    ['390', narrow],
  ] as const) {
    const { page, faults } = await visit(options);
    await page.goto(base + path);
    await lookAt(page, `${name}-${form}`);
    expect(faults).toEqual([]);
  }
});

test('the first page of the first visit notes where the visitor came from', async () => {
  const { context, page } = await visit();
  await page.goto(`${base}/?utm_source=revista&utm_medium=email&cod=secret`, {
    referer: 'https://revista.test/articol',
  });
  await page.getByRole('link', { name: 'Termeni și condiții' }).click();
  await page.getByRole('heading', { name: 'Legea aplicabilă' }).waitFor();

  const { origins } = await context.storageState();
  // Of the query, cod=secret must turn up in neither l nor u. Without an entry, 'null' parses to
  // null and the comparison fails plainly instead of on a parse error.
  const source = origins[0]?.localStorage.find(({ name }) => name === 'cv_src')?.value;
  expect(JSON.parse(source ?? 'null')).toEqual({
    r: 'https://revista.test/articol',
    l: `${base}/`,
    u: 'utm_source=revista&utm_medium=email',
  });
});

test('a page counts once as long as the window is open', async () => {
  const { page } = await visit();
  for (const path of ['/?gclid=reclama', '/', '/termeni-si-conditii']) await page.goto(base + path);
  // Three pages are opened, yet the second '/' adds no row: the newest two are the terms page and
  // the first '/', still with its gclid. Polling allows for rows written after the page has
  // loaded.
  const visits = () => getDatabase().all('SELECT path, utm FROM site_visits ORDER BY id DESC LIMIT 2');
  await expect.poll(visits).toEqual([
    { path: '/termeni-si-conditii', utm: null },
    { path: '/', utm: 'gclid=reclama' },
  ]);
});
