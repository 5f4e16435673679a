/*
 * Walks through the public pages about firms: search, the sheet of a firm, its court cases,
 * activity codes and the map of its seat. The trade register and local peers for the tax
 * authority, the courts, VIES and the maps are started first, and the outside settings are pointed
 * at them before the test server starts. The tests then read the pages as a signed-in person or as
 * a visitor, with answers that come from fixtures. The settings object is shared by the whole run,
 * and the last test changes it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { firmNamed } from '../fixtures/firms.ts';
import { startAnaf } from '../peers/anaf.ts';
import { startCourts } from '../peers/courts.ts';
import { startMaps } from '../peers/maps.ts';
import { startVies } from '../peers/vies.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';
import { startTradeRegister } from '../setup/tradeRegister.ts';

const visit = useBrowser();
let base: string;
let register: Awaited<ReturnType<typeof startTradeRegister>>;
/**
 * Only closing is needed of them later, so their other members are left out of the type.
 */
let peers: { close: () => Promise<unknown> }[];

const metal = firmNamed('Metal Global Impex SRL').code;

beforeAll(async () => {
  // The register is awaited by itself before the peers, which then start side by side.
  register = await startTradeRegister();
  const [anaf, courts, vies, maps] = await Promise.all([
    startAnaf(),
    startCourts(),
    startVies(),
    startMaps(),
  ]);
  peers = [anaf, courts, vies, maps];
  // One peer stands in for the tiles, the geocoding and the map site alike; below, one peer serves
  // both court addresses.
  Object.assign(settings.outside, { mapTiles: maps.url, geocoding: maps.url, webMap: maps.url });
  Object.assign(settings.outside, { anaf: anaf.url, just: courts.url, iccj: courts.url, vies: vies.url });
  ({ base } = await startTestServer());
});
afterAll(async () => {
  await Promise.all([...peers.map((peer) => peer.close()), register.close(), closeDatabase()]);
});

