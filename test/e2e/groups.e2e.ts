/*
 * Follows an accountant who builds a group of two firms, generates its consolidated report and
 * deletes the group again. `bookGroup` stores the books of both firms with mirrored entries and
 * one deliberate difference, and the test looks for that difference in the report. The trade
 * register peer is started before the server and supplies the suggestion of the second member. The
 * steps form one chain on one page: each needs the group as the step before left it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { auditFile, credit, debit } from '../fixtures/auditFile.ts';
import { firmNamed } from '../fixtures/firms.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';
import { startTradeRegister } from '../setup/tradeRegister.ts';

const visit = useBrowser();
let base: string;
let register: Awaited<ReturnType<typeof startTradeRegister>>;

beforeAll(async () => {
  register = await startTradeRegister();
  ({ base } = await startTestServer());
});
afterAll(async () => {
  await closeDatabase();
  await register.close();
});

/** March of a holding and its subsidiary, which books one invoice with another amount. */
async function bookGroup(userId: number) {
  // Each firm is described once, with the numbers under which the other firm's books will know it
  // as customer or supplier.
  const [holding, office] = ['Someș Holding SRL', 'Someș Proiect SRL'].map((name) => ({
    name,
    cui: firmNamed(name).code,
    partner: {
      registration_number: `00${firmNamed(name).code}`,
      tax_registration_number: `RO${firmNamed(name).code}`,
    },
  })) as [Firm, Firm];
  const [lender, borrower] = [holding, office].map(({ name, cui }) =>
    auditFile({ company_name: name, cui }),
  ) as [ReturnType<typeof auditFile>, ReturnType<typeof auditFile>];
  lender.customer(office.name, office.partner);
  borrower.supplier(holding.name, holding.partner);
  // The first invoice agrees on both sides. The second is sold for 900 and bought for 990, which
  // with 19% VAT gives the 1.071,00 and 1.178,10 lei that the report must set against each other.
  for (const [invoice_no, sold, bought] of [
    ['SH 0101', 4000, 4000],
    ['SH 0102', 900, 990],
  ] as const) {
    lender.sale({ customer: office.name, invoice_no, lines: [{ account_id: '704', amount: sold }] });
    borrower.purchase({ supplier: holding.name, invoice_no, lines: [{ account_id: '628', amount: bought }] });
  }
  // The same 9000 is posted from both ends: the holding's debit on 4511 answers the subsidiary's
  // credit on 4511.
  lender.post([debit('4511', 9000), credit('5121', 9000)]);
  borrower.post([debit('5121', 9000), credit('4511', 9000)]);
  // The third file belongs to neither firm of the group, so the user also has books that must stay
  // out of it.
  for (const file of [lender, borrower, auditFile()]) await importFixture(getDatabase(), file, { userId });
  return { holding, office };
}

/**
 * What `bookGroup` needs of a firm: its name and code for its own file, and its partner numbers
 * for the file of the other.
 */
interface Firm {
  name: string;
  cui: string;
  partner: { registration_number: string; tax_registration_number: string };
}

test('an accountant finds the firms of a group, and what their books say together', async () => {
  const { userId, browser } = await person(base);
  const { holding, office } = await bookGroup(userId);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/situatii-consolidate`);
  await page.getByLabel('Nume grup nou').fill('Grupul Someș');
  await page.keyboard.press('Enter');
  await page.getByText('Adaugă cel puțin 2 firme.').waitFor();

  await page.getByLabel('CUI firmă').fill('proiect');
  await page.getByRole('option', { name: office.name }).click();
  await page.getByRole('button', { name: 'Adaugă', exact: true }).click();
  const members = page.getByRole('list', { name: 'Firmele grupului' });
  await members.getByText(office.name).waitFor();
  // One member is not enough for a report, so the button must still be disabled here.
  expect(await page.getByRole('button', { name: 'Generează raportul' }).isDisabled()).toBe(true);
  await page.getByRole('button', { name: 'Sugerează (ONRC)' }).click();
  await page.getByText('Sugestii (administrator/asociat comun):').waitFor();
  await lookAt(page, 'grup-sugestii');
  await page.getByRole('button', { name: '+ adaugă' }).click();
  await members.getByText(holding.name).waitFor();

  await page.getByRole('button', { name: 'Generează raportul' }).click();
  const sheet = page.getByRole('region', { name: 'Bilanț consolidat (simplificat)' });
  const totals = sheet.getByRole('row', { name: /^TOTAL/ });
  await totals.first().waitFor();
  // The text of a table row separates its cells with tabs, and the first cell, the label, is cut
  // off. The first two total rows, assets and debts, must then show equal figures.
  const [assets, debts] = (await totals.allInnerTexts()).map((text) => text.split('\t').slice(1));
  expect(assets).toEqual(debts);
  await lookAt(page, 'grup-raport');
  await page.getByRole('tab', { name: 'Intragrup & Oglindă' }).click();
  await page.getByText('Factura SH 0102: 1.071,00 lei la vânzător vs 1.178,10 lei la cumpărător.').waitFor();
  await lookAt(page, 'grup-intragrup');
  for (const [name, picture] of [
    ['Scorecard', 'scorecard'],
    ['Finanțare & Alerte', 'finantare'],
    ['Evoluție', 'evolutie'],
  ] as const) {
    await page.getByRole('tab', { name }).click();
    await lookAt(page, `grup-${picture}`);
  }

  const href = await page.getByRole('link', { name: 'PDF' }).getAttribute('href');
  // Requests made through `page.request` share the cookies of the page, so the PDF is fetched as
  // the signed-in user. Its first four bytes show that a PDF came and not an error page.
  const pdf = await page.request.get(base + href);
  expect([pdf.headers()['content-type'], (await pdf.body()).subarray(0, 4).toString()]).toEqual([
    'application/pdf',
    '%PDF',
  ]);

  // A reload finds the report again, and the page that it led to leads back to it.
  await page.reload();
  await page.getByRole('tab', { name: 'Scorecard' }).click();
  await page.getByRole('link', { name: '0 / 0' }).first().click();
  await page.waitForURL(/\/import\/\d+\/verificari/);
  await page.goBack();
  await page.getByRole('region', { name: 'Scorecard' }).waitFor();
  expect(faults).toEqual([]);

  const phone = await visit({ ...narrow, ...browser });
  // The open tab is part of the address, so swapping that one word leads the phone straight to the
  // balance sheet of the same group.
  await phone.page.goto(page.url().replace('scorecard', 'consolidat'));
  await phone.page.getByRole('region', { name: 'Bilanț consolidat (simplificat)' }).waitFor();
  await lookAt(phone.page, 'grup-telefon');
  await phone.page.getByRole('region', { name: 'Bilanț consolidat (simplificat)' }).scrollIntoViewIfNeeded();
  await lookAt(phone.page, 'grup-telefon-bilant');

  await page.getByRole('button', { name: 'Șterge grupul' }).click();
  // The match must be exact, because 'Șterge' is also the beginning of the name of the button
  // pressed just before.
  await page.getByRole('button', { name: 'Șterge', exact: true }).click();
  await members.waitFor({ state: 'detached' });
});
