/*
 * Checks product analysis and trade within the Union for a person with two firms, and how the firm
 * picker recovers from a failed request. `importShop` builds five months of sales and purchases
 * whose quantities and prices are computed, so line counts and alerts can be foretold. The other
 * firm comes from the sound trading files. Much of the first test is about the difference between
 * what is chosen in the form and what was last asked for, since the address, a reload and the PDF
 * link must follow the latter.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { cuiCanonic } from '../../contract/companyCodes.ts';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { emptyBooks, type AuditFile } from '../fixtures/auditFile.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { soundFile, soundMonths } from '../fixtures/soundBooks/index.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let base: string;

beforeAll(async () => {
  ({ base } = await startTestServer());
});
afterAll(closeDatabase);

/** Five months of a shop for builders, whose prices and partners are not beyond doubt. */
async function importShop(userId: number) {
  const goods = [
    'Șurub cu cap hexagonal M8x40 zincat',
    'Vopsea lavabilă 15 l',
    'Țeavă PPR Ø 20 mm',
    'Ciment 40 kg',
  ];
  const clients = ['Construcții Nord SRL', 'Alfa Proiect SRL', 'Casa Verde SRL'];
  // `index` counts the months from 0 for March to 4 for July, and the quantities grow with it.
  for (const [index, month] of ['03', '04', '05', '06', '07'].entries()) {
    const file = emptyBooks({ start_date: `2025-${month}-01`, company_name: 'Depozitul de Materiale SRL' });
    // The amount follows from quantity and price, so a negative quantity gives a negative amount:
    // the return of 4 at 45 comes to -180.
    const line = (account_id: string, place: number, quantity: number, unit_price: number) => ({
      account_id,
      description: goods[place],
      quantity,
      unit_price,
      amount: quantity * unit_price,
    });
    for (const [place, customer] of clients.entries()) {
      // Casa Verde buys in March, April and May and then stays away, which makes it a lost
      // customer in the later months.
      if (place === 2 && index > 2) continue;
      // Alfa Proiect pays 70 percent of what the others pay. For cement in March that is 36 pieces
      // at 45.50, against 45 at 65 for Construcții Nord, and this gap is what the alert about
      // preferential prices needs.
      file.sale({
        customer,
        lines: goods.map((_, good) =>
          line('707', good, (9 + index) * (5 - place), (20 + 15 * good) * (place === 1 ? 0.7 : 1)),
        ),
      });
    }
    file.sale({ customer: 'Alfa Proiect SRL', lines: [line('707', 3, -4, 45)] });
    for (const [place, supplier] of ['Depozit Central SRL', 'Import Materiale SRL'].entries()) {
      // The pipe at position 2 is sold but not bought, so it has no purchase price. Cement costs
      // 60 from one supplier and 62 from the other, more than Alfa Proiect pays for it.
      file.purchase({
        supplier,
        lines: [0, 1, 3].map((good) => line('371', good, 90, 15 + 15 * good + place * 2)),
      });
    }
    await importFixture(getDatabase(), file, { userId });
  }
}

