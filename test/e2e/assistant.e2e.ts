/*
 * Drives a browser through the AI assistant: its own page, the widget on import and partner pages,
 * the narrative report, and the account page where keys and a provider are kept. One local peer
 * answers for both Anthropic and DeepSeek. A test sets on `ai` what is to be said and whether it
 * breaks off, acts in the page, waits for the text to appear, and then reads the last request in
 * `ai.asked` to see what the provider was really given. The peer is shared by the tests, but each
 * test makes its own person, so keys and choices do not pass from one to the next.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { aiProviders } from '../../contract/aiModels.ts';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { saveAiSettings } from '../../server/services/accounts/aiSettings.ts';
import { runAllVerifications } from '../../server/services/corelatii/index.ts';
import { firmNamed } from '../fixtures/firms.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile } from '../fixtures/soundBooks/index.ts';
import { startAiProviders } from '../peers/aiProviders.ts';
import { startAnaf } from '../peers/anaf.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;
let ai: Awaited<ReturnType<typeof startAiProviders>>;

beforeAll(async () => {
  ({ base } = await startTestServer());
  ai = await startAiProviders();
  // Both providers get the address of the one peer, so a question to either of them lands in the
  // same `ai.asked`. The settings object is changed in place, and only here, because the peer's
  // address is not known before it has started.
  Object.assign(settings.outside, { anthropic: ai.url, deepseek: ai.url });
});
afterAll(async () => {
  await ai.close();
  await closeDatabase();
});
// Only these two are put back. `says` and `fault` are not touched here, so a test that waits for a
// certain answer has to set `says` itself before it asks.
beforeEach(() => Object.assign(ai, { asked: [], breaksOff: false }));

async function withImport() {
  // The person comes first because the import is stored under their id, and the verifications are
  // awaited so that a page opened afterwards finds their results.
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), soundFile('trading', '2025-09'), { userId });
  await runAllVerifications(importId);
  return { userId, importId, browser };
}

/**
 * One answer with everything the page has to draw or leave out: a list that begins at 3, a table,
 * an image from another site, raw HTML with a handler, and an ordinary link. The checks after the
 * question take them up one by one.
 */
const answer = `Termenul este **25 octombrie 2025**.

3. al treilea
4. al patrulea

| Cont | Sold |
|---|---|
| 401 | 1.190,00 |

![poza](https://example.com/?secret=1) <img src=x onerror="document.title='rău'"> [Codul fiscal](https://example.com/cod)`;

