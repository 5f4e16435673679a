/*
 * Runs the comparison of stored imports with e-invoices against a real database and a local server
 * that plays the e-Factura service. The server is handed a function that reads `messages`, so a
 * test decides what can be fetched by assigning that variable before it synchronises. Each test
 * gets a user of its own with the comparison switched on and a signature, then adds the company,
 * imports books and synchronises, in an order that is itself often the point. What came out is
 * read back as the list of rule codes stored for the import. The clock is faked and stands still
 * unless a test moves it.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { auditFile, type AuditFile } from '../../../test/fixtures/auditFile.ts';
import { eInvoiceXml } from '../../../test/fixtures/eInvoices/index.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import {
  holders,
  invoiceMessage,
  startEfactura,
  type EfacturaMessage,
} from '../../../test/peers/efactura.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { exchangeCodeAndSave } from '../efactura/signatures.ts';
import { addFirm } from '../efactura/synchronisation.ts';
import { addEInvoices, runEfacturaVerification } from './efacturaChecks.ts';
import { syncAndCheck } from './efacturaSync.ts';
import { deleteOnRequest } from './importDeletion.ts';
import { importUploaded } from './startedImports.ts';
import { createImport } from './uploadPipeline.ts';
import { checkAgain } from './importChecks.ts';

const db = getDatabase();
let efactura: Awaited<ReturnType<typeof startEfactura>>;
let messages: EfacturaMessage[] = [];
let userId = 0;
let cont = 0;

// Only `Date` is faked: the timers stay real, since the race against `patience` and the polling
// below need them to run.
beforeAll(async () => {
  // The books are of March 2025; the tax authority remembers 60 days.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2025-04-15T08:00:00Z') });
  await migrate();
  efactura = await startEfactura(() => messages);
  // The address is known only once the server has started, so the settings are changed after it
  // and before any user exchanges a code.
  Object.assign(settings.outside, { efacturaLogin: efactura.url, efacturaApi: efactura.url });
  Object.assign(settings.efactura, { clientId: 'id', clientSecret: 'secret', redirectUri: efactura.url });
});
// Rows of earlier tests are not cleared away; a new user for each test keeps them out of its
// results.
beforeEach(async () => {
  messages = [];
  userId = await createUser(db);
  await db.run('UPDATE users SET efactura_verify_enabled = 1 WHERE id = ?', [userId]);
  cont = await exchangeCodeAndSave(userId, efactura.codeFor(holders[0]!));
});
afterAll(async () => {
  vi.useRealTimers();
  await efactura.close();
});

const file = auditFile();
/**
 * Takes one leading RO or 00 off, so RO123 and 00123 both become 123, the bare form used for the
 * firm and in the messages.
 */
const cif = file.header.cui.replace(/^(RO|00)/, '');
/**
 * An invoice that the company itself has issued. The user's id goes before the given one, so that
 * user 7 has message 71 where user 8 has 81 and tests do not share messages.
 */
const sent = (id: string) =>
  invoiceMessage({
    id: `${userId}${id}`,
    cif,
    created: new Date('2025-03-20T09:00:00Z'),
    from: cif,
    to: '57120345',
  });

/**
 * Ordered by row id, so the exact lists expected below also fix the order in which the findings
 * were stored.
 */
const codes = async (importId: number) => {
  const rows = await db.all<{ cod_regula: string }>(
    "SELECT cod_regula FROM verificari WHERE import_id = ? AND categorie = 'e-Factura (SPV)' ORDER BY id",
    [importId],
  );
  return rows.map(({ cod_regula }) => cod_regula);
};

// The message is there before the run and the default patience is half a minute, so the invoice is
// fetched in time and this same run already reports it.
it('fetches the e-invoices of a company before its file is compared', async () => {
  await addFirm(userId, cif, 'Exemplu SRL', cont);
  messages = [sent('1')];
  const { importId } = await importFixture(db, file, { userId });
  expect(await runEfacturaVerification(userId, importId, { syncFirst: true })).toMatchObject({ erori: 1 });
  expect(await codes(importId)).toContain('EF-001');
});

