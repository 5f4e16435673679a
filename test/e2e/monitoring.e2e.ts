/*
 * Drives the partner watch page and the single-partner page in a real browser against a running
 * test server. ANAF and the trade register are stood in for by local peers, started before the
 * server. The tests steer the ANAF peer by writing to its `firms` and `fault`, and they write rows
 * straight into the database where no page would create them. Both tests share that peer, so
 * whatever one changes there has to be put back before the other goes on. The first follows a
 * partner from being added to being reported inactive, and the second moves between partners and
 * then cuts ANAF off.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { getOnrcPool } from '../../server/config/tradeRegister.ts';
import { settings } from '../../server/config/settings.ts';
import { checkPartnerStatuses } from '../../server/services/monitoring/partnerWatch.ts';
import { firmNamed, firms } from '../fixtures/firms.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile } from '../fixtures/soundBooks/index.ts';
import { startAnaf } from '../peers/anaf.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';
import { startTradeRegister } from '../setup/tradeRegister.ts';

/**
 * Each call of `visit` hands back a page with the list of faults it gathers, which the tests
 * compare with an empty list.
 */
const visit = useBrowser();
const bistro = firmNamed('Bistro Piața Mică SRL');
let base: string;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let register: Awaited<ReturnType<typeof startTradeRegister>>;

// The ANAF address is known once its peer has started, and it is written into the settings before
// the server starts, so no request of the server can go out to another address.
beforeAll(async () => {
  [anaf, register] = await Promise.all([startAnaf(), startTradeRegister()]);
  settings.outside.anaf = anaf.url;
  ({ base } = await startTestServer());
});
afterAll(async () => {
  await Promise.all([anaf.close(), register.close()]);
  await closeDatabase();
});

