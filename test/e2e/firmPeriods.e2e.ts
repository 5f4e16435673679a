/*
 * Checks the pages that compare the periods of one firm, and those that show its money flow and
 * its doubtful purchases. Imports and verification results are written straight to the database
 * for a fresh person, and the browser then picks the firm and waits for figures that follow from
 * those books. Each view is opened a second time in a narrow window with the same sign-in. The
 * database and the server are shared by the tests, while the imports belong to the person of each
 * test.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { credit, debit, emptyBooks } from '../fixtures/auditFile.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { smallFiles } from '../fixtures/soundBooks/small/index.ts';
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

/** Eight months of a firm, one of them out of the ordinary, and one whose books open with another balance. */
async function importMonths(userId: number) {
  // What customers still owe at the end of a month, carried into the opening balances of the next.
  let owed = 0;
  for (const [index, earned] of [9100, 9400, 8800, 31_500, 9900, 9200, 9600, 10_100].entries()) {
    const month = `2025-0${index + 1}`;
    // Day 0 of the following month is the last day of this one: index 1 asks for day 0 of March
    // and gives 2025-02-28. UTC keeps the local time zone from shifting the date.
    const end_date = new Date(Date.UTC(2025, index + 1, 0)).toISOString().slice(0, 10);
    const file = emptyBooks({ start_date: `${month}-01`, end_date, company_name: 'Atelierul Vechi SRL' });
    // July, at index 6, opens 250 below the balance June closed with. August carries on from
    // July's own closing balance, so the series has a single break.
    const opening = index === 6 ? owed - 250 : owed;
    file.account('4111').opening_debit_balance = opening;
    file.account('1012').opening_credit_balance = opening;
    file.post([debit('4111', earned * 1.21), credit('707', earned), credit('4427', earned * 0.21)]);
    const spent = 3000 + 200 * index;
    file.post([debit('628', spent), debit('4426', 630), credit('4111', spent + 630)]);
    // For January: 0 + 9100 * 1.21 - 3000 - 630 = 7381, which February opens with.
    owed = opening + earned * 1.21 - spent - 630;
    const { importId } = await importFixture(getDatabase(), file, { userId });
    // January gets 9 errors and a score of 74, July 3 errors and 22. August has no errors and a
    // null score, which also leaves its risk level null.
    const [errors, score] = index === 7 ? [0, null] : [9 - index, [74, 52, 45, 71, 41, 30, 22][index] ?? 0];
    // Results are set by hand rather than by running the verifications, so the history page has
    // known scores to draw a trend from. The levels follow from the score: 74 is 'ridicat', 52 is
    // 'mediu' and 30 is 'scăzut'.
    await getDatabase().run(
      `UPDATE imports SET status = 'verified', errors_count = ?, warnings_count = ?, ok_count = ?, risk_score = ?,
         risk_level = ? WHERE id = ?`,
      [
        errors,
        errors * 2,
        errors * 9,
        score,
        score && (score >= 70 ? 'ridicat' : score >= 40 ? 'mediu' : 'scăzut'),
        importId,
      ],
    );
  }
}