test('a talk on the assistant’s page, and one about the import behind the widget', async () => {
  const { importId, browser } = await withImport();
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/asistent-ai`);
  await page.getByRole('heading', { name: 'Cheie API Anthropic necesară' }).waitFor();
  const model = page.getByLabel('Alege modelul AI');
  expect(await model.inputValue()).toBe(aiProviders.anthropic.defaultModel);
  // The person has no key yet, so the heading tells which provider would answer: Anthropic for the
  // default model, DeepSeek once one of its models is chosen.
  await model.selectOption('DeepSeek Chat (V3)');
  await page.getByRole('heading', { name: 'Cheie API DeepSeek necesară' }).waitFor();
  await page.getByRole('button', { name: 'Ce înseamnă eroarea BAL-001 în SAF-T?' }).click();
  await page.getByText('Adaugă întâi cheia API DeepSeek pentru a folosi acest model.').waitFor();
  await lookAt(page, 'asistent-fara-cheie');
  await page.getByLabel('Cheie API DeepSeek').fill('sk-key-of-the-user');
  await page.getByRole('button', { name: 'Salvează cheia' }).click();
  await page.getByRole('button', { name: 'cheie setată' }).waitFor();

  // Part of the firm's name is enough to be offered the import. The suggested question awaited
  // below appears once it is chosen, which shows that the talk is now about this import.
  await page.getByLabel('Import SAF-T (opțional)').fill('Dealul Verde');
  await page.getByRole('option', { name: 'Băcănia Dealul Verde SRL' }).click();
  await page.getByRole('button', { name: 'Explică-mi eroarea cu cel mai mare impact fiscal.' }).waitFor();
  // The first 40 characters end right after the "3." of the list, and the second piece begins with
  // " al treilea". The page therefore gets half a list mark first and must draw it properly when
  // the rest arrives.
  ai.says = [answer.slice(0, 40), answer.slice(40)];
  const field = page.getByLabel('Scrie întrebarea ta...');
  // The tags are part of the question. If the page took them for markup, `innerText` would come
  // back without them and the check below would fail.
  await field.fill('Când depun <b>D406</b>?');
  await field.press('Enter');
  const talk = page.getByRole('log');
  // The table comes with the second piece, as do the image and the link. The checks that follow
  // read the page once, some of them without waiting, so this line has to come first.
  await talk.getByRole('cell', { name: '1.190,00' }).waitFor();
  expect(await talk.innerText()).toContain('Când depun <b>D406</b>?');
  expect(await talk.locator('ol').getAttribute('start')).toBe('3');
  expect(await talk.getByRole('link', { name: 'Codul fiscal' }).getAttribute('rel')).toContain('noreferrer');
  expect(await talk.locator('img').count()).toBe(0);
  // Read from what the provider received, not from the page: the import's data must travel with
  // the question.
  expect(ai.asked.at(-1)?.body).toContain('Fișier SAF-T analizat');
  await lookAt(page, 'asistent');

  // The end of an answer leaves the keyboard to whoever went on elsewhere meanwhile.
  const about = page.getByLabel('Import SAF-T (opțional)');
  // Both rounds hold the answer open until it is known where the focus is. When the reader has
  // moved to the import field, the focus must stay there; when not, it is expected on the question
  // field.
  for (const [goesOn, where] of [
    [true, about],
    [false, field],
  ] as const) {
    // Set before the question is sent, so that the answer hangs while the focus is moved;
    // `release` then lets it end.
    ai.fault = 'held';
    await field.fill('Și D300?');
    await field.press('Enter');
    await page.getByText('Se scrie răspunsul…').waitFor();
    if (goesOn) await about.focus();
    ai.release();
    await page.getByText('Se scrie răspunsul…').waitFor({ state: 'detached' });
    // `and` matches only if the focused element is this very field, and `waitFor` allows for a
    // focus that is set slightly after the answer ends.
    await where.and(page.locator(':focus')).waitFor();
  }

  await page.goto(`${base}/app/import/${importId}`);
  await page.getByRole('button', { name: 'Asistent AI', exact: true }).click();
  const panel = page.getByRole('dialog', { name: 'Asistent AI' });
  await panel.getByText('Import SAF-T curent').waitFor();
  // The two pieces make one sentence, so the text awaited below is found only when both have been
  // joined.
  ai.says = ['Nu sunt ', 'erori.'];
  await panel.getByRole('button', { name: 'Care sunt cele mai grave erori din acest SAF-T?' }).click();
  await panel.getByText('Nu sunt erori.').waitFor();
  expect(ai.asked.at(-1)?.body).toContain('Fișier SAF-T analizat');
  await lookAt(page, 'asistent-widget');

  // What breaks off is no answer, and the question can be asked again.
  ai.breaksOff = true;
  await panel.getByLabel('Întreabă ceva...').fill('Și avertismente?');
  await panel.getByRole('button', { name: 'Trimite' }).click();
  await panel.getByText('DeepSeek a întrerupt răspunsul.').waitFor();
  // `count` does not wait, so it is asked only after the message about the break is on the page.
  expect(await panel.getByText('Și avertismente?').count()).toBe(0);
  expect(faults).toEqual([]);

  // A second visit of the same person: the key and the model chosen above must be found again
  // without being entered anew.
  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(`${base}/app/asistent-ai`);
  await phone.page.getByRole('button', { name: 'cheie setată' }).waitFor();
  // Zero means that the document is exactly as wide as the window, so nothing sticks out sideways
  // on a phone.
  expect(await phone.page.evaluate('document.documentElement.scrollWidth - innerWidth')).toBe(0);
  await lookAt(phone.page, 'asistent-ingust');
  await phone.page.getByRole('button', { name: 'Asistent AI', exact: true }).click();
  await phone.page.getByRole('dialog', { name: 'Asistent AI' }).getByText('DeepSeek Chat (V3)').waitFor();
  await lookAt(phone.page, 'asistent-widget-ingust');
});

test('the widget knows the partner whose page is open', async () => {
  const anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  // The fixture spells the name with diacritics, while the page shows it in capitals without them;
  // the code is what ties the two together.
  const { code } = firmNamed('Bistro Piața Mică SRL');
  const { userId, browser } = await person(base);
  await saveAiSettings(userId, { provider: 'deepseek', key: 'key-of-the-user' });
  const { page } = await visit(browser);
  await page.goto(`${base}/app/partener/RO${code}`);
  await page.getByRole('button', { name: 'Asistent AI', exact: true }).click();
  const panel = page.getByRole('dialog', { name: 'Asistent AI' });
  // Awaited before the question is put, so that the partner is already known to the widget when
  // the request goes out.
  await panel.getByText(`BISTRO PIATA MICA SRL (CUI ${code})`).waitFor();
  ai.says = ['Riscul este mic.'];
  await panel.getByRole('button', { name: 'Care este riscul financiar al acestui partener?' }).click();
  await panel.getByText('Riscul este mic.').waitFor();
  const asked = ai.asked.at(-1)?.body;
  expect(asked).toContain('Partener analizat în pagina curentă');
  expect(asked).toContain('**Plătitor TVA:** DA');
  // Only the form is checked, some level followed by a whole number, so a change in how the score
  // is computed does not break this test.
  expect(asked).toMatch(/Nivel risc: .+ \(scor \d+\)/);
  await anaf.close();
});

test('a narrative of an import, once there is somebody to write it', async () => {
  const { userId, importId, browser } = await withImport();
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}/raport-narativ`);
  await page.getByRole('button', { name: 'Generează analiza' }).click();
  await page.getByRole('link', { name: 'Configurează contul AI' }).waitFor();
  // `splice(0)` hands over the faults gathered so far and empties the array. The two expected from
  // the attempt without a key are thus used up, and the check at the end sees only later ones.
  expect(faults.splice(0)).toHaveLength(2);

  // Saved behind the page's back while it is open: the same button must work now without a reload.
  await saveAiSettings(userId, { anthropicKey: 'key-of-the-user' });
  ai.says = ['## Tabloul general\n\nFirma vinde ', 'mărfuri.'];
  // The pieces still arrive before the break. Unlike in the talk, where the broken question
  // disappears, the report keeps the text that has come and shows the message beside it.
  ai.breaksOff = true;
  await page.getByRole('button', { name: 'Generează analiza' }).click();
  await page.getByText('Anthropic a întrerupt răspunsul.').waitFor();
  await page.getByText('Firma vinde mărfuri.').waitFor();
  ai.breaksOff = false;
  await page.getByRole('button', { name: 'Regenerează' }).click();
  // The heading was already part of the broken text, so it proves little by itself; the message
  // has to go first.
  await page.getByText('Anthropic a întrerupt răspunsul.').waitFor({ state: 'detached' });
  await page.getByRole('heading', { name: 'Tabloul general' }).waitFor();
  await page.getByText('nu înlocuiește judecata profesională').waitFor();
  await lookAt(page, 'raport-narativ-ai');
  expect(ai.asked.at(-1)?.body).toContain('=== DOSAR ===');
  expect(faults).toEqual([]);
});