// EF-000 stands alone while there is no archive. It marks the import as waiting, so the first
// synchronisation compares it again although that brings no invoice at all.
it('compares again after every synchronisation what still waits, and after new invoices the latest imports', async () => {
  const { importId } = await importFixture(db, file, { userId });
  await runEfacturaVerification(userId, importId);
  expect(await codes(importId)).toEqual(['EF-000']);
  await addFirm(userId, cif, 'Exemplu SRL', cont);
  await syncAndCheck(userId);
  expect(await codes(importId)).toEqual(['EF-002', 'EF-002', 'EF-102', 'EF-102', 'EF-SUM']);
  // Sent weeks after its date.
  const xml = eInvoiceXml({
    number: 'EX-9',
    date: '2025-03-20',
    supplier: { name: 'Exemplu SRL', code: cif },
  });
  messages = [{ ...sent('2'), xml, created: new Date() }];
  // The clock stands still, so without this step the second synchronisation would run at the very
  // moment of the first and of the message. The added hour stays for the tests that follow.
  vi.setSystemTime(Date.now() + 3_600_000);
  await syncAndCheck(userId);
  // The list before held no code that `waitingForEInvoices` looks for, so here it is the new
  // invoice that has made the import due.
  expect(await codes(importId)).toEqual(['EF-001', 'EF-002', 'EF-002', 'EF-102', 'EF-102', 'EF-SUM']);
});

// With a patience of 0 the delay wins the race and the import is compared without an archive. As
// the race gave no result, the comparison in the background does not leave this import out, and
// EF-001 turns up later, which is why it is polled for.
it('does not let an upload wait for a slow synchronisation, which compares at its end', async () => {
  await addFirm(userId, cif, 'Exemplu SRL', cont);
  messages = [sent('3')];
  const { importId } = await importFixture(db, file, { userId });
  await runEfacturaVerification(userId, importId, { syncFirst: true, patience: 0 });
  expect(await codes(importId)).toEqual(['EF-000']);
  await expect.poll(() => codes(importId)).toContain('EF-001');
});

it('keeps what a comparison has found until the next one has ended, where one follows', async () => {
  const { importId } = await importFixture(db, file, { userId });
  await addFirm(userId, cif, 'Exemplu SRL', cont);
  await syncAndCheck(userId);
  await runEfacturaVerification(userId, importId);
  const compared = ['EF-002', 'EF-002', 'EF-102', 'EF-102', 'EF-SUM'];
  expect(await codes(importId)).toEqual(compared);
  // The whole check does not hand back the e-invoice findings that it leaves standing, yet the
  // import's counters must include them. The floor of four matches the two EF-002 and two EF-102
  // rows; none of those kept adds to the `ok` count.
  const ok = (await checkAgain(importId)).count('ok');
  expect(await codes(importId)).toEqual(compared);
  expect(await db.get('SELECT ok_count, warnings_count FROM imports WHERE id = ?', [importId])).toMatchObject(
    {
      ok_count: ok,
      warnings_count: expect.toSatisfy((count: number) => count >= 4),
    },
  );

  // With the comparison switched off none will follow, so the whole check has no reason to keep
  // the old findings and they go.
  await db.run('UPDATE users SET efactura_verify_enabled = 0 WHERE id = ?', [userId]);
  await checkAgain(importId);
  expect(await codes(importId)).toEqual([]);
});

it('says of a comparison that failed, keeps what was found, and makes it after the next synchronisation', async () => {
  const { importId } = await importFixture(db, file, { userId });
  await addFirm(userId, cif, 'Exemplu SRL', cont);
  await syncAndCheck(userId);
  await runEfacturaVerification(userId, importId);
  // Kept so that the firm can be mended further down; a value that cannot be read makes the
  // comparison throw.
  const { covered = '' } =
    (await db.get<{ covered: string }>('SELECT covered FROM efactura_firms WHERE cif = ? AND user_id = ?', [
      cif,
      userId,
    ])) ?? {};
  const spoil = (text: string) =>
    db.run('UPDATE efactura_firms SET covered = ? WHERE user_id = ?', [text, userId]);
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  await spoil('no span');
  // The second failure starts from findings that already hold the EF-000 of the first, and must
  // not add another.
  for (let times = 0; times < 2; times += 1) {
    expect(await addEInvoices(userId, importId, { syncFirst: false })).toContain('nu a reușit');
    expect(await codes(importId)).toEqual(['EF-000', 'EF-002', 'EF-002', 'EF-102', 'EF-102', 'EF-SUM']);
  }
  // Once the value is back, the synchronisation repeats the comparison that stayed due, and its
  // findings replace the note of the failure.
  await spoil(covered);
  await syncAndCheck(userId);
  expect(await codes(importId)).toEqual(['EF-002', 'EF-002', 'EF-102', 'EF-102', 'EF-SUM']);
  vi.restoreAllMocks();
});