test('an accountant picks a firm and sees its products and its trade within the Union', async () => {
  const { userId, browser } = await person(base);
  await importShop(userId);
  // A second firm for the same person, so that the picker offers a real choice.
  for (const month of soundMonths)
    await importFixture(getDatabase(), soundFile('trading', month), { userId });
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/analiza-produse`);
  await page.getByText('Selectează firma și apasă').waitFor();
  const choose = (file: AuditFile) => page.getByLabel('Firma').selectOption(cuiCanonic(file.header.cui));
  // The books of the shop were made without a code of their own, so empty books carry the same one
  // and serve to find it in the picker.
  await choose(emptyBooks());
  await page.getByLabel('Caută produs').press('Enter');
  await page.getByText('Luni acoperite').waitFor();
  const product = page.getByRole('row').filter({ hasText: 'Ciment 40 kg' });
  await product.click();
  // Cement is sold to two customers in five months and to the third in three, which makes 13
  // lines. One return a month adds 5, and the total is 18.
  await page.getByText('Linii: 18 · stornate: 5').waitFor();
  await page.getByText('Linii: 18').scrollIntoViewIfNeeded();
  await lookAt(page, 'produse-vanzari');
  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(page.url());
  await phone.page.getByRole('row').filter({ hasText: 'Ciment 40 kg' }).click();
  await phone.page.getByText('Linii: 18').waitFor();
  await lookAt(phone.page, 'produse-telefon');

  for (const [tab, text] of [
    ['Clienți', 'Construcții Nord SRL'],
    ['Marje', 'Marje estimate'],
    ['Oportunități', 'Clienți pierduți pe produs'],
    ['Alerte', 'Prețuri preferențiale pe client'],
  ] as const) {
    await page.getByRole('tab', { name: tab }).click();
    await page.getByText(text).first().waitFor();
    // The other tabs are just looked at, while here the row of the customer is opened before the
    // picture is taken.
    if (tab === 'Clienți') await page.getByRole('row').filter({ hasText: text }).click();
    await lookAt(page, `produse-${tab.toLowerCase()}`);
  }
  await page.getByLabel('De la (luna)').selectOption('06/2025');
  await page.getByRole('button', { name: 'Analizează' }).click();
  // From June on, two of the five months remain. `exact` keeps the 2 from matching inside a longer
  // text.
  await page.locator('.stat', { hasText: 'Luni acoperite' }).getByText('2', { exact: true }).waitFor();
  await page.waitForURL(/de=2025-06/);
  await page.getByLabel('De la (luna)').selectOption('toate');
  await page.getByRole('button', { name: 'Analizează' }).click();
  // A reload finds what was asked for right before it.
  await page.reload();
  await page.getByText('Prețuri preferențiale pe client').waitFor();

  // Another choice changes nothing of what is shown, nor what a reload finds.
  await choose(soundFile('trading', '2025-08'));
  // The form now names the trading firm, but "Analizează" has not been pressed. The figures and
  // the PDF link therefore still have to belong to the shop.
  await page.locator('.stat-value', { hasText: 'Depozitul de Materiale SRL' }).waitFor();
  expect(await page.getByRole('link', { name: 'Export PDF' }).getAttribute('href')).toContain(
    `cui=${cuiCanonic(emptyBooks().header.cui)}`,
  );
  await page.reload();
  await page.getByText('Prețuri preferențiale pe client').waitFor();

  await page.goto(`${base}/app/statistica-ue`);
  await choose(soundFile('trading', '2025-08'));
  await page.getByLabel('Trimestru').selectOption('3');
  await page.getByLabel('An', { exact: true }).selectOption('2025');
  await page.getByRole('button', { name: 'Afișează' }).click();
  await page.getByText('Germania (DE)').waitFor();
  await lookAt(page, 'statistica-ue');
  await phone.page.goto(page.url());
  await phone.page.getByText('Germania (DE)').waitFor();
  await lookAt(phone.page, 'statistica-ue-telefon');
  // The quarter stays at 3 and just the year changes, to one for which nothing was imported. That
  // has to be told in words and must not count as a fault.
  await page.getByLabel('An', { exact: true }).selectOption('2024');
  await page.getByRole('button', { name: 'Afișează' }).click();
  await page.getByText('Nu este încărcată nicio declarație SAF-T a firmei din acest trimestru.').waitFor();
  expect([...faults, ...phone.faults]).toEqual([]);
});

test('firms that could not be listed come with the next try', async () => {
  const { userId, browser } = await person(base);
  await importFixture(getDatabase(), soundFile('trading', '2025-08'), { userId });
  const { page } = await visit(browser);
  const list = '**/api/imports/firme-switcher';
  // The request is answered in the browser and does not reach the server. The text of `error` is
  // what the page is expected to show.
  await page.route(list, (route) =>
    route.fulfill({ status: 500, json: { error: 'Baza de date nu răspunde' } }),
  );
  await page.goto(`${base}/app/statistica-ue`);
  await page.getByText('Baza de date nu răspunde').waitFor();
  // The route has to go before the button is pressed, or the second try would meet the same
  // answer.
  await page.unroute(list);
  await page.getByRole('button', { name: 'Încearcă din nou' }).click();
  await page.getByLabel('Firma').selectOption(cuiCanonic(soundFile('trading', '2025-08').header.cui));
  // The list can be used by now, and the old message must not stay beside it.
  await page.getByText('Baza de date nu răspunde').waitFor({ state: 'detached' });
});
