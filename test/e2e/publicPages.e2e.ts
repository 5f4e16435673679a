import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase } from '../../server/config/database.ts';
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
  const source = origins[0]?.localStorage.find(({ name }) => name === 'cv_src')?.value;
  expect(JSON.parse(source ?? 'null')).toEqual({
    r: 'https://revista.test/articol',
    l: `${base}/`,
    u: 'utm_source=revista&utm_medium=email',
  });
});

test('the search widget answers on a site of somebody else', async () => {
  const { page } = await visit();
  const site = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html; charset=utf-8');
    response.end(`<p>Înainte</p><script src="${base}/widget.js" async></script><p>După</p>`);
  });
  await new Promise<void>((listening) => site.listen(0, '127.0.0.1', listening));
  const answers = {
    12345674: { json: { found: true, date_generale: { cui: 12345674, denumire: 'Fier & <b>Fiii</b>' } } },
    99: { json: { found: false, cui: '99' } },
    98: { status: 502, body: '<html>' },
  };
  for (const [cui, answer] of Object.entries(answers)) {
    await page.route(`**/api/public/anaf/lookup/${cui}`, (route) => route.fulfill(answer));
  }
  await page.goto(`http://127.0.0.1:${(site.address() as AddressInfo).port}/`);

  await search(page, 'RO 12345674', 'Fier & <b>Fiii</b>');
  await search(page, '99', 'CUI-ul 99 nu a fost găsit în baza ANAF.');
  await search(page, '98', 'Căutarea nu este disponibilă acum.');
  await search(page, '1', 'Introduceți un CUI valid (2-10 cifre).');
  site.close();
});

async function search(page: Page, cui: string, answer: string): Promise<void> {
  await page.getByLabel('Caută o firmă după CUI').fill(cui);
  await page.getByRole('button', { name: 'Caută' }).click();
  await page.getByRole('status').filter({ hasText: answer }).waitFor();
}