test('whoever is signed in searches a firm, reads its sheet, follows a case and walks on', async () => {
  const { browser } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/onrc`);
  // A locator looks the field up again at each use, so it still works after the walk through other
  // pages and back.
  const field = page.getByLabel('Caută o firmă');
  await field.fill('feleac');
  await field.press('Enter');
  await page.getByRole('link', { name: 'CERAMICA FELEAC SRL', exact: true }).waitFor();
  await lookAt(page, 'onrc-cautare');
  await field.fill('cherestea');
  await field.press('Enter');
  // The row is found by the former name, but its link has to carry the present one.
  const moved = page.getByRole('row').filter({ hasText: 'fostă CHERESTEA PLOIESTI SRL' });
  await moved.getByRole('link', { name: 'PRAHOVA LEMN SRL', exact: true }).waitFor();
  await lookAt(page, 'onrc-nume-vechi');
  // A tax code typed with the country prefix and a blank has to find the firm as well.
  await field.fill(`RO ${metal}`);
  await field.press('Enter');
  await page.getByText('Ultimul bilanț').waitFor();
  await page.getByRole('link', { name: 'METAL GLOBAL IMPEX SRL', exact: true }).click();

  await page.getByRole('heading', { name: 'METAL GLOBAL IMPEX SRL' }).waitFor();
  for (const told of ['Inactiv fiscal din 05.10.2023', 'este legată de', 'Scor Altman', 'dosare găsite']) {
    // A text may stand in several places of the sheet, and a locator that matches more than one
    // element would make the wait fail.
    await page.getByText(told).first().waitFor();
  }
  await lookAt(page, 'onrc-firma');
  await page.getByRole('button', { name: /dosare găsite/ }).click();
  // Following a case is offered to a signed-in person; the visitor's test below expects no such
  // button.
  await page.getByRole('button', { name: 'Urmărește dosar' }).first().click();
  await page.getByRole('button', { name: 'Nu mai urmări' }).waitFor();
  await page.getByRole('button', { name: '18230/299/2023' }).first().click();
  await lookAt(page, 'onrc-dosare');
  await page.screenshot({ path: 'test/e2e/pictures/onrc-firma-tot.png', fullPage: true });

  // The dot accepts any one character, so either way of writing the Romanian letter there will
  // match.
  await page
    .getByRole('button', { name: /comer. cu ridicata/i })
    .first()
    .click();
  await page.getByRole('dialog').waitFor();
  // Closes the dialog, so that it does not cover the link clicked next.
  await page.keyboard.press('Escape');
  await page.getByRole('link', { name: 'RAPID CONSTRUCT SUD SRL' }).first().click();
  await page.getByRole('heading', { name: 'RAPID CONSTRUCT SUD SRL' }).waitFor();
  await page.getByText('este legată de').waitFor();
  await page.getByRole('link', { name: 'Alte firme' }).first().click();
  await page.getByRole('link', { name: 'METAL GLOBAL IMPEX SRL', exact: true }).waitFor();
  // Three links were followed, to one sheet, to the next and to the list of other firms, so three
  // steps back lead to the search. Opening cases or the dialog must not add steps of its own.
  await page.goBack();
  await page.getByRole('heading', { name: 'RAPID CONSTRUCT SUD SRL' }).waitFor();
  await page.goBack();
  await page.getByRole('heading', { name: 'METAL GLOBAL IMPEX SRL' }).waitFor();
  await page.goBack();
  // The search has to come back with the text as it was typed, prefix and blank included.
  expect(await field.inputValue()).toBe(`RO ${metal}`);
  expect(faults).toEqual([]);
});

test('a visitor reads the same without being sent to sign in, also on a phone', async () => {
  const { page, faults } = await visit({
    ...narrow,
    // The limits of the first visitor are not this one's.
    extraHTTPHeaders: { 'X-Forwarded-For': '10.1.0.1' },
  });
  await page.goto(`${base}/app/onrc?q=ATU78304611&type=vies`);
  await page.getByText('Feinkost Lindner GmbH').waitFor();
  await lookAt(page, 'onrc-vies-390');
  await page.goto(`${base}/app/onrc/firma/cui/${metal}`);
  await page.getByText('Scor Altman').waitFor();
  await page.getByRole('button', { name: /dosare găsite/ }).click();
  // Counted with the list of cases unfolded, where a signed-in person would see the button.
  expect(await page.getByRole('button', { name: 'Urmărește dosar' }).count()).toBe(0);
  await lookAt(page, 'onrc-firma-390');
  await page.screenshot({ path: 'test/e2e/pictures/onrc-firma-390-tot.png', fullPage: true });
  // Nothing may stick out sideways in the narrow window.
  expect(await page.evaluate('document.documentElement.scrollWidth <= innerWidth')).toBe(true);

  await page.goto(`${base}/app/onrc/caen?q=4672`);
  await page.getByRole('button', { name: '4672' }).waitFor();
  await lookAt(page, 'onrc-caen-390');
  await page.getByRole('link', { name: 'Firme cu acest CAEN' }).first().click();
  await page.getByText('firmă găsită').waitFor();
  await lookAt(page, 'onrc-caen-firme-390');
  await page.getByRole('link', { name: 'Detalii METAL GLOBAL IMPEX SRL' }).click();
  await page.getByRole('heading', { name: 'METAL GLOBAL IMPEX SRL' }).waitFor();
  expect(faults).toEqual([]);
});

test('while the trade register is away, a sheet shows what the tax authority knows', async () => {
  // A forwarded address of its own again, for the same limits. The faults are not taken here, as
  // the 500 below would be among them.
  const { page } = await visit({ extraHTTPHeaders: { 'X-Forwarded-For': '10.1.0.2' } });
  // Only the register's answer for the sheet is replaced, and only in this browser; other requests
  // still reach the server.
  await page.route('**/api/public/onrc/firma/cui/**', (route) => route.fulfill({ status: 500, json: {} }));
  await page.goto(`${base}/app/onrc/firma/cui/${metal}`);
  await page.getByText('Registrul comerțului nu răspunde acum; datele de mai jos sunt de la ANAF.').waitFor();
  await page.getByText('Inactiv fiscal').first().waitFor();
  // Read once the tax authority's data is on the page: a register that does not answer must not
  // pass for a firm that is not registered.
  expect(await page.getByText('neînregistrată la ONRC').count()).toBe(0);
});

test('a seat is shown on a map among its neighbours, or on a map site when it cannot be placed', async () => {
  const { page, faults } = await visit();
  // Loading the sheet anew also clears away a map left open by the call before.
  const showMap = async (name: string) => {
    await page.goto(`${base}/app/onrc/firma/cui/${firmNamed(name).code}`);
    await page.getByRole('button', { name: 'Vezi harta' }).click();
  };
  await showMap('Tâmplăria Făget SRL');
  await page.getByText('Nu sunt alte firme înregistrate la această adresă.').waitFor();
  await page.getByRole('button', { name: 'Firme din apropiere' }).click();
  await page.getByText('Făgetului nr. 12 — 1 firmă').waitFor();
  await lookAt(page, 'onrc-harta');
  // Exact, because a name is otherwise matched as a part of longer ones.
  await page.getByRole('button', { name: 'Închide', exact: true }).click();
  await page.getByRole('dialog').waitFor({ state: 'hidden' });

  await showMap('Metal Global Impex SRL');
  await page.getByText('Și alte 9 firme la aceeași adresă:').waitFor();
  await page.screenshot({ path: 'test/e2e/pictures/onrc-harta-vecini.png' });
  await showMap('Clinica Aurora SRL');
  // The map site has a document of its own inside the frame, which a search of the page itself
  // does not enter.
  await page.frameLocator('iframe').getByText('O hartă').waitFor();
  // Changes the settings while the server runs, and nothing puts them back. A test added after
  // this one would find no map.
  Object.assign(settings.outside, { mapTiles: '', webMap: '' });
  await showMap('Clinica Aurora SRL');
  await page.getByText('Harta nu este configurată').waitFor();
  expect(faults).toEqual([]);
});