it('compares a month that is sent again with what is archived, whichever way it comes', async () => {
  await addFirm(userId, cif, 'Exemplu SRL', cont);
  await syncAndCheck(userId);
  // The fixture is imported for a stranger just to get a file on disk; the user's own import then
  // goes through the upload. Although `withEInvoices` is false, the archive is compared as it
  // stands.
  const send = async () => {
    const { filePath } = await importFixture(db, file, { userId: await createUser(db) });
    return importUploaded(await createImport(userId, 'd406.xml', filePath), { withEInvoices: false });
  };
  const compared = ['EF-002', 'EF-002', 'EF-102', 'EF-102', 'EF-SUM'];
  const first = await send();
  expect(first.verificari.avertismente).toBeGreaterThanOrEqual(4);
  expect(await codes(first.import.id)).toEqual(compared);

  // Where that fails, what the earlier import was told stays.
  await db.run("UPDATE efactura_firms SET covered = 'no span' WHERE user_id = ?", [userId]);
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const second = await send();
  log.mockRestore();
  expect(second).toMatchObject({ replaced: true, warning: expect.stringContaining('nu a reușit') });
  // The second import has a new id and its own comparison failed, so the five findings can only
  // come from the import that it replaced, with EF-000 put before them.
  expect(await codes(second.import.id)).toEqual(['EF-000', ...compared]);
});

it('compares a month again when a later one that has its invoices comes or goes', async () => {
  await addFirm(userId, cif, 'Exemplu SRL', cont);
  // This invoice is received, not issued: the company is the buyer. March lacks it, which gives
  // EF-101.
  const from = {
    id: `${userId}5`,
    cif,
    from: '57120345',
    to: cif,
    created: new Date('2025-03-28T09:00:00Z'),
  };
  messages = [invoiceMessage(from, { number: 'F-77' })];
  const { importId } = await importFixture(db, file, { userId });
  await syncAndCheck(userId);
  expect(await codes(importId)).toContain('EF-101');

  // The April books enter the same invoice number with its March date, so the purchase is booked a
  // month late.
  const april = file.next();
  april.purchase({
    supplier: 'Băcănia Dealul Verde SRL',
    invoice_no: 'F-77',
    invoice_date: '2025-03-28',
    lines: [{ account_id: '604', amount: 100 }],
  });
  const send = async (books: AuditFile, sender = userId) => {
    const { filePath } = await importFixture(db, books, { userId: await createUser(db) });
    const job = await createImport(sender, 'd406.xml', filePath);
    return (await importUploaded(job, { withEInvoices: false })).import.id;
  };
  // Neither another user's books nor another company's tell anything of these.
  await send(april, await createUser(db));
  const { cui } = april.header;
  // The same object is sent under another company's code and must get its own back before it is
  // sent for the user.
  april.header.cui = '57120345';
  await send(april);
  april.header.cui = cui;
  expect(await codes(importId)).toContain('EF-101');
  await send(april);
  expect(await codes(importId)).not.toContain('EF-101');
  // April without the purchase replaces April with it, so March lacks the invoice again.
  const corrected = await send(file.next());
  expect(await codes(importId)).toContain('EF-101');
  const again = await send(april);
  expect(await codes(importId)).not.toContain('EF-101');
  await deleteOnRequest(again);
  expect(await codes(importId)).toContain('EF-101');
  // The corrected April went when `again` replaced it. Deleting `again` therefore leaves no April
  // at all, and EF-101 returns for that reason.
  expect(await db.get('SELECT id FROM imports WHERE id = ?', [corrected])).toBeNull();
});

it('fetches nothing more for a client who has left, until his books come again', async () => {
  const { importId } = await importFixture(db, file, { userId });
  const { importId: april, filePath } = await importFixture(db, file.next(), { userId });
  await addFirm(userId, cif, 'Exemplu SRL', cont);
  // Counts the companies that were synchronised: 1 while the client is followed, 0 once he is not.
  const synchronised = async () => (await syncAndCheck(userId)).length;
  await deleteOnRequest(importId);
  // An import also puts its company among the user's firms.
  await deleteOnRequest(april);
  expect(await synchronised()).toBe(1);

  const { importId: last } = await importFixture(db, file, { userId });
  // Now the other way round: the import stays and the entry among the firms goes. Either one is
  // enough to keep the company synchronised; only without both does the count fall to 0.
  await db.run('DELETE FROM firme WHERE user_id = ?', [userId]);
  expect(await synchronised()).toBe(1);
  await deleteOnRequest(last);
  expect(await synchronised()).toBe(0);
  await importUploaded(await createImport(userId, 'd406.xml', filePath), { withEInvoices: false });
  expect(await synchronised()).toBe(1);
});