test('nothing can be chosen before it is known who answers', async () => {
  const { userId, browser } = await person(base);
  await saveAiSettings(userId, { provider: 'deepseek', key: 'key-of-the-user' });
  const { page } = await visit(browser);
  const failure = { status: 500, json: { error: 'Baza de date nu răspunde.' } };
  // Locators are looked up when used, so they can be made here, before either page is open.
  for (const [path, ofSettings] of [
    ['asistent-ai', page.getByLabel('Alege modelul AI')],
    ['contul-meu', page.getByRole('button', { name: 'Salvează configurarea' })],
  ] as const) {
    // In place before the page is opened, so that its first request for the settings already
    // fails. It is taken away again before the retry, which then reaches the real server.
    await page.route(/ai-settings/, (route) => route.fulfill(failure));
    await page.goto(`${base}/app/${path}`);
    await page.getByText('Baza de date nu răspunde.').waitFor();
    expect(await ofSettings.count()).toBe(0);
    await lookAt(page, `${path}-fara-setari`);
    await page.unroute(/ai-settings/);
    await page.getByRole('button', { name: 'Încearcă din nou' }).click();
    await page.getByText('Baza de date nu răspunde.').waitFor({ state: 'detached' });
    await ofSettings.waitFor();
  }
  await page.getByText('Acum răspunde DeepSeek').waitFor();
});

test('the account page keeps keys and the choice of a provider', async () => {
  const { browser } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/contul-meu`);
  // The buttons are sought inside this region because names match by part: on the whole page
  // "Salvează" would also find "Salvează configurarea".
  const openAi = page.getByRole('region', { name: 'OpenAI GPT' });
  await openAi.getByLabel('Cheie API OpenAI').fill('scurt');
  await openAi.getByRole('button', { name: 'Salvează' }).click();
  await page.getByText('Cheie API OpenAI invalidă').waitFor();
  expect(faults.splice(0)).toHaveLength(2);
  await openAi.getByLabel('Cheie API OpenAI').fill('sk-proj-1234567890');
  await openAi.getByRole('button', { name: 'Salvează' }).click();
  await openAi.getByText('Cheie setată').waitFor();
  // The label may fit the region as well as the radio button, since both carry this name; `and`
  // keeps the radio button.
  await page.getByLabel('OpenAI GPT', { exact: true }).and(page.getByRole('radio')).check();
  await openAi.getByLabel('Model').selectOption('o3-mini (raționament)');
  await page.getByRole('button', { name: 'Salvează configurarea' }).click();
  await page.getByText('Configurare salvată').waitFor();
  await openAi.scrollIntoViewIfNeeded();
  await lookAt(page, 'cont-asistent');
  await page.reload();
  // The option was chosen by its label, but the value read back is the model's id. Polling allows
  // for settings that arrive after the select has been drawn.
  await expect.poll(() => openAi.getByLabel('Model').inputValue()).toBe('o3-mini');
  await openAi.getByRole('button', { name: 'Șterge' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Șterge' }).click();
  await openAi.getByText('Fără cheie').waitFor();
  expect(faults).toEqual([]);
});
