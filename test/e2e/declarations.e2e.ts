/*
 * Uploads D394 and D390 declarations through the browser and checks what their pages, list and
 * reports tell about the partners. Local peers stand in for ANAF and VIES, and a test can change
 * how the VIES peer answers while it runs. Most tests work through the page alone; the one about
 * failures also intercepts a request and edits the database to reach states that are hard to bring
 * about otherwise. The peers and the database are shared, while each test that signs in has a
 * person of its own.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { d390, d394 } from '../fixtures/declarations.ts';
import { firmNamed } from '../fixtures/firms.ts';
import { startAnaf } from '../peers/anaf.ts';
import { startVies } from '../peers/vies.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let vies: Awaited<ReturnType<typeof startVies>>;

beforeAll(async () => {
  [{ base }, anaf, vies] = await Promise.all([startTestServer(), startAnaf(), startVies()]);
  // The peers' addresses are known only once they listen. The shared settings object is changed in
  // place, and this must happen before the first upload asks about a partner.
  Object.assign(settings.outside, { anaf: anaf.url, vies: vies.url });
});
afterAll(async () => {
  await Promise.all([anaf.close(), vies.close()]);
  await closeDatabase();
});

/**
 * Builds a file in memory in the shape setInputFiles takes.
 */
const file = (name: string, xml: string) => ({ name, mimeType: 'text/xml', buffer: Buffer.from(xml) });
/**
 * The order counts: the index decides the amounts and the type of the operations below.
 */
const names = [
  'Metal Global Impex SRL',
  'Rapid Construct Sud SRL',
  'Unelte Profesionale Cluj SRL',
  'Delta Trade Consult SRL',
];
/**
 * Two rows for each firm, eight in all. The fourth firm, i = 3, has a purchase of 12,500 + 1,000.5
 * = 13,500.5; its second row is an L, as for every odd i, while even ones get a V.
 */
const operations = names.flatMap((name, i) => {
  const partner = { cuiP: firmNamed(name).code, denP: name };
  return [
    { ...partner, tip: 'A', baza: 12_500 + i * 333.5, tva: 2375 },
    { ...partner, tip: i % 2 ? 'L' : 'V', baza: 840, tva: 159.6 },
  ];
});

