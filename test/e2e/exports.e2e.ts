/*
 * Signs a person in against a test server, imports one month of books for them, runs the
 * verifications and then downloads the listed files from the pages of that import in a real
 * browser. The import goes straight into the database, so no upload is clicked through. At the end
 * the browser is handed a refusal in place of an export, and its message has to show on the page.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { runAllVerifications } from '../../server/services/corelatii/index.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundXml } from '../fixtures/soundBooks/index.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;
beforeAll(async () => {
  ({ base } = await startTestServer());
});
afterAll(closeDatabase);

test('every page of an import has its files to take along', async () => {
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), soundXml('trading', '2025-08'), { userId });
  await runAllVerifications(importId);
  const { page, faults } = await visit(browser);

  // Maps a path suffix to link names, and each link to the file name it must give: the invoices
  // page gives purchases, and the same page with tab=sales gives sales.
  for (const [path, files] of Object.entries({
    '': { 'ZIP complet': /_rapoarte\.zip$/ },
    '/verificari': {
      Excel: /^Verificari_.+\.xlsx$/,
      'Raport Audit': /^RaportAudit_.+\.pdf$/,
      'Raport PDF': /^Verificari_SAF-T_.+\.pdf$/,
      'ZIP complet': /_rapoarte\.zip$/,
    },
    '/balanta': { Excel: /^Balanta_/ },
    '/jurnal': { Excel: /^Jurnal_/ },
    '/facturi': { Excel: /^Facturi_Cumpărări_/ },
    '/facturi?tab=sales': { Excel: /^Facturi_Vânzări_/ },
  })) {
    await page.goto(`${base}/app/import/${importId}${path}`);
    for (const [link, name] of Object.entries(files)) {
      // Listening starts before the click, since a quick download could otherwise be missed.
      const download = page.waitForEvent('download');
      await page.getByRole('link', { name: link, exact: true }).click();
      const file = await download;
      expect(file.suggestedFilename()).toMatch(name);
      // Waits for the download to end; null means that it did not fail.
      expect(await file.failure()).toBeNull();
    }
  }
  await page.goto(`${base}/app/import/${importId}/verificari`);
  await page.getByRole('link', { name: 'ZIP complet' }).waitFor();
  await lookAt(page, 'descarcari');
  await page.setViewportSize(narrow.viewport ?? { width: 390, height: 844 });
  await lookAt(page, 'descarcari-ingust');
  expect(faults).toEqual([]);

  // Comes after the check of the faults, because a status of 500 would be noted among them.
  const refusal = { status: 500, json: { error: 'Discul serverului este plin' } };
  await page.route('**/export/verificari*', (route) => route.fulfill(refusal));
  await page.getByRole('link', { name: 'Excel', exact: true }).click();
  await page.getByText('Discul serverului este plin').waitFor();
});
