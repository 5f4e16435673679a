/*
 * Follows electronic invoices in the browser, from connecting a certificate to comparing them with
 * an imported audit file. The server runs in this process and fetches from a peer that plays the
 * tax authority and lists the entries of `messages` for the firm it is asked about. These are made
 * to fit `file`: they carry its tax number, and one repeats the number of a sale with another
 * amount. Each test has its own user and imports the same file for them, but the peer is shared,
 * so what one test sets on it lasts into the next.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addDays, romanianDate } from '../../contract/calendar.ts';
import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { settings } from '../../server/config/settings.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { importFixture } from '../fixtures/importFixture.ts';
import { holders, invoiceMessage, startEfactura, type EfacturaMessage } from '../peers/efactura.ts';
import { lookAt, narrow, useBrowser } from '../setup/browser.ts';
import { person } from '../setup/person.ts';
import { startTestServer } from '../setup/server.ts';

const visit = useBrowser();
let efactura: Awaited<ReturnType<typeof startEfactura>>;
let base: string;
let app: string;

beforeAll(async () => {
  settings.watchLocal = true;
  ({ base } = await startTestServer());
  app = `${base}/app`;
  // `messages` is declared further down. The callback reads it only when the peer is asked, after
  // the module has been evaluated.
  efactura = await startEfactura((cif) => messages.filter((message) => message.cif === cif));
  Object.assign(settings.outside, { efacturaLogin: efactura.url, efacturaApi: efactura.url });
  // The redirect leads back to the test server, so it can be written only once `base` is known.
  Object.assign(settings.efactura, {
    clientId: 'id',
    clientSecret: 'secret',
    redirectUri: `${base}/api/public/efactura/callback`,
  });
});
afterAll(async () => {
  await efactura.close();
  await closeDatabase();
});

/** The month before this one: the tax authority still lists all of its last weeks. */
const lastDay = addDays(`${romanianDate().slice(0, 7)}-01`, -1);
/**
 * On 15 May 2025 the first of the month less one day gives 2025-04-30, so the file starts on
 * 2025-04-01. In January the same step leads to December of the year before.
 */
const file = auditFile({ start_date: `${lastDay.slice(0, 7)}-01` });
const { cui } = file.header;
/**
 * Nine o'clock UTC is late morning in Romania in summer and winter, so both clocks agree on the
 * date.
 */
const created = new Date(`${lastDay}T09:00:00Z`);
const partner = '57108457';
/**
 * The invoice of this sale goes to its customer, whose number in the message is `customer_id`
 * without its first two characters.
 */
const sale = file.sales.at(-1)!;
/**
 * A purchase, a sale and an error notice that carries no invoice. The sale has the number of one
 * in the books but an amount of 9, which brings about the finding `EF-SUM` below.
 */
const messages: EfacturaMessage[] = [
  invoiceMessage(
    { id: '701', cif: cui, from: partner, to: cui, created },
    { number: 'X 77', lines: [{ name: 'Șuruburi', quantity: 8000, amount: 300, rate: 21 }] },
  ),
  invoiceMessage(
    { id: '702', cif: cui, from: cui, to: sale.customer_id.slice(2), created },
    { number: sale.invoice_no, lines: [{ name: 'Consultanță', amount: 9, rate: 21 }] },
  ),
  invoiceMessage({ id: '703', cif: cui, from: partner, to: cui, created, tip: 'ERORI FACTURA' }),
];

