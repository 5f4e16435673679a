/*
 * Walks through the analyses of an import, from its summary to risk, simulated audit, timeline and
 * the written report, in wide and narrow windows. `checked` stores one or more files for a new
 * user and runs the verifications, which have to be done before a page can show their results.
 * Sound books show that each analysis has its content, and `doubtfulFile` supplies problems to
 * follow from page to page. A last test opens files that hold only a part of the books.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { runAllVerifications } from '../../server/services/corelatii/index.ts';
import { credit, debit, type AuditFile } from '../fixtures/auditFile.ts';
import { fileKinds, type ExampleKind } from '../fixtures/fileKinds.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile } from '../fixtures/soundBooks/index.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
});
afterAll(closeDatabase);

/** A month of which an inspector would ask: an entry that does not balance, an invoice booked twice, cash. */
function doubtfulFile(): AuditFile {
  const file = soundFile('trading', '2025-09');
  // The first entry with exactly two lines is taken. If its first line is a debit, adding 100
  // there leaves the credit short by the same amount.
  const line = file.transactions.find(({ lines }) => lines.length === 2)?.lines[0];
  if (line?.debit_amount) line.debit_amount += 100;
  const [invoice] = file.purchases;
  // The copy is a separate object with equal values, so the invoice is booked twice without the
  // two sharing their lines.
  if (invoice) file.purchases.push(structuredClone(invoice));
  // 90,000 goes from bank to cash on one day. The timeline test looks for this very entry under 20
  // September.
  file.post([debit('5311', 90_000), credit('5121', 90_000)], { transaction_date: '2025-09-20' });
  return file;
}

/**
 * Stores the files in the given order and verifies each before the next one comes. Only the id of
 * the last is returned, so the month to look at goes at the end and earlier ones serve as its
 * history. An empty list would give the id 0, which stands for no import.
 */
async function checked(files: AuditFile[]) {
  const { userId, browser } = await person(base);
  let importId = 0;
  for (const file of files) {
    ({ importId } = await importFixture(getDatabase(), file, { userId }));
    await runAllVerifications(importId);
  }
  return { importId, browser };
}

