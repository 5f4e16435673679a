/*
 * Plays an accountant who uploads SAF-T books and tax declarations, then follows in a browser how
 * the two differ. One server is started for all four tests; each makes its own person, sends files
 * through uploadsTo or the page's file field, and walks the pages. Most checks are the waitFor
 * calls: a text that fails to appear, or that matches twice, fails the test. The amounts in
 * company, sale and declaration are shared, so changing one shifts what several tests expect. The
 * last test empties a table without regard to its owner, so it has to come after the others.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ProgressEvent } from '../../contract/uploads.ts';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { d300, d394 } from '../fixtures/declarations.ts';
import { soundXml } from '../fixtures/soundBooks/index.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';
import { uploadsTo, type UploadedFile } from '../setup/uploads.ts';

const visit = useBrowser();
let base: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
});

afterAll(closeDatabase);

/**
 * Spread into d394 and d300 so that both name the same firm and month as the books of 2025-08. A
 * test that needs another month sets luna after the spread, where the later key wins.
 */
const company = { cui: '57618731', den: 'Someș Proiect SRL', luna: 8 };
/**
 * Defaults of an operation; a tip given after the spread replaces the L. The two rows that keep it
 * add up to 30,000 − 650 = 29,350.
 */
const sale = { tip: 'L', cota: 21, nrFact: 1 };
/** Too little was sold to the first customer, and the landlord is declared as if he were not on cash VAT. */
const declaration = d394({
  ...company,
  operations: [
    { ...sale, cuiP: '57349285', denP: 'Dezvoltări Urbane Nord SRL', baza: 30_000, tva: 6300 },
    { ...sale, cuiP: '57277138', denP: 'Clinica Aurora SRL', baza: -650, tva: -137 },
    { ...sale, tip: 'A', cuiP: '57133450', denP: 'Spații Birouri Avram SRL', baza: 3500, tva: 735 },
    { ...sale, tip: 'A', cuiP: '57488313', denP: 'Licențe Software Est SRL', baza: 3600, tva: 756 },
    { ...sale, tip: 'C', cuiP: '57222060', denP: 'Tehnica de Calcul Napoca SRL', baza: 24_600, tva: 5166 },
  ],
});

