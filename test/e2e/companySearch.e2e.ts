/*
 * Looks firms up in the four places that offer it: the public search, the public sheet of a firm,
 * the widget embedded in a foreign site, and the panel beside a signed-in user's work. The trade
 * register, ANAF and the courts are local peers, started before the server and shared by all
 * tests. Many steps wait for text from one of these sources, because a sheet is put together from
 * several and its parts may arrive at different times. One test switches the register off in the
 * shared settings, which is why they are restored before each test.
 */
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { closeDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { getOnrcPool } from '../../server/config/tradeRegister.ts';
import { firmNamed } from '../fixtures/firms.ts';
import { startAnaf } from '../peers/anaf.ts';
import { startCourts } from '../peers/courts.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';
import { startTradeRegister } from '../setup/tradeRegister.ts';

const visit = useBrowser();
let base: string;
let register: Awaited<ReturnType<typeof startTradeRegister>>;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let courts: Awaited<ReturnType<typeof startCourts>>;

const metal = firmNamed('Metal Global Impex SRL').code;
const ironmonger = firmNamed('Feronerie Napoca SRL').code;
const rapid = firmNamed('Rapid Construct Sud SRL').code;

beforeAll(async () => {
  // The register has to be up before the insert below, which finds the two firms by their code and
  // gives each a further state row next to those it already has.
  register = await startTradeRegister();
  // Both trade on.
  await getOnrcPool().run(
    `INSERT INTO onrc_stari_firma (cod_inmatriculare, cod)
     SELECT cod_inmatriculare, 1107 FROM onrc_firme WHERE cui IN (?, ?)`,
    [metal, ironmonger],
  );
  [anaf, courts] = await Promise.all([startAnaf(), startCourts()]);
  // One peer answers for both court services, so the same case may be told by either.
  Object.assign(settings.outside, { anaf: anaf.url, just: courts.url, iccj: courts.url });
  ({ base } = await startTestServer());
});
beforeEach(() => {
  // The test that takes the register away leaves this on false; without the reset, the tests after
  // it would find no firms by name.
  settings.onrc.configured = true;
});
afterAll(async () => {
  await Promise.all([anaf.close(), courts.close(), register.close(), closeDatabase()]);
});

test('a visitor finds a firm by part of its name, walks to one linked with it and takes its report along', async () => {
  const { page, faults } = await visit();
  await page.goto(`${base}/cautare-firma`);
  await page.getByLabel('Denumire sau CUI').fill('construct');
  await page.getByRole('button', { name: 'Caută' }).click();
  await page.getByText('O firmă găsită').waitFor();
  await lookAt(page, 'cautare-rezultate');
  await page.getByLabel('Denumire sau CUI').fill('cherestea');
  await page.getByRole('button', { name: 'Caută' }).click();
  // The search also covers former names: the old one is what matches, while the link carries the
  // name of today.
  const moved = page.getByRole('listitem').filter({ hasText: 'fostă CHERESTEA PLOIESTI SRL' });
  await moved.getByRole('link', { name: 'PRAHOVA LEMN SRL' }).waitFor();
  await lookAt(page, 'cautare-nume-vechi');
  // Back at the first search, whose results must be there again: the next link belongs to
  // "construct", not to "cherestea".
  await page.goBack();

  await page.getByRole('link', { name: 'RAPID CONSTRUCT SUD SRL' }).click();
  await page.waitForURL(`${base}/cautare-firma/rapid-construct-sud-srl-cui-${rapid}`);
  expect(await page.title()).toBe(`RAPID CONSTRUCT SUD SRL (CUI ${rapid}) — date ONRC + ANAF | Corvanta`);
  await page.getByRole('link', { name: 'METAL GLOBAL IMPEX SRL' }).click();
  await page.getByRole('heading', { name: 'METAL GLOBAL IMPEX SRL' }).waitFor();
  // These come from different sources, such as the tax office, the register and the courts, so
  // each is awaited separately. `first` is needed because some of them may stand in more than one
  // place on the sheet.
  for (const told of [
    'Inactiv fiscal',
    'insolvență',
    'GHITA LAURENTIU (administrator)',
    '18230/299/2023',
    'Judecatoria SECTORUL 1 BUCURESTI',
    'Risc financiar',
  ]) {
    await page.getByText(told).first().waitFor();
  }
  await lookAt(page, 'fisa-firma');
  expect(await downloaded(page, page)).toBe(`raport-${metal}.pdf`);
  expect(faults).toEqual([]);
});

test('a sheet can be read in the dark and on a phone, also while the trade register is away', async () => {
  for (const [name, options] of [
    ['fisa-firma-intunecat', { colorScheme: 'dark' as const }],
    ['fisa-firma-390', narrow],
  ] as const) {
    const { page } = await visit(options);
    await page.goto(`${base}/cautare-firma/RO${metal}`);
    // The score and the court case are awaited before the picture, so that it shows a filled sheet
    // and the width is measured with its widest content in place.
    await page.getByText('Scor Altman Z').waitFor();
    await page.getByText('18230/299/2023').first().waitFor();
    await lookAt(page, name);
    expect(await page.evaluate('document.documentElement.scrollWidth <= innerWidth')).toBe(true);
  }
  const { page } = await visit(narrow);
  // Somebody who opens one sheet after the other.
  const refused = '**/api/public/onrc/firma/**';
  // Refuses just this one path. The sheet must say that the rest could not be loaded and still
  // show the firm's state, which therefore has to come by another way than this request.
  await page.route(refused, (route) => route.fulfill({ status: 429, json: { error: 'Prea multe cereri.' } }));
  await page.goto(`${base}/cautare-firma/RO${metal}`);
  await page.getByText('Restul datelor nu a putut fi încărcat. Prea multe cereri.').waitFor();
  await page.getByText('funcțiune, insolvență').waitFor();
  await lookAt(page, 'fisa-firma-livrata');
  await page.unroute(refused);

  // Without the register, a search by code still gets an answer from ANAF, as "Inactiv fiscal"
  // shows. A search by name has no other source and gets only the message.
  settings.onrc.configured = false;
  await page.goto(`${base}/cautare-firma?q=${metal}`);
  await page.getByText('Registrul Comerțului nu răspunde acum').waitFor();
  await page.getByText('Inactiv fiscal').waitFor();
  await lookAt(page, 'fisa-firma-fara-registru');
  await page.goto(`${base}/cautare-firma?q=metal`);
  await page.getByText('Registrul comerțului nu este configurat.').waitFor();
});

test('the widget does the same on a site of somebody else', async () => {
  const { page } = await visit();
  // A page on another port, hence of another origin, that knows nothing but the address of the
  // script. The script stands between two paragraphs, as it would in somebody's text.
  const site = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html; charset=utf-8');
    response.end(
      `<!doctype html><html lang="ro"><title>Altcineva</title><p>Înainte</p><script src="${base}/widget.js" async></script><p>După</p>`,
    );
  });
  // Port 0 lets the system choose a free one; the address can be read only once the server
  // listens.
  await new Promise<void>((listening) => site.listen(0, '127.0.0.1', listening));
  await page.goto(`http://127.0.0.1:${(site.address() as AddressInfo).port}/`);
  // The foreign page has no section of its own, so this finds the one that the script adds.
  const widget = page.locator('section');

  // One case for each rule: a single character is too short, "99" has the form of a code but
  // belongs to no firm, eleven digits are over the limit of ten, and markup is repeated as it was
  // typed. "metal" stands last because the steps after the loop use its result.
  for (const [text, answer] of [
    ['x', 'Scrieți cel puțin două caractere'],
    ['99', 'CUI-ul 99 nu a fost găsit nici în Registrul Comerțului, nici la ANAF.'],
    ['12345678901', 'Introduceți un CUI valid (2-10 cifre).'],
    ['firma <b>', 'Nicio firmă găsită după „firma <b>”.'],
    ['metal', 'O firmă găsită'],
  ] as const) {
    await search(widget, text);
    await widget.getByRole('status').filter({ hasText: answer }).waitFor();
  }
  await widget.getByRole('link', { name: 'METAL GLOBAL IMPEX SRL' }).click();
  await widget.getByText('Firme legate').click();
  await lookAt(page, 'widget-fisa');
  await widget.getByRole('link', { name: 'RAPID CONSTRUCT SUD SRL' }).click();
  await widget.getByRole('heading', { name: 'RAPID CONSTRUCT SUD SRL' }).waitFor();
  expect(await downloaded(page, widget)).toBe(`raport-${rapid}.pdf`);
  site.close();
});

