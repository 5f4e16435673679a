/*
 * Kills a real server process at random moments of its work and checks that the findings about
 * e-invoices outlive it. This process prepares two companies, then hands the database over and
 * talks to the server by HTTP, reading the stored results directly. The simulated e-invoice
 * service answers from `messages`, to which each round adds. A round measures the undisturbed
 * work, repeats it with a kill, compares the findings before and after, then starts the server
 * again and waits until they are complete.
 */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { eInvoicesOf } from '../../../test/fixtures/eInvoices/index.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import {
  holders,
  invoiceMessage,
  startEfactura,
  type EfacturaMessage,
} from '../../../test/peers/efactura.ts';
import { startJobProcess } from '../../../test/setup/jobProcess.ts';
import { startServerProcess } from '../../../test/setup/serverProcess.ts';
import { generateToken } from '../../base/tokens.ts';
import { closeDatabase, getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { currentResults } from '../books/views/currentResults.ts';
import { exchangeCodeAndSave } from '../efactura/signatures.ts';
import { addFirm } from '../efactura/synchronisation.ts';
import { checkImport } from './importChecks.ts';
import { runEfacturaVerification } from './efacturaChecks.ts';

const companies = ['57400011', '57400029'];
/**
 * The service filters this array at each request, so a message pushed later is there for the next
 * synchronisation.
 */
const messages: EfacturaMessage[] = [];
let efactura: Awaited<ReturnType<typeof startEfactura>>;
let server: ChildProcess | undefined;
let base = '';
let headers: Record<string, string>;
let imports: number[];
let otherFindings: number;

beforeAll(async () => {
  efactura = await startEfactura((cif) => messages.filter((message) => message.cif === cif));
  Object.assign(efactura, { fault: 'slow', slowness: 400 });
  const { url } = efactura;
  const client = { EFACTURA_CLIENT_ID: 'id', EFACTURA_CLIENT_SECRET: 'secret', EFACTURA_REDIRECT_URI: url };
  // The environment is what child processes inherit; `settings` is set as well because this
  // process exchanges the code and compares by itself.
  Object.assign(process.env, client, { EFACTURA_LOGIN_BASE_URL: url, EFACTURA_API_BASE_URL: url });
  Object.assign(settings.outside, { efacturaLogin: url, efacturaApi: url });
  Object.assign(settings.efactura, { clientId: 'id', clientSecret: 'secret', redirectUri: url });
  await migrate();
  imports = await twoCompaniesInOrder();
  // Closed before the server opens it; `told` also closes its connection after each look.
  await closeDatabase();
  await start();
});
afterAll(async () => {
  server?.kill('SIGKILL');
  await efactura.close();
});

/** Each with a month whose books hold what its archive holds. */
async function twoCompaniesInOrder(): Promise<number[]> {
  const db = getDatabase();
  const userId = await createUser(db);
  headers = { Authorization: `Bearer ${generateToken({ id: userId, email: '', role: 'user' })}` };
  await db.run('UPDATE users SET efactura_verify_enabled = 1 WHERE id = ?', [userId]);
  const cont = await exchangeCodeAndSave(userId, efactura.codeFor(holders[0]!));
  const ids: number[] = [];
  for (const cif of companies) {
    const file = auditFile();
    file.header.cui = cif;
    // Enough findings for another process to come while they are written.
    for (let i = 0; i < 3000; i += 1) file.account(`461.${i}`, { closing_debit_balance: -5 });
    await addFirm(userId, cif, '', cont);
    const invoices = eInvoicesOf(file).map((invoice, place) => ({
      user_id: userId,
      cif,
      anaf_id: `${cif}-${place}`,
      ...invoice,
    }));
    // The columns come from the first invoice, without `id`, which the database assigns. A value
    // that an invoice lacks is stored as null.
    const columns = Object.keys(invoices[0] ?? {}).filter((column) => column !== 'id');
    const rows = invoices.map((invoice) => columns.map((column) => invoice[column as 'cif'] ?? null));
    await db.bulkInsert('efactura_invoices', columns, rows);
    const { importId } = await importFixture(db, file, { userId });
    ids.push(importId);
  }
  // Makes the archive look as if a synchronisation had just covered everything since the start of
  // 2024.
  await db.run('UPDATE efactura_firms SET covered = ?, last_sync_ms = ?', [
    JSON.stringify([[Date.parse('2024-01-01'), Date.now()]]),
    Date.now(),
  ]);
  for (const id of ids) {
    await checkImport(id);
    await runEfacturaVerification(userId, id);
  }
  // Each start looks at imports that still have a path; without one, these finished imports give
  // recovery nothing to do.
  await db.run('UPDATE imports SET file_path = NULL');
  return ids;
}

it(
  'killed while it checks, synchronises or compares, the server loses no finding and clears nothing wrongly',
  { timeout: 400_000 },
  async () => {
    // Both companies have the same books apart from their number, so the count of the first serves
    // for both. It must be more than a few strays, or losing the other findings would go
    // unnoticed.
    otherFindings = (await told())[0]?.others ?? 0;
    expect(otherFindings).toBeGreaterThan(1);
    await everythingTold();
    const reverify = () => Promise.all(imports.map((id) => post(`imports/${id}/reverify`)));
    const works = {
      reverify,
      sync: () => post('efactura/sync'),
      async besideJob() {
        const { ended } = startJobProcess('e-factura');
        // A second process does the job while the server is asked to verify again and again, so
        // that both may write findings at once. The `finally` waits for the job even when a
        // request breaks off with the killed server, so it does not run on into the next step.
        let isOver = false;
        const over = ended.then(() => (isOver = true));
        try {
          while (!isOver) await reverify();
        } finally {
          await over;
        }
      },
    };
    for (const work of ['sync', 'reverify', 'besideJob', 'reverify', 'sync', 'besideJob'] as const) {
      // How long it takes today, here; then somewhere within.
      invoicesArrive();
      const began = performance.now();
      await works[work]();
      const takes = performance.now() - began;
      await everythingTold();

      // Taken once everything is told, so these findings are complete for the invoices that came
      // so far.
      const before = await told();
      invoicesArrive();
      // Somewhere from zero up to the measured time: of 3000 ms, any moment before the end.
      const moment = Math.random() * takes;
      // Listened for before the kill, as an exit that came earlier would be missed and waited for
      // in vain.
      const ended = once(server!, 'exit');
      // The kill breaks the open request, and that failure is expected here.
      const cutOff = works[work]().catch(() => undefined);
      await delay(moment);
      server?.kill('SIGKILL');
      await Promise.all([ended, cutOff]);
      const when = `${work}, killed after ${Math.round(moment)} of ${Math.round(takes)} ms`;
      // Read while the server is down. The new invoices may or may not be among the findings yet,
      // but each earlier one must still be there: old findings may not go before their successors
      // are stored.
      for (const [place, { missing }] of (await told()).entries()) {
        expect(missing, when).toEqual(expect.arrayContaining(before[place]?.missing ?? []));
      }
      // Nothing is requested after this start, so the server has to catch up on its own.
      await start();
      await everythingTold(when);
    }
  },
);

/** Sent long after their date: the month's books do not have them. */
function invoicesArrive(): void {
  for (const cif of companies) {
    const created = new Date(Date.now() - 600_000);
    // Ids run on across both companies: the first call gives 1 to one and 2 to the other, the
    // second gives 3 and 4. The id is the invoice number too, so the first company should end up
    // missing "1,3".
    const id = String(messages.length + 1);
    messages.push(
      invoiceMessage({ id, cif, created, from: cif, to: '57120345' }, { number: id, date: '2025-03-20' }),
    );
  }
}

/** What each import says of the invoices that only the archive has, what the archive has, and how much else it says. */
async function told() {
  const db = getDatabase();
  const of = [];
  for (const id of imports) {
    const findings = await db.all<{ cod_regula: string; subject_code: string }>(
      `SELECT cod_regula, subject_code FROM ${currentResults}
       WHERE import_id = ? AND cod_regula IN ('EF-001', 'EF-OK') ORDER BY id`,
      [id],
    );
    const others = await db.get<{ count: number }>(
      `SELECT COUNT(*) AS count FROM ${currentResults} WHERE import_id = ? AND cod_regula NOT LIKE 'EF-%'`,
      [id],
    );
    // Only invoices with a stored file count as arrived. They are ordered by id, like the
    // findings, so that both lists can be compared as they stand.
    const archived = await db.all<{ invoice_number: string }>(
      `SELECT invoice_number FROM efactura_invoices WHERE cif = (SELECT cui FROM imports WHERE id = ?)
         AND file_path IS NOT NULL ORDER BY id`,
      [id],
    );
    of.push({
      isClear: findings.some(({ cod_regula }) => cod_regula === 'EF-OK'),
      missing: findings.flatMap(({ cod_regula, subject_code }) =>
        cod_regula === 'EF-OK' ? [] : [subject_code],
      ),
      others: others?.count,
      archived: archived.map(({ invoice_number }) => invoice_number),
    });
  }
  await closeDatabase();
  return of;
}

async function everythingTold(when = ''): Promise<void> {
  // An import is "clear" exactly when nothing has arrived. Otherwise its missing invoices must
  // equal the arrived ones in number and order: for "1,3", neither "1" nor "1,1,3" will do. The
  // other findings must keep their count.
  await expect
    .poll(told, { message: when, interval: 200 })
    .toSatisfy((all: Awaited<ReturnType<typeof told>>) =>
      all.every(
        ({ isClear, missing, archived, others }) =>
          isClear === (archived.length === 0) &&
          missing.join() === archived.join() &&
          others === otherFindings,
      ),
    );
}

async function post(path: string): Promise<void> {
  const reply = await fetch(`${base}/api/${path}`, { method: 'POST', headers });
  expect(reply.status).toBe(200);
  // The body is read to its end, so the measured time includes the whole reply.
  await reply.text();
}

async function start(): Promise<void> {
  // Process and address change together, so that later requests and the next kill reach the new
  // server.
  ({ server, base } = await startServerProcess());
}