test('from a declaration that came with its audit file down to the invoice that explains a difference', async () => {
  const { token, browser } = await person(base);
  // The D300 fits the books, not the D394: 38,400 − 650 = 37,750, of which 21% is 7,927.5,
  // declared as 7928. The D394 is 8,400 short on the first customer.
  const files = [
    { name: 'd406.xml', content: soundXml('services', '2025-08') },
    { name: 'd394.xml', content: declaration },
    { name: 'd300.xml', content: d300({ ...company, root: { R9_1: 37_750, R9_2: 7928 } }) },
  ];
  const done: ProgressEvent = await uploadsTo(base, token).run('/api/upload-multi', 'files', ...files);
  const importId = done.result?.import.id;

  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}/verificari`);
  await page.getByRole('tab', { name: 'Corelații Declarații' }).click();
  // The D300 is compared with the same import, so all that follows is looked up inside the card of
  // the D394.
  const card = page.locator('.card').filter({ hasText: 'D394 — d394.xml' });
  await card.getByRole('button', { name: 'Detalii rând cu rând' }).click();
  await card.getByRole('button', { name: 'Afișează' }).click();
  await card.getByText('ar trebui declarat ca AI').waitFor();
  await lookAt(page, 'corelatii-declaratii');
  await card.getByRole('row').filter({ hasText: 'Livrări (L) cota 21% — Bază' }).click();
  const dialog = page.getByRole('dialog');
  // The two partners are the rows of the declaration that keep tip L. Text is matched as a
  // substring, so whatever follows the number stays open.
  await dialog.getByText('TOTAL (2 parteneri').waitFor();
  await lookAt(page, 'corelatii-parteneri');
  await dialog.getByRole('link', { name: 'Dezvoltări Urbane Nord SRL' }).click();
  await page.waitForURL(/raport-clienti/);
  // The report shows 38.400,00 where the declaration has 30,000, which accounts for the 8,400. The
  // amount may stand in several places, and waitFor accepts a single match, hence first().
  await page.getByText('38.400,00').first().waitFor();
  await page.goBack();

  await page.getByRole('tab', { name: 'Taxe' }).click();
  await page.getByText('Achiziții cu TVA la încasare, 21%').waitFor();
  await lookAt(page, 'taxe');
  expect(faults).toEqual([]);

  // narrow comes last so that its window settings win over keys of the same name in the person's
  // browser options.
  const phone = await visit({ ...browser, ...narrow });
  await phone.page.goto(`${base}/app/import/${importId}/verificari?tab=declaratii`);
  await phone.page.getByRole('button', { name: 'Detalii rând cu rând' }).first().click();
  // nth counts from zero: this waits for a second row, so a table with nothing but its first one
  // does not pass.
  await phone.page.getByRole('row').nth(1).waitFor();
  await lookAt(phone.page, 'corelatii-declaratii-telefon');
});

test('a declaration is compared later, looked at again and deleted', async () => {
  const { token, browser } = await person(base);
  const file = { name: 'd406.xml', content: soundXml('services', '2025-08') };
  // The SAF-T goes up without any declaration, so both pages visited next must show their empty
  // state.
  const importId = (await uploadsTo(base, token).run('/api/upload', 'saftFile', file)).result?.import.id;
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/import/${importId}/verificari?tab=declaratii`);
  await page.getByText('Nu există corelații cu declarații pentru acest import.').waitFor();
  await page.goto(`${base}/app/import/${importId}/comparare-declaratii`);
  await page.getByText('Nicio comparație anterioară').waitFor();
  const compare = page.getByRole('button', { name: 'Compară cu SAF-T' });
  expect(await compare.isDisabled()).toBe(true);

  // Hands the page a file from memory, so nothing has to lie on disk. Each call replaces the file
  // chosen before it.
  const choose = (name: string, content: string) =>
    page
      .locator('input[type=file]')
      .setInputFiles({ name, mimeType: 'text/xml', buffer: Buffer.from(content) });
  await choose('d300.xml', d300({ ...company, root: { R9_1: 37_750, R9_2: 7928 } }));
  await compare.click();
  await page.getByText('Rezultate comparație — D300').waitFor();
  // A locator is looked up anew at each use. This one must find nothing for the August D300, and
  // must find the message once July's has been compared.
  const foreign = page.getByText('Declarația acoperă 7/2025, iar importul 8/2025');
  expect(await foreign.count()).toBe(0);
  await lookAt(page, 'comparare-declaratii');
  await page.getByRole('button', { name: 'Vezi' }).click();
  await page.getByRole('button', { name: 'Șterge comparația' }).click();
  // Names match as substrings, so "Șterge" would also find "Șterge comparația" behind the dialog;
  // the search is kept inside the dialog for that reason.
  await page.getByRole('dialog').getByRole('button', { name: 'Șterge' }).click();
  await page.getByText('Nicio comparație anterioară').waitFor();
  expect(faults).toEqual([]);

  // July replaces August here, so the D300 covers 7/2025 while the import stays at 8/2025.
  await choose('d300.xml', d300({ ...company, luna: 7 }));
  await compare.click();
  await foreign.first().waitFor();
  // Well-formed XML that is no declaration: it must be answered with a message, not with a
  // comparison.
  await choose('altceva.xml', '<a/>');
  await compare.click();
  await page.getByText('Nu s-a putut detecta tipul declarației').waitFor();

  // A D394 that is corrected afterwards.
  await choose('d394.xml', declaration);
  await compare.click();
  await page.getByText('Rezultate comparație — D394').waitFor();
  // Brings the first customer to the 38,400 of the books. replace changes the first match and
  // returns the text untouched if there is none, so this depends on d394 writing the amount as
  // plain 30000.
  const corrected = { name: 'corectat.xml', content: declaration.replace('baza="30000"', 'baza="38400"') };
  // Sent to the address for declarations, not through the comparison page, so the comparison made
  // above still rests on d394.xml until it is repeated.
  await uploadsTo(base, token).send('/api/d394/upload', 'saftFile', corrected);
  await page.goto(`${base}/app/import/${importId}/verificari?tab=declaratii`);
  await foreign.waitFor();
  const again = page.getByRole('button', { name: 'Compară din nou' });
  await again.waitFor();
  await lookAt(page, 'corelatii-inlocuite');
  await again.click();
  await page.getByText('D394 — corectat.xml').waitFor();
  // count does not wait. It is read after the new file name has appeared, when the old comparison
  // has been replaced.
  expect(await again.count()).toBe(0);
  const phone = await visit({ ...browser, ...narrow });
  await phone.page.goto(`${base}/app/import/${importId}/comparare-declaratii`);
  await phone.page.getByText('d300.xml').waitFor();
  await lookAt(phone.page, 'comparare-declaratii-telefon');
});