test('whoever is signed in looks a firm up beside their work, and finds it again', async () => {
  const { browser } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/`);
  await page.getByRole('button', { name: 'Verificare firmă' }).click();
  const panel = page.getByRole('dialog', { name: 'Verificare firmă' });
  const field = panel.getByLabel('CUI sau nume firmă');
  // The two codes of eight digits differ in the last, the check digit: after 1234567 it has to be
  // 4, so the one ending in 8 is refused as invalid and the other is merely not found. A name is
  // looked up among the person's earlier searches, and a new person has none.
  for (const [text, answer] of [
    ['1', 'Introduceți un CUI valid (2-10 cifre).'],
    ['12345678', 'CUI invalid: 12345678 nu este un cod fiscal valid'],
    ['Metal', 'Firma nu există în căutările tale anterioare. Caută „Metal” la Verificare CUI'],
    ['12345674', 'CUI-ul 12345674 nu a fost găsit în baza ANAF.'],
  ] as const) {
    await field.fill(text);
    await field.press('Enter');
    await panel.getByText(answer).waitFor();
  }
  await field.fill(ironmonger);
  await field.press('Enter');
  await panel.getByRole('heading', { name: 'FERONERIE NAPOCA SRL' }).waitFor();
  await panel.getByText('MOGA TUDOR (administrator)').waitFor();
  // Spelled with the cedilla ţ, unlike the ț used elsewhere here. They are different characters,
  // and a text search for one does not find the other.
  await panel.getByText('insolvenţă').waitFor();
  // The label depends on how many cases are told, and the singular has a form of its own; `or`
  // takes whichever is there.
  await panel
    .getByRole('button', { name: '1 dosar' })
    .or(panel.getByRole('button', { name: '2 dosare' }))
    .click();
  await panel.getByText('18230/299/2023').first().waitFor();
  await lookAt(page, 'widget-firma');
  await panel.getByRole('heading', { name: 'Scor Altman Z' }).scrollIntoViewIfNeeded();
  await lookAt(page, 'widget-firma-cifre');
  await panel.getByRole('heading', { name: 'Date financiare' }).scrollIntoViewIfNeeded();
  await lookAt(page, 'widget-firma-tabel');
  const coming = page.waitForEvent('download');
  await panel.getByRole('button', { name: 'PDF' }).click();
  expect((await coming).suggestedFilename()).toBe(`raport-${ironmonger}.pdf`);

  await panel.getByRole('button', { name: 'Istoric' }).click();
  await panel.getByRole('button', { name: /FERONERIE NAPOCA SRL/ }).waitFor();
  await lookAt(page, 'widget-firma-istoric');
  await page.keyboard.press('Escape');
  await panel.waitFor({ state: 'hidden' });
  // The same page made narrow, not a new visit, so the history found in the panel is the one just
  // built up.
  await page.setViewportSize({ width: 390, height: 844 });
  await page.getByRole('button', { name: 'Verificare firmă' }).click();
  // Pressed without opening the history again: the panel comes back as it was left, and the entry
  // leads to the full sheet without the code being typed.
  await panel.getByRole('button', { name: /FERONERIE NAPOCA SRL/ }).click();
  await panel.getByRole('heading', { name: 'FERONERIE NAPOCA SRL' }).waitFor();
  await panel.getByText('MOGA TUDOR (administrator)').waitFor();
  await lookAt(page, 'widget-firma-390');
  expect(faults).toEqual([]);
});

async function search(widget: Locator, text: string): Promise<void> {
  await widget.getByLabel('Caută o firmă').fill(text);
  await widget.getByRole('button', { name: 'Caută' }).click();
}

/** The name of the report, once it has come as a PDF. */
async function downloaded(page: Page, place: Page | Locator): Promise<string> {
  // Listening starts before the click, so that a quick download is not missed.
  const coming = page.waitForEvent('download');
  await place.getByRole('button', { name: 'Descarcă PDF' }).click();
  const file = await coming;
  // Every PDF begins with these five characters. Checking them tells a real report from an error
  // page saved under the same name.
  expect((await readFile(await file.path())).subarray(0, 5).toString()).toBe('%PDF-');
  return file.suggestedFilename();
}