test('from an import’s summary through its risk, the simulated audit and the timeline to the check results', async () => {
  const { importId, browser } = await checked([doubtfulFile()]);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}`);
  await page.getByRole('link', { name: /^Scor Risc Fiscal/ }).click();
  await page.getByText('RISC SCĂZUT').waitFor();
  await lookAt(page, 'analize-risc');

  await page.getByRole('row', { name: /^Facturi dublate/ }).click();
  const problems = page.getByRole('dialog', { name: 'Probleme — Facturi dublate' });
  // Row 0 is the head of the table, so row 1 is the first problem.
  await problems.getByRole('row').nth(1).waitFor();
  // Messages of the checks may carry markup. The reader must see neither a tag such as `<b` nor
  // the name of a style class as text.
  expect(await problems.innerText()).not.toMatch(/<\w|cv-tips/);
  await lookAt(page, 'analize-risc-probleme');
  await page.keyboard.press('Escape');

  await page.getByRole('link', { name: 'Simulare control fiscal' }).click();
  await page.getByRole('heading', { name: 'Zonele pe care se va concentra inspectorul' }).waitFor();
  await lookAt(page, 'analize-simulare');

  await page.getByRole('link', { name: 'Import', exact: true }).click();
  await page.getByRole('link', { name: /^Timeline Audit/ }).click();
  await page.getByRole('heading', { name: 'Timeline Audit Trail' }).waitFor();
  // Days without an error begin folded.
  await page.getByRole('button', { name: /20 septembrie 2025/ }).click();
  await page.getByRole('row', { name: /peste plafon la 20.09.2025/ }).click();
  await page.getByText('Valoare așteptată').waitFor();
  await lookAt(page, 'analize-timeline');
  // The words occur nowhere, so the list must say that it is empty, and the search must find its
  // way into the address.
  await page.getByPlaceholder('Caută în detalii...').fill('nimic de acest fel');
  await page.getByText('Nu au fost găsite probleme').waitFor();
  await page.waitForURL(/cauta=/);

  await page
    .getByRole('navigation', { name: 'Importul curent' })
    .getByRole('link', { name: 'Verificări' })
    .click();
  await page.getByRole('heading', { name: 'Verificări' }).first().waitFor();
  expect(faults).toEqual([]);

  const phone = await visit({ ...narrow, ...browser });
  for (const [path, text] of [
    ['risc-fiscal', 'RISC SCĂZUT'],
    ['simulare-control', 'Rezumat executiv'],
    ['timeline', 'Zile cu probleme'],
  ] as const) {
    await phone.page.goto(`${base}/app/import/${importId}/${path}`);
    await phone.page.getByText(text).waitFor();
    // Zero means that the page is as wide as the window. The path is compared along with it, so
    // that a failure names the page.
    const overflow = await phone.page.evaluate('document.documentElement.scrollWidth - innerWidth');
    expect([path, overflow]).toEqual([path, 0]);
    await lookAt(phone.page, `analize-${path}-ingust`);
  }
});

/**
 * Maps the path of each analysis to a heading that stands on it. An analysis added here is visited
 * in both window sizes.
 */
const pages = {
  ratiouri: 'Tabel rezumativ',
  'break-even': 'Interpretare',
  'predictie-anaf': 'Factori de risc analizați',
  heatmap: 'Cum se citește acest calendar?',
  'optimizare-fiscala': 'Acordare tichete de masă angajaților',
  'raport-narativ': 'Situația TVA',
};

// Runs the same tour twice; the first value ends up in the names of the pictures, so the two runs
// do not overwrite each other.
test.each([
  ['lat', {}],
  ['ingust', narrow],
] as const)('every analysis of sound books is there (%s)', async (size, options) => {
  // September comes last and is the import that is opened; August gives the analyses a month to
  // compare it with.
  const { importId, browser } = await checked([
    soundFile('services', '2025-08'),
    soundFile('services', '2025-09'),
  ]);
  const { page, faults } = await visit({ ...options, ...browser });
  for (const [path, heading] of Object.entries(pages)) {
    await page.goto(`${base}/app/import/${importId}/${path}`);
    await page.getByRole('heading', { name: heading }).waitFor();
    await lookAt(page, `analize-${path}-${size}`);
    const overflow = await page.evaluate('document.documentElement.scrollWidth - innerWidth');
    expect([path, overflow]).toEqual([path, 0]);
  }
  expect(faults).toEqual([]);
});

test('the report in sentences is printed by itself, and copied', async () => {
  const file = soundFile('trading', '2025-09');
  // The name holds an ampersand and tags, so a report that put it into the page unescaped would
  // print other text than expected below.
  file.header.company_name = 'Fii & <b>Fiice</b> SRL';
  const { importId, browser } = await checked([file]);
  const { page, context, faults } = await visit(browser);
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  // Replaces `print` in every frame before its own scripts run, and so has to be registered before
  // the page is opened. Instead of a print dialog, the text of the frame that prints is kept in
  // the top window.
  await page.addInitScript('print = () => (top.printed = document.body.innerText)');
  await page.goto(`${base}/app/import/${importId}/raport-narativ`);
  await page.getByRole('button', { name: 'Printează' }).click();
  await expect
    .poll(() => page.evaluate('window.printed'))
    .toMatch(/^Raport narativ — Fii & <b>Fiice<\/b> SRL\s+CUI 57120345 • Perioada 9\/2025\s+Generat automat/);
  // Buttons belong to the page and not to the report, so their labels may not be printed.
  expect(await page.evaluate('window.printed')).not.toContain('Copiază text');
  await page.getByRole('button', { name: 'Copiază text' }).click();
  await expect
    .poll(() => page.evaluate('navigator.clipboard.readText()'))
    .toMatch(/^Raport narativ.*\nCUI .*\n\nPrezentare generală\nÎn perioada .*\n\n/);
  await page.getByText('Textul raportului a fost copiat').waitFor();
  // From here on copying fails, which brings out the other message.
  await page.evaluate('navigator.clipboard.writeText = () => Promise.reject(new Error())');
  await page.getByRole('button', { name: 'Copiază text' }).click();
  await page.getByText('Textul raportului nu a putut fi copiat').waitFor();
  expect(faults).toEqual([]);
});

test('books, assets and stocks of a month are told apart, and say what they cannot answer', async () => {
  const { userId, browser } = await person(base);
  const imports: Partial<Record<ExampleKind, number>> = {};
  // Every kind of file becomes an import of the same user, named after its kind, and its id is
  // kept for the addresses below.
  for (const kind of Object.keys(fileKinds) as ExampleKind[]) {
    const { importId } = await importFixture(getDatabase(), fileKinds[kind](), {
      userId,
      filename: `${kind}.xml`,
    });
    await runAllVerifications(importId);
    imports[kind] = importId;
  }
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/dashboard-saft`);
  await page.getByText('9/2025 · Active').first().waitFor();
  await page.getByText('9/2025 · Stocuri').first().waitFor();
  await lookAt(page, 'feluri-lista');

  await page.goto(`${base}/app/import/${imports.assets}`);
  await page.getByText('Fișierul cuprinde numai activele imobilizate').waitFor();
  await lookAt(page, 'feluri-active');
  await page.goto(`${base}/app/import/${imports.nonResident}`);
  await page.getByText('Fișierul unui nerezident cuprinde facturile').waitFor();
  await lookAt(page, 'feluri-nerezident');
  // Faults are compared before the pages below are opened, so what those report does not count
  // here.
  expect(faults).toEqual([]);
  await page.goto(`${base}/app/import/${imports.stocks}/ratiouri`);
  await page.getByText('Fișierul cuprinde numai stocurile').waitFor();
  // A bank's file has accounts and so a balance to show, while the one with assets alone has to
  // explain why there is none.
  await page.goto(`${base}/app/import/${imports.bank}/balanta`);
  await page.getByRole('table').first().waitFor();
  await page.goto(`${base}/app/import/${imports.assets}/balanta`);
  await page.getByText('Fișierul cuprinde numai activele imobilizate').waitFor();
  await lookAt(page, 'feluri-balanta');
});