test('a declaration and an import of the same month are found and set side by side', async () => {
  const { token, browser } = await person(base);
  const { page, faults } = await visit(browser);
  const address = `${base}/app/correlatie-d394`;
  await page.goto(address);
  await page.getByText('Nu există importuri').waitFor();

  const files = [
    { name: 'd406.xml', content: soundXml('services', '2025-08') },
    { name: 'd394.xml', content: declaration },
  ];
  await uploadsTo(base, token).run('/api/upload-multi', 'files', ...files);
  // The files went up past the page, which still shows its empty list until it is loaded again.
  await page.reload();
  await page.getByText('Selectare manuală').waitFor();
  await lookAt(page, 'corelatie-d394');
  await page.getByRole('button', { name: 'Verifică' }).click();
  await page.getByText('Defalcare pe cote TVA').waitFor();
  await page.getByText('Someș Proiect SRL — D394 8/2025 ↔ SAF-T 8/2025', { exact: true }).waitFor();
  await lookAt(page, 'corelatie-d394-rezultat');
  await page.getByRole('button', { name: 'Înapoi la lista' }).click();
  // Going back leaves nothing chosen by hand, so there is no pair yet to compare.
  expect(await page.getByRole('button', { name: 'Compară' }).isDisabled()).toBe(true);
  expect(faults).toEqual([]);

  const phone = await visit({ ...browser, ...narrow });
  await phone.page.goto(address);
  await phone.page.getByText('Selectare manuală').waitFor();
  await lookAt(phone.page, 'corelatie-d394-telefon');
});

test('errors of comparisons are named wherever those of the import are, and outlast a corrected file', async () => {
  const { token, browser, userId } = await person(base);
  const upload = (...files: UploadedFile[]) =>
    uploadsTo(base, token).run('/api/upload-multi', 'files', ...files);
  const saft = { name: 'd406.xml', content: soundXml('services', '2025-08') };
  // 30,750 is 7,000 below the 37,750 used in the other tests, and its VAT 1,470 below, so this
  // D300 contradicts the books as well.
  const vatReturn = { name: 'd300.xml', content: d300({ ...company, root: { R9_1: 30_750, R9_2: 6458 } }) };
  await upload(saft, vatReturn, { name: 'd394.xml', content: declaration });
  // Older comparisons kept nothing of the declaration, which may have gone.
  await getDatabase().run('DELETE FROM d394_imports WHERE user_id = ?', [userId]);
  // Has no WHERE, so it clears the rows of every user in this database, those of the earlier tests
  // included.
  await getDatabase().run('DELETE FROM compared_operations');
  // The same books a second time. The comparisons were made with the first upload, and the pages
  // must still show them at this newer import and say so.
  const importId = (await uploadsTo(base, token).run('/api/upload', 'saftFile', saft)).result?.import.id;

  for (const [size, name] of [
    [{}, 'importuri-cu-comparatii'],
    [narrow, 'importuri-cu-comparatii-telefon'],
  ] as const) {
    const { page, faults } = await visit({ ...browser, ...size });
    await page.goto(`${base}/app/dashboard-saft`);
    // The label has a long and a short form, "Erori față de declarații: " and "Erori decl.: "; the
    // pattern takes either, so the loop serves both window sizes.
    const errors = page.getByRole('link', { name: /^Erori (față de declarații|decl\.): / });
    await errors.waitFor();
    await lookAt(page, name);
    await errors.click();
    await page.getByText('Comparația este cu fișierul SAF-T dinainte').waitFor();
    await lookAt(page, `${name}-corelatii`);
    await page.getByRole('tab', { name: 'Verificări SAF-T' }).click();
    await page.getByText(/^Comparația cu declarațiile are \d+ erori/).waitFor();
    await lookAt(page, `${name}-verificari`);
    // The errors must lead to the newer import. The slashes on both sides keep an id such as 1
    // from matching 12.
    expect(page.url()).toContain(`/import/${importId}/`);
    expect(faults).toEqual([]);
  }
});