test('from a certificate to the first invoices, and from a finding to its invoice', async () => {
  const { userId, browser } = await person(base);
  const { importId } = await importFixture(getDatabase(), file, { userId });
  const { page, faults } = await visit(browser);

  await page.goto(`${app}/efactura`);
  await page.getByText('Nicio semnătură SPV conectată.').waitFor();
  await lookAt(page, 'efactura-neconectat');
  await page.getByRole('link', { name: 'Setări → Semnături SPV' }).click();
  await page.getByLabel('Activează corelarea automată').check();
  await page
    .locator('form', { hasText: 'Activează corelarea automată' })
    .getByRole('button', { name: 'Salvează' })
    .click();
  await page.getByText('Corelarea e-Factura ↔ SAF-T este activă.').waitFor();
  await lookAt(page, 'setari-efactura-neconectat');
  await page.getByRole('button', { name: 'Conectează semnătura la SPV' }).click();
  // The first attempt is given up on the authority's page. It has to lead back with a message and
  // without a signature, so that the real connection starts from nothing.
  await page.getByRole('link', { name: 'Renunță' }).click();
  await page.getByText('Semnătura nu a fost conectată').waitFor();
  await page.getByRole('link', { name: 'Setări → Semnături SPV' }).click();
  await connect(page, 'Conectează semnătura la SPV');

  await page.getByText('De unde pornim?').waitFor();
  await lookAt(page, 'efactura-inceput');
  // Neither Escape nor a click beside the dialog closes it: the button inside can still be pressed
  // afterwards, so the question has to be answered.
  await page.keyboard.press('Escape');
  await page.mouse.click(5, 5);
  await page.getByRole('button', { name: 'Preia și istoricul' }).click();
  await page.getByText('Preluarea istoricului a pornit în fundal pentru 1 firmă').waitFor();
  // Nobody reloads the page.
  await page.getByRole('row', { name: 'X 77' }).click();
  const invoice = page.getByRole('dialog', { name: 'Factură X 77' });
  // 300 for 8000 pieces is 0.0375 each, so the unit price has to keep more than two decimals. The
  // quantity shows the Romanian point for thousands.
  await invoice.getByRole('row', { name: 'Șuruburi 8.000 H87 0,0375 300,00 21' }).waitFor();
  await lookAt(page, 'efactura-factura');
  // Fetched with the cookies of the page instead of being opened. The link may be relative and is
  // resolved against `base`; if it had no address, the start page would come back and fail the
  // check of the first bytes.
  const pdf = await page.request.get(
    new URL((await invoice.getByRole('link', { name: 'PDF' }).getAttribute('href')) ?? '', base).href,
  );
  expect((await pdf.body()).subarray(0, 5).toString()).toBe('%PDF-');
  // The wait begins before the click, or the event could pass unseen. The blank in `X 77` becomes
  // an underscore in the file name.
  const saved = page.waitForEvent('download');
  await invoice.getByRole('link', { name: 'XML' }).click();
  expect((await saved).suggestedFilename()).toBe('efactura-X_77.xml');
  // The open invoice is a step in the browser's history, so going back closes it and leaves the
  // list in place.
  await page.goBack();
  await invoice.waitFor({ state: 'hidden' });
  await lookAt(page, 'efactura');

  const findings = () =>
    getDatabase().all<{ cod_regula: string }>('SELECT cod_regula FROM verificari WHERE import_id = ?', [
      importId,
    ]);
  // The comparison follows the fetching in the background and no request of the page waits for it,
  // so the database is asked until the finding is there.
  await expect.poll(async () => (await findings()).map(({ cod_regula }) => cod_regula)).toContain('EF-SUM');
  await page.goto(`${app}/import/${importId}/verificari`);
  await page.getByText('Diferență de sumă e-Factura ↔ SAF-T (vânzări)').waitFor();
  await lookAt(page, 'efactura-corelare');
  // In the books...
  await page.getByRole('row', { name: 'Diferență de sumă' }).getByRole('button', { name: 'Factura' }).click();
  await page.getByRole('region', { name: 'Liniile facturii' }).waitFor();
  // ... and in the archive.
  await page.getByRole('link', { name: 'Factura din SPV' }).click();
  await invoice.getByText('Șuruburi').waitFor();
  await page.keyboard.press('Escape');
  const firm = page.getByLabel('Firma');
  // The link from the finding has set the filter to the firm of the file. It is then put back to
  // all firms, so that choosing the firm by its name can be seen to set it again.
  await expect.poll(() => firm.inputValue()).toBe(cui);
  await firm.selectOption('Toate firmele');
  await page.getByRole('button', { name: 'Exemplu SRL' }).click();
  await page.getByRole('listbox', { name: 'Firme' }).getByRole('option').click();
  await expect.poll(() => firm.inputValue()).toBe(cui);

  await page.goto(`${app}/import/${importId}/verificari`);
  await page.getByRole('button', { name: 'Re-verificare' }).click();
  await page.getByText('Re-verificare încheiată').waitFor({ timeout: 60_000 });
  // Read only after the run has ended. The message is compared with the stored counts, so a new
  // rule that finds more in this file does not break the test.
  const counted = await getDatabase().get<{ errors_count: number; warnings_count: number }>(
    'SELECT errors_count, warnings_count FROM imports WHERE id = ?',
    [importId],
  );
  await page.getByText(`Erori: ${counted?.errors_count}, avertismente: ${counted?.warnings_count}`).waitFor();

  // Nobody can read what is known of the archive.
  await getDatabase().run("UPDATE efactura_firms SET covered = '?' WHERE user_id = ?", [userId]);
  await page.goto(`${app}/import/${importId}/verificari`);
  await page.getByRole('button', { name: 'Re-verificare' }).click();
  await page.getByText('Compararea cu e-Factura nu a reușit').waitFor({ timeout: 60_000 });
  await page.getByText('Corelare e-Factura — nereușită').waitFor();
  // The comparison fails, yet the verification ends, and the finding of the earlier comparison
  // stays instead of vanishing as if it had been settled.
  await page.getByText('Diferență de sumă e-Factura ↔ SAF-T (vânzări)').waitFor();
  await lookAt(page, 'efactura-nereusita');
  expect(faults).toEqual([]);
});