test('an accountant picks a firm and sees its months side by side', async () => {
  const { userId, browser } = await person(base);
  const { page, faults } = await visit(browser);
  await page.goto(`${base}/app/dashboard-multi-perioade`);
  await page.getByText('Nu există importuri SAF-T.').waitFor();

  // One month goes in alone first, because the page has to ask for a second before it compares
  // anything.
  const [first, ...others] = soundMonths;
  await importFixture(getDatabase(), soundFile('trading', first), { userId });
  await page.reload();
  // Enough to pick the firm while the person has only one; the firm added below has SRL in its
  // name as well.
  await page.getByLabel('CUI Firmă').fill('srl');
  await page.keyboard.press('Enter');
  await page.getByText('trebuie cel puțin două').waitFor();
  await lookAt(page, 'dashboard-perioade-una');
  // The browser notes the refusal, too.
  faults.length = 0;
  for (const month of others) await importFixture(getDatabase(), soundFile('trading', month), { userId });
  await importMonths(userId);
  await page.reload();
  await page.getByLabel('CUI Firmă').fill('atelier');
  await page.keyboard.press('Enter');
  await page.getByText('3 anomalii detectate').waitFor();
  await page.getByText('1 problemă de continuitate').waitFor();
  await lookAt(page, 'dashboard-perioade');
  const months = page.getByRole('region', { name: 'Date comparative detaliate' });
  const april = months.getByRole('row').filter({ hasText: '4/2025' });
  // April earned 31,500 after 8,800 in March: 22,700 / 8,800 is 258.0%.
  await april.getByText('+258,0%').waitFor();
  await april.scrollIntoViewIfNeeded();
  await lookAt(page, 'dashboard-perioade-tabel');

  // The sign-in is spread last, so the narrow settings cannot replace it.
  const phone = await visit({ ...narrow, ...browser });
  // The address carries the chosen firm, so it is not picked again on the phone.
  await phone.page.goto(page.url());
  await phone.page.getByText('3 anomalii detectate').waitFor();
  await lookAt(phone.page, 'dashboard-perioade-telefon');
  await phone.page.getByText('Date comparative detaliate').scrollIntoViewIfNeeded();
  await lookAt(phone.page, 'dashboard-perioade-telefon-tabel');

  await page.goto(`${base}/app/istoric-verificari`);
  await page.getByLabel('CUI Firmă').fill('atelier');
  await page.keyboard.press('Enter');
  await page.getByText('În scădere').waitFor();
  await lookAt(page, 'istoric-verificari');
  await phone.page.goto(page.url());
  await phone.page.getByText('În scădere').waitFor();
  await lookAt(phone.page, 'istoric-verificari-telefon');
  const checked = page.getByRole('region', { name: 'Detalii pe perioade' });
  await checked.getByRole('row').filter({ hasText: '7/2025' }).getByRole('button').click();
  await page.waitForURL(/\/import\/\d+\/verificari/);
  // Going back must find the firm still chosen, without another search.
  await page.goBack();
  await page.getByText('În scădere').waitFor();
  expect([...faults, ...phone.faults]).toEqual([]);
});

test('where the money of a firm went, and which purchases look made up', async () => {
  const { userId, browser } = await person(base);
  const { page, faults } = await visit(browser);
  const [october, november] = smallFiles('furniture');
  // Narrows the types as well: both files are known to exist from here on.
  if (!october || !november) throw new Error('No files');
  const { importId: first } = await importFixture(getDatabase(), october, { userId });
  const { importId } = await importFixture(getDatabase(), november, { userId });
  await page.goto(`${base}/app/import/${importId}/sankey`);
  // The page belongs to November but adds up the year so far, which is why October is imported
  // too.
  await page.getByText('Date cumulate YTD pe anul 2025').waitFor();
  await lookAt(page, 'sankey');
  const phone = await visit({ ...narrow, ...browser });
  await phone.page.goto(page.url());
  await phone.page.getByText('Date cumulate').waitFor();
  await lookAt(phone.page, 'sankey-telefon');

  // The doubtful purchases are looked for in October, the first import, not in the one shown
  // above.
  await page.goto(`${base}/app/import/${first}/facturi-fictive`);
  await page.getByText('Scor: 30 de puncte').waitFor();
  await lookAt(page, 'facturi-fictive');
  await phone.page.goto(page.url());
  await phone.page.getByText('Scor: 30 de puncte').waitFor();
  await lookAt(phone.page, 'facturi-fictive-telefon');
  await page.getByRole('link', { name: 'Vezi factura' }).click();
  await page.getByText('GL 1180').first().waitFor();
  expect([...faults, ...phone.faults]).toEqual([]);
});