test('a declaration is uploaded, and its page tells which partners contradict it', async () => {
  const { browser } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/d394`);
  await page.getByText('Click sau drag & drop').waitFor();
  // count does not wait, so the upload area is awaited first. Without declarations there is no
  // list at all.
  expect(await page.getByText('Importuri D394 / D390').count()).toBe(0);

  const chooser = page.locator('input[type=file]');
  await chooser.setInputFiles(file('d394.xml', d394({ operations })));
  await page.getByRole('heading', { name: /^Rezultate verificare D394/ }).waitFor();
  await page.getByText('INACTIV toată luna').first().waitFor();
  await lookAt(page, 'd394');
  await page.getByRole('button', { name: 'mai mult' }).first().click();
  await page.getByPlaceholder('Caută CIF sau denumire...').fill('unelte');
  // The search ignores case and leaves one entry of two. With exact, a longer text such as 11/2
  // does not pass for it.
  await page.getByText('1/2', { exact: true }).waitFor();
  await lookAt(page, 'd394-operatiuni');

  // The page keeps what is open while its reader is elsewhere; its menu entry leads back to the list.
  await page.getByRole('link', { name: 'Dashboard SAF-T' }).first().click();
  await page.getByText('Niciun import SAF-T încă.').waitFor();
  await page.goBack();
  await page.getByRole('heading', { name: /^Rezultate verificare D394/ }).waitFor();
  // Opening a declaration is a step of its own in the history: one more step back shows the list,
  // and a step forward opens the declaration again.
  await page.goBack();
  await page.getByText('1 declarație').waitFor();
  await page.goForward();
  await page.getByRole('heading', { name: /^Rezultate verificare D394/ }).waitFor();
  await page.getByRole('link', { name: 'Verificare D394 / D390' }).first().click();
  await page.getByText('Click sau drag & drop').waitFor();

  // Makes the VIES peer unavailable for AT alone, so of the three partners below the Austrian one
  // stays unverified and both German ones get an answer.
  vies.away = { AT: 'MS_UNAVAILABLE' };
  const partners = [
    { tara: 'DE', codO: '347182058', denO: 'Muster GmbH' },
    { tara: 'DE', codO: '999999999', denO: 'Fals GmbH' },
    { tara: 'AT', codO: 'U78304611', denO: 'Feinkost Lindner' },
  ];
  await chooser.setInputFiles(file('d390.xml', d390({ operations: partners })));
  await page.getByRole('button', { name: 'Reverifică 1 neverificat' }).waitFor();
  await lookAt(page, 'd390');
  // Has to be cleared before the button is pressed, or the second check would fail like the first.
  vies.away = {};
  await page.getByRole('button', { name: 'Reverifică 1 neverificat' }).click();
  await page.getByText('1 partener reverificat cu succes.').waitFor();
  await page.getByRole('region', { name: 'Operațiuni D390' }).getByText('Fals GmbH').click();
  await page.getByText('Codul VAT DE999999999 nu este valid conform VIES.').waitFor();
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: '← Înapoi la listă' }).click();
  await page.getByText('2 declarații').waitFor();
  await lookAt(page, 'd394-lista');
  // The window shrinks on the open page, so the list must adapt without being loaded again.
  await page.setViewportSize(narrow.viewport ?? { width: 390, height: 844 });
  // All that can be done is in reach: nothing lies beside the window.
  expect(await page.getByRole('button', { name: 'Șterge' }).count()).toBe(2);
  const list = page.getByRole('region', { name: 'Importuri D394 / D390' });
  // Whatever is wider than the box counts here: 420 pixels of content in a box of 390 would give
  // 30.
  expect(await list.evaluate((box) => box.scrollWidth - box.clientWidth)).toBe(0);
  // Whoever presses the name of a file opens it, and is not asked whether it shall go.
  const pressed = await page.getByRole('button', { name: 'Șterge' }).last().boundingBox();
  const name = await page.getByText('d394.xml', { exact: true }).boundingBox();
  // The last button belongs to the oldest upload, d394.xml, and must end above its name. A button
  // at 500 with a height of 44 ends at 544, so the name may start no higher than that.
  expect((pressed?.y ?? 0) + (pressed?.height ?? 0)).toBeLessThanOrEqual(name?.y ?? 0);
  await lookAt(page, 'd394-lista-telefon');
  await page.getByText('d394.xml').click();
  await page.getByRole('heading', { name: /^Rezultate verificare D394/ }).waitFor();
  await lookAt(page, 'd394-telefon');
  expect(faults).toEqual([]);
});

test('a list that cannot be read says why, and a file that is none is refused in words', async () => {
  const { browser, userId } = await person(base);
  const { page } = await visit(browser);
  // The pattern ends with the list's address, so the upload further down still reaches the server.
  await page.route('**/api/d394/imports', (route) =>
    route.fulfill({ status: 500, json: { error: 'Baza de date nu răspunde.' } }),
  );
  await page.goto(`${base}/app/d394`);
  await page.getByText('Baza de date nu răspunde.').waitFor();
  await page.locator('input[type=file]').setInputFiles(file('alta.xml', '<decont/>'));
  await page.getByText('Fișierul nu conține un element declaratie394 valid').waitFor();
  // A refused file leaves its row behind at "processing"; the page must show such a row as
  // unreadable after the reload.
  expect(await getDatabase().all('SELECT status FROM d394_imports WHERE user_id = ?', [userId])).toEqual([
    { status: 'processing' },
  ]);

  await page.unroute('**/api/d394/imports');
  await page.reload();
  await page.getByText('Fișierul nu a putut fi citit').waitFor();
  // A file that could not be read cannot be verified either, so the button must be missing.
  expect(await page.getByRole('button', { name: 'Verifică din nou' }).count()).toBe(0);
  // Turns the same row into one that was read but not verified, for which the button must appear.
  await getDatabase().run("UPDATE d394_imports SET status = 'imported' WHERE user_id = ?", [userId]);
  await page.reload();
  await page.getByText('Neverificat — apasă 🔄').waitFor();
  await lookAt(page, 'd394-neverificat');
  await page.getByRole('button', { name: 'Verifică din nou' }).click();
  // Hidden also covers an element that is gone, so this holds once the list no longer calls the
  // row unverified.
  await page.getByText('Neverificat — apasă 🔄').waitFor({ state: 'hidden' });
});

test('reports take the chosen declarations together, and stand again after a reload', async () => {
  const { browser } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/d394`);
  const chooser = page.locator('input[type=file]');
  for (const luna of [1, 2, 3]) {
    // Amounts grow with the month, so 840 becomes 2,520 in March. Rows 0, 3 and 6 get the rate 9
    // and the others 19, while tva stays as it was.
    const declared = operations.map((row, i) => ({ ...row, baza: row.baza * luna, cota: i % 3 ? 19 : 9 }));
    await chooser.setInputFiles(file(`d394-${luna}.xml`, d394({ luna, operations: declared })));
    // After an upload either the list or the opened declaration may be showing, and both may match
    // at once, hence first().
    await page
      .getByText(`d394-${luna}.xml`)
      .or(page.getByRole('heading', { name: `(${luna}/2025)` }))
      .first()
      .waitFor();
    // Leads back to the list, where the next month's file can be chosen.
    await page.getByRole('link', { name: 'Verificare D394 / D390' }).first().click();
  }
  await page.getByRole('link', { name: 'Rapoarte D394 / D390' }).first().click();
  // One declaration is chosen by pressing its row and the other by its checkbox; the button must
  // count both.
  await page.getByRole('row', { name: /02\/2025/ }).click();
  await page
    .getByRole('row', { name: /03\/2025/ })
    .getByRole('checkbox')
    .check();
  await page.getByRole('button', { name: 'Generează rapoarte (2)' }).click();
  await page.getByText('Livrări (L)').first().waitFor();
  await lookAt(page, 'rapoarte-d394');
  for (const [tab, text] of [
    ['Pareto', 'generează 80% din volumul total'],
    ['Tip partener', 'Distribuție pe tipuri'],
    ['Evoluție', '↑ 100,0%'],
    ['Noi vs Recurenți', 'Compoziție parteneri'],
  ] as const) {
    await page.getByRole('tab', { name: tab }).click();
    await page.getByText(text).first().waitFor();
    // The first word of the tab, in lower case, ends the name: "Tip partener" gives
    // rapoarte-d394-tip.
    await lookAt(page, `rapoarte-d394-${tab.split(' ')[0]?.toLowerCase()}`);
  }
  // The tab is kept in the address. Reloading before it is written there would open another tab.
  await page.waitForURL(/tab=parteneriNR/);
  await page.reload();
  await page.getByText('Compoziție parteneri').waitFor();
  await page.setViewportSize(narrow.viewport ?? { width: 390, height: 844 });
  await lookAt(page, 'rapoarte-d394-telefon');
  expect(faults).toEqual([]);
});

test('a VAT number is looked up: a member state may keep the name of a firm, not of none', async () => {
  // Opened without a person: the lookup needs no sign-in.
  const { page } = await visit();
  for (const [code, name] of [
    ['DE347182058', '— (statul membru nu divulgă denumirea)'],
    ['DE111111111', '—'],
  ] as const) {
    await page.goto(`${base}/app/onrc?type=vies&q=${code}`);
    await page.getByRole('heading', { name: code }).waitFor();
    // Without exact, the bare dash would also match the longer text that begins with it, and the
    // two cases could not be told apart.
    await page.getByText(name, { exact: true }).first().waitFor();
  }
  expect(await page.getByText('nu divulgă').count()).toBe(0);
});