test('the page follows a synchronisation and names what it could not fetch', async () => {
  const { userId, browser } = await person(base);
  await importFixture(getDatabase(), file, { userId });
  // `browser` is spread last, so its options win where both set the same one.
  const { page, faults } = await visit({ ...narrow, ...browser });
  await page.goto(`${app}/setari`);
  await connect(page, 'Conectează semnătura la SPV');
  // The peer keeps its answers back until `release`, which leaves the progress at 0 of 1 long
  // enough to be seen. Message 701 stays listed but cannot be downloaded; nothing takes it out of
  // `withheld` again, so this also holds for a test added after this one.
  efactura.fault = 'held';
  efactura.withheld.add('701');
  await page.getByRole('button', { name: 'Preia și istoricul' }).click();
  await page.getByText('Se preiau facturile: 0 din 1 firmă.').waitFor();
  await lookAt(page, 'efactura-preluare-telefon');
  efactura.release();
  await page.getByText('Unele firme nu au putut fi sincronizate complet').waitFor();
  await page.getByRole('button', { name: 'Sincronizează acum' }).click();
  // All three messages are found again and none is new: two were fetched the first time, and 701
  // is still missing.
  await page.getByText(`Sincronizare: ${cui}: 0 noi / 3 găsite / 1 nedescărcată`).waitFor();
  await page.getByRole('button', { name: 'Detalii' }).click();
  await page.getByRole('region', { name: 'Firme sincronizate' }).scrollIntoViewIfNeeded();
  await page.getByRole('region', { name: 'Facturi arhivate' }).scrollIntoViewIfNeeded();
  await lookAt(page, 'efactura-telefon');
  await page.getByRole('row', { name: sale.invoice_no }).click();
  await page.getByRole('dialog').getByText('Consultanță').waitFor();
  await lookAt(page, 'efactura-factura-telefon');
  await page.keyboard.press('Escape');

  // A week later.
  const db = getDatabase();
  // Instead of waiting, the test moves the first failure of 701 back by 8 × 86,400,000 ms. Eight
  // days are more than the week, so the next synchronisation reports the invoice as one that could
  // not be downloaded.
  await db.run('UPDATE efactura_firms SET failed_downloads = ? WHERE user_id = ?', [
    JSON.stringify({ from: created.getTime(), since: { 701: Date.now() - 8 * 86_400_000 } }),
    userId,
  ]);
  // The page shows whole days. Half a day on top of the twelve absorbs the time that the test
  // takes, so that `(12 zile)` is still true when it is read.
  const soon = new Date(Date.now() + 12.5 * 86_400_000).toISOString();
  await db.run('UPDATE efactura_conturi SET refresh_expires_at = ? WHERE user_id = ?', [soon, userId]);
  await page.getByRole('button', { name: 'Sincronizează acum' }).click();
  await page.getByText('1 factură nu a putut fi descărcată din SPV').waitFor();
  await page.setViewportSize({ width: 1440, height: 1000 });
  await page.getByRole('button', { name: 'Care anume' }).click();
  await page.getByText(`Exemplu SRL: primită de la CIF ${partner}`).waitFor();
  await lookAt(page, 'efactura-nedescarcate');

  await page.goto(`${app}/setari?whoami=nomatch`);
  await page.getByText('Certificatul ales nu corespunde niciunei semnături conectate').waitFor();
  // The page shows the message and then drops the parameter from its address, so a reload would
  // not show it again.
  await page.waitForURL(`${app}/setari`);
  await page.getByText('(12 zile)').scrollIntoViewIfNeeded();
  await lookAt(page, 'setari-efactura');
  await page.getByRole('button', { name: 'Scrie manual numele posesorului' }).click();
  await page.getByLabel('Numele posesorului certificatului:').fill(' Crișan Daniela ');
  await page.keyboard.press('Enter');
  await page.getByText('Crișan Daniela', { exact: true }).waitFor();
  await page.setViewportSize({ width: 390, height: 844 });
  await page.getByRole('button', { name: 'Prelungește' }).scrollIntoViewIfNeeded();
  await lookAt(page, 'setari-efactura-telefon');
  await page.getByRole('button', { name: 'Șterge semnătura' }).click();
  // Names match by part unless `exact` is set, and `Șterge` is also the beginning of the button
  // that asked the question.
  await page.getByRole('button', { name: 'Șterge', exact: true }).click();
  await page.getByText('Neconectat').waitFor();

  // What was fetched stays.
  await page.goto(`${app}/efactura`);
  // All three entries are still counted although the signature they came through has been removed.
  await page.getByRole('heading', { name: 'Facturi arhivate (3)' }).waitFor();
  expect(faults).toEqual([]);
  await page.getByRole('row', { name: partner }).click();
  await page.getByText('Fișierul arhivat nu mai există pe disc').waitFor();
  // Where the archived file is missing, the message stands alone and no empty invoice opens.
  expect(await page.getByRole('dialog').count()).toBe(0);
});