test('a partner is watched, and its watcher hears when it becomes inactive', async () => {
  const { userId, browser } = await person(base);
  // The import gives the person partners, yet the page still reports none watched: importing alone
  // puts nobody on the list. The automatic scan further down draws on these partners.
  await importFixture(getDatabase(), soundFile('trading', '2025-08'), { userId });
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/monitorizare`);
  await page.getByText('Niciun partener monitorizat.').waitFor();
  await lookAt(page, 'monitorizare-goala');

  // The code is typed with a prefix and a space, while the row is sought by the bare digits, so
  // the form has to cope with both spellings.
  await page.getByLabel('CUI *').fill(`RO ${bistro.code}`);
  await page.getByLabel('Notă (opțional)').fill('Client principal');
  await page.keyboard.press('Enter');
  const table = page.getByRole('region', { name: 'Parteneri monitorizați' });
  // A locator is resolved anew at each use. Filtering by the code rather than by the note keeps it
  // valid after the reloads and after the note has been rewritten.
  const row = table.getByRole('row').filter({ hasText: bistro.code });
  await row.waitFor();

  const before = anaf.firms;
  // The altered copy goes in front of the untouched list, with the VAT registration taken away and
  // an inactive date set. Both changes are expected in the one status text below.
  anaf.firms = [{ ...bistro, vat: null, inactiveFrom: '2025-01-01' }, ...before];
  // The check is called directly in the test process, so nothing waits for a schedule.
  await checkPartnerStatuses();
  // With the old list back before the reload, the inactive status shown next has to come from what
  // the check stored. The second test also relies on this, as it expects the same firm to be a VAT
  // payer.
  anaf.firms = before;
  await page.reload();
  await row.getByText('Contribuabil INACTIV fiscal; NU este plătitor de TVA').waitFor();
  await page.getByRole('button', { name: '1 notificare necitită' }).click();
  await page.getByText('Status modificat pentru 1 partener monitorizat.').waitFor();
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: 'Adăugare automată parteneri' }).click();
  await page.getByRole('button', { name: 'Rulează acum' }).click();
  await page.getByText(/^Am scanat \d+ parteneri din importuri\. \d+ partener/).waitFor();
  await lookAt(page, 'monitorizare-automata');
  await page.getByRole('button', { name: 'Adăugare automată parteneri' }).click();

  const note = row.getByRole('cell', { name: 'Client principal' });
  const { height } = (await note.boundingBox()) ?? { height: 0 };
  // The double click lands in the lower left corner of the cell, 2 pixels in and 3 above the
  // bottom edge, so the cell itself has to respond and not just the text in it. A cell 40 high is
  // hit at y = 37.
  await note.dblclick({ position: { x: 2, y: height - 3 } });
  // Without `exact` the label would also match the field "Notă (opțional)" of the form.
  await page.getByLabel('Notă', { exact: true }).fill('Client vechi');
  await page.keyboard.press('Enter');
  await row.getByText('Client vechi').waitFor();
  // What a browser does that does not know `:has`.
  await page.evaluate(`for (const sheet of document.styleSheets)
    for (let at = sheet.cssRules.length; at--;)
      if (sheet.cssRules[at].selectorText?.includes(':has(')) sheet.deleteRule(at);`);
  // A trial click checks that the link is visible, steady and not covered at the point of the
  // click, but does not press it, so the page stays where it is. The rules were deleted from the
  // last index down, because a removal shifts those behind it. The reload further down brings the
  // style sheets back.
  await row.getByRole('link').click({ trial: true });
  await page.getByRole('button', { name: 'Reverificare ANAF' }).click();
  await page.getByText(/^\d+ verificați$/).waitFor();
  // The row belongs to the person through `user_id` and to the watched partner through `cui`. It
  // is written behind the back of the open page, which therefore has to be reloaded. Number and
  // year are stored apart and expected joined, as 1234/2026.
  await getDatabase().run(
    `INSERT INTO mo_publicatii (user_id, cui, company_name, nr_mo, an, doc, subfolder, page, tip_act, nr_hotarare,
       excerpt, dedup_key)
     VALUES (?, ?, ?, '1234', '2026', 'd', 's', 7, 'Hotărâre', '5', 'Se aprobă\nsituațiile financiare.', 'x')`,
    [userId, bistro.code, bistro.name],
  );
  await page.reload();
  const gazette = page.getByRole('region', { name: 'Apariții în Monitorul Oficial' });
  await gazette.getByText('1234/2026').waitFor();
  await lookAt(page, 'monitorizare');
  await gazette.scrollIntoViewIfNeeded();
  await lookAt(page, 'monitorizare-mo');
  expect(faults).toEqual([]);

  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(`${base}/app/monitorizare`);
  await phone.page.getByText('Client vechi').waitFor();
  await lookAt(phone.page, 'monitorizare-telefon');
  await phone.page.getByText('Client vechi').scrollIntoViewIfNeeded();
  await lookAt(phone.page, 'monitorizare-telefon-lista');
  // The gazette row was made by hand with no picture of its page, so the viewer has to say that
  // there is none.
  await phone.page.getByRole('button', { name: 'Vezi pagina' }).click();
  await phone.page.getByText('Imagine indisponibilă.').waitFor();
  await lookAt(phone.page, 'monitorizare-telefon-mo');
});

test('a partner on one page, and the next one without traces of the first', async () => {
  const { browser } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/partener/RO${bistro.code}`);
  await page.getByRole('heading', { name: `Detalii partener — RO${bistro.code}` }).waitFor();
  await page.getByText('Plătitor TVA', { exact: true }).waitFor();
  await page.getByText('BISTRO PIATA MICA SRL').first().waitFor();
  await page.getByRole('heading', { name: 'Date ONRC' }).waitFor();
  await page.getByText("Scor Altman Z' (predicție faliment)").waitFor();
  await lookAt(page, 'partener');
  await page.getByText('Evaluare risc financiar').scrollIntoViewIfNeeded();
  await lookAt(page, 'partener-bilant');
  // Compared before ANAF is shut off further down, so that what the outage provokes does not count
  // here.
  expect(faults).toEqual([]);
  await page.getByRole('link', { name: 'Vezi detalii complete →' }).click();
  await page.waitForURL(`**/onrc/firma/cui/${bistro.code}`);

  // A firm that is inactive as well is passed over, so that being struck off is the state to look
  // for.
  const struckOff = firms.find((firm) => firm.struckOff && !firm.inactiveFrom);
  if (!struckOff) throw new Error('Nobody is struck off');
  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(`${base}/app/partener/${struckOff.code}`);
  const state = phone.page.locator('.states').getByText(/^RADIERE din data/);
  await state.waitFor();
  await lookAt(phone.page, 'partener-telefon');
  // The same page of somebody else.
  await phone.page.evaluate(
    `history.pushState({}, '', '/app/partener/99'); dispatchEvent(new PopStateEvent('popstate', { state: {} }))`,
  );
  // The address was changed through the history, without loading a document, so the application
  // keeps running and could keep the previous firm on screen. The message for 99 proves the new
  // answer has arrived, and the wait after it that the old state is gone.
  await phone.page.getByText('CUI 99 nu a fost găsit în baza ANAF.').waitFor();
  await state.waitFor({ state: 'detached' });

  // The tax authority is silent, and its mirror tells of a day in March.
  await getOnrcPool().run("UPDATE anaf_companii SET data_interogare = '2026-03-12'");
  // From here on the peer does not answer, and both pages have to fall back on the mirror, whose
  // rows were just given one known date: 2026-03-12 appears as 12.03.2026.
  anaf.fault = 'closed';
  await page.goto(`${base}/app/partener/${struckOff.code}`);
  await page.getByText('ANAF nu răspunde; date din 12.03.2026').waitFor();
  await lookAt(page, 'partener-fara-anaf');
  await page.goto(`${base}/app/onrc/firma/cui/${struckOff.code}`);
  await page.getByText('ANAF nu răspunde; date din 12.03.2026').waitFor();
  await page.getByText(/^RADIERE din data/).waitFor();
  anaf.fault = null;
});
