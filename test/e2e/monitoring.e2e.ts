import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { checkPartnerStatuses } from '../../server/services/monitoring/partnerWatch.ts';
import { firmNamed } from '../fixtures/firms.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile } from '../fixtures/soundBooks/index.ts';
import { startAnaf } from '../peers/anaf.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
const bistro = firmNamed('Bistro Piața Mică SRL');
let base: string;
let anaf: Awaited<ReturnType<typeof startAnaf>>;

beforeAll(async () => {
  anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  ({ base } = await startTestServer());
});
afterAll(async () => {
  await anaf.close();
  await closeDatabase();
});

test('a partner is watched, and its watcher hears when it becomes inactive', async () => {
  const { userId, browser } = await person(base);
  await importFixture(getDatabase(), soundFile('trading', '2025-08'), { userId });
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/monitorizare`);
  await page.getByText('Niciun partener monitorizat.').waitFor();
  await lookAt(page, 'monitorizare-goala');

  await page.getByLabel('CUI *').fill(`RO ${bistro.code}`);
  await page.getByLabel('Notă (opțional)').fill('Client principal');
  await page.keyboard.press('Enter');
  const table = page.getByRole('region', { name: 'Parteneri monitorizați' });
  const row = table.getByRole('row').filter({ hasText: bistro.code });
  await row.waitFor();

  const before = anaf.firms;
  anaf.firms = [{ ...bistro, vat: null, inactiveFrom: '2025-01-01' }, ...before];
  await checkPartnerStatuses();
  anaf.firms = before;
  await page.reload();
  await row.getByText('Contribuabil INACTIV fiscal; NU este plătitor de TVA').waitFor();
  await page.getByRole('button', { name: '1 notificări necitite' }).click();
  await page.getByText('Status modificat pentru 1 partener(i) monitorizat(i).').waitFor();
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: 'Adăugare automată parteneri' }).click();
  await page.getByRole('button', { name: 'Rulează acum' }).click();
  await page.getByText(/^Am scanat \d+ parteneri din importuri\. \d+ parteneri noi/).waitFor();
  await lookAt(page, 'monitorizare-automata');
  await page.getByRole('button', { name: 'Adăugare automată parteneri' }).click();

  await row.getByText('Client principal').dblclick();
  await page.getByLabel('Notă', { exact: true }).fill('Client vechi');
  await page.keyboard.press('Enter');
  await row.getByText('Client vechi').waitFor();
  await page.getByRole('button', { name: 'Reverificare ANAF' }).click();
  await page.getByText(/^\d+ verificați$/).waitFor();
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
  await phone.page.getByRole('button', { name: 'Vezi pagina' }).click();
  await phone.page.getByText('Imagine indisponibilă.').waitFor();
  await lookAt(phone.page, 'monitorizare-telefon-mo');
});