test('a signature that the tax authority opens no more is connected again from where the page says so', async () => {
  const { userId, browser } = await person(base);
  await importFixture(getDatabase(), file, { userId });
  const { page, faults } = await visit(browser);
  await page.goto(`${app}/setari`);
  await connect(page, 'Conectează semnătura la SPV');
  // The other answer to the question of where to begin: nothing of the past is fetched.
  await page.getByRole('button', { name: 'Doar de acum înainte' }).click();
  await page.getByText('Setat: se preiau doar facturile de acum înainte').waitFor();
  // Access and its renewal end together, so the server cannot obtain a new access by itself and
  // has to turn to the user.
  efactura.endAccess({ renewals: true });
  await page.getByRole('button', { name: 'Sincronizează acum' }).click();
  // Kept as a locator because it is used three times: to see the notice, to follow its link and to
  // see it gone after the reconnection. The `.*` passes over the name of the signature.
  const notice = page.getByText(/Reconectați semnătura „.*Până atunci nu se mai preiau facturi prin ea/);
  await notice.waitFor();
  await lookAt(page, 'efactura-reconectare');
  await notice.getByRole('link').click();
  await page.getByRole('cell', { name: 'Reconectați semnătura' }).scrollIntoViewIfNeeded();
  await lookAt(page, 'setari-efactura-reconectare');
  await connect(page, 'Reconectează');
  await notice.waitFor({ state: 'hidden' });
  expect(faults).toEqual([]);
});

/**
 * Presses the given button, picks the first holder on the peer's page and waits for the return. It
 * serves a first connection and a renewed one, which differ only in the button. The page must
 * already show that button, and it ends on the invoices, wherever it began.
 */
async function connect(page: Page, button: string) {
  await page.getByRole('button', { name: button }).click();
  await page.getByRole('link', { name: holders[0]!.name }).click();
  await page.waitForURL(`${app}/efactura?connected=1`);
}
