/*
 * Runs the e-invoice synchronisation against a real database and a peer that plays the tax
 * authority, with the system date set by hand. Each case makes a user and companies, puts messages
 * and faults into the peer, runs a synchronisation, and then checks the returned counts, the
 * stored rows, the archived files and the requests the peer saw. The peer, the settings and the
 * database are shared by all cases, so the peer is reset before each one, while users and company
 * codes are new each time. Faults are queued in request order, which is why many cases begin the
 * queue with null, to let the list through.
 */
import { existsSync, readdirSync } from 'node:fs';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import {
  holders,
  invoiceMessage,
  startEfactura,
  type EfacturaMessage,
} from '../../../test/peers/efactura.ts';
import { getDatabase } from '../../config/database.ts';
import { encryptToken } from '../../base/secrets.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { day, spansOf, type CoverageOfFirm } from './coverage.ts';
import { efacturaDir } from './efacturaArchive.ts';
import { exchangeCodeAndSave, getConturi } from './signatures.ts';
import {
  addFirm,
  ensureFirmsFromImports,
  isSyncing,
  startFresh,
  syncAllUsers,
  syncFirm,
  syncUser,
} from './synchronisation.ts';

const db = getDatabase();
const [partner, buyer] = ['57318220', '57120345'];
const start = Date.parse('2026-03-10T04:00:00Z');
const hour = 3_600_000;
/**
 * The signature of the first holder opens the companies made here; that of the second is refused
 * for lack of rights.
 */
const [everywhere, nowhere] = holders as [(typeof holders)[0], (typeof holders)[0]];

let efactura: Awaited<ReturnType<typeof startEfactura>>;
let messages: EfacturaMessage[];
let userId: number;
/**
 * Counts on across cases and is not reset, so no two companies made by the helper share a code,
 * even though the database keeps those of earlier cases.
 */
let codes = 57_400_000;

beforeAll(async () => {
  // Only the date is faked. Timers stay real, because the requests to the peer and expect.poll
  // need them to go on.
  vi.useFakeTimers({ toFake: ['Date'] });
  await migrate();
  // The callback reads the variable at each request, so a case may replace the whole array after
  // the peer has started.
  efactura = await startEfactura((cif) => messages.filter((message) => message.cif === cif));
  const { url } = efactura;
  Object.assign(settings.outside, { efacturaLogin: url, efacturaApi: url });
  Object.assign(settings.efactura, { clientId: 'id', clientSecret: 'secret', redirectUri: `${url}/back` });
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
});
beforeEach(async () => {
  // Cases move the clock forward by up to 101 days, so it has to be set back before the next user
  // is created.
  vi.setSystemTime(start);
  // What one case sets on the peer would otherwise reach into the next: left-over faults, locked
  // invoices, a slow clock or a small page size.
  Object.assign(efactura, {
    fault: null,
    nextFaults: [],
    asked: [],
    withheld: new Set(),
    locked: new Set(),
    behind: 0,
    perPage: 500,
  });
  messages = [];
  // Rows of earlier users remain in the tables, so queries and file checks below filter by this
  // user.
  userId = await createUser(db);
});
afterAll(async () => {
  vi.useRealTimers();
  await efactura.close();
});

/** A company of the user, with a signature that opens it. */
async function company(holder = everywhere) {
  // The signature comes first, because the company is added with its id.
  const cont = await exchangeCodeAndSave(userId, efactura.codeFor(holder));
  const cif = String((codes += 1));
  await addFirm(userId, cif, 'Firma', cont);
  // Reads the row anew at each call, so the same helper shows the state before and after a run.
  const firm = () =>
    db.get<CoverageOfFirm & { id: number; cont_id: number; last_sync_error: string | null }>(
      'SELECT * FROM efactura_firms WHERE user_id = ? AND cif = ?',
      [userId, cif],
    );
  const { id = 0 } = (await firm()) ?? {};
  const rows = () => db.all('SELECT * FROM efactura_invoices WHERE user_id = ? ORDER BY id', [userId]);
  /** Days before the start; what it received. */
  const message = (name: string, daysAgo: number, more: Partial<EfacturaMessage> = {}) =>
    invoiceMessage({
      id: `${cif}-${name}`,
      cif,
      created: new Date(start - daysAgo * day),
      from: partner,
      to: cif,
      ...more,
    });
  return { id, cif, cont, firm, rows, message, spans: async () => spansOf((await firm())!) };
}

it('archives every message of 59 days once, on several pages, and afterwards asks for the last hours only', async () => {
  const { id, cif, rows, message, spans } = await company();
  // Five messages lie within the window, so two to a page makes three pages.
  efactura.perPage = 2;
  // At 59.5 days the first lies just outside the window and must not be counted; the one at 58
  // days lies inside.
  messages = [
    message('old', 59.5),
    message('in', 58),
    message('out', 3, { from: cif, to: buyer }),
    message('error', 2, { tip: 'ERORI FACTURA' }),
    message('odd', 1, { xml: '<a>no invoice' }),
    message('long', 1, { from: 'X'.repeat(300) }),
  ];
  expect(await syncFirm(id)).toEqual({ cif, found: 5, new: 5, skipped: 0, errors: 0 });
  // The stored time is Romanian local time: two days before the start is 04:00 UTC on 8 March,
  // stored as 06:00. An error message gets a row without a file, an unreadable invoice keeps its
  // file and takes the partner from the message, and a name of 300 characters is cut to 255.
  expect(await rows()).toMatchObject([
    { directie: 'primita', invoice_number: `FE ${cif}-in`, partner_cif: partner, total: 121, total_tva: 21 },
    { directie: 'emisa', invoice_number: `FE ${cif}-out`, partner_cif: buyer, currency: 'RON' },
    { directie: 'eroare', invoice_number: null, file_path: null, data_mesaj: '202603080600' },
    {
      directie: 'primita',
      invoice_number: null,
      partner_cif: partner,
      file_path: `${userId}_${cif}-odd.zip`,
    },
    { directie: 'primita', partner_name: 'X'.repeat(255) },
  ]);
  // Five messages but four files, since the error message has none.
  expect(readdirSync(efacturaDir()).filter((name) => name.startsWith(`${userId}_`))).toHaveLength(4);
  // A run ends two minutes before the present, so that a clock slightly ahead does not ask the
  // authority about its future.
  const end = start - 2 * 60_000;
  expect(await spans()).toEqual([[end - 59 * day, end]]);

  vi.setSystemTime(start + hour);
  efactura.asked = [];
  // Lies 2.4 hours before the start, in time that the first run already counts as covered. It is
  // found because each run goes back six hours before the last covered moment.
  messages.push(message('late', 0.1));
  expect(await syncFirm(id)).toEqual({ cif, found: 1, new: 1, skipped: 0, errors: 0 });
  expect(efactura.asked[0]?.query.get('startTime')).toBe(String(end - 6 * hour));
  expect(await spans()).toEqual([[end - 59 * day, end + hour]]);
});

it('loses no invoice whose download fails: it is tried every night, and after 7 days stands in the list without a file', async () => {
  const { id, cif, firm, rows, message, spans } = await company();
  messages = [message('a', 9), message('b', 8), message('c', 7)];
  efactura.withheld.add(`${cif}-b`);
  expect(await syncFirm(id)).toMatchObject({ found: 3, new: 2, errors: 1 });
  expect((await firm())?.last_sync_error).toContain('1 factură nu a putut fi descărcată');
  const [first] = await spans();
  // Coverage stops at the failed invoice, not at the end of the run, although the newer one was
  // archived. The next run therefore lists from there again, less the six hours of overlap.
  expect(first?.[1]).toBe(start - 8 * day);

  vi.setSystemTime(start + 6 * day);
  // Listing begins six hours before the failed invoice of day 8. That leaves out the one of day 9
  // and finds the other two, one of which is archived already and so skipped.
  expect(await syncFirm(id)).toMatchObject({ found: 2, skipped: 1, errors: 1 });
  vi.setSystemTime(start + 7 * day);
  // Away is not refused: this says nothing about the one invoice.
  efactura.nextFaults = [null, 'closed'];
  expect(await syncFirm(id)).toMatchObject({ errors: 1 });
  expect(await syncFirm(id)).toMatchObject({ new: 1, errors: 0 });
  expect(await rows()).toMatchObject([
    {},
    {},
    { anaf_id: `${cif}-b`, partner_cif: partner, file_path: null },
  ]);
  // Once the invoice has its row, nothing holds coverage back, and the two stretches join into
  // one.
  expect(await firm()).toMatchObject({ last_sync_error: null, failed_downloads: null });
  expect(await spans()).toHaveLength(1);
});

it('fetches what stands behind an invoice that is answered with 401, and gives that up only where others open', async () => {
  const { id, cif, rows, message } = await company();
  // All are newer than the locked invoice, so they show whether the run goes on past a refusal.
  const many = Array.from({ length: 25 }, (_, place) => message(`m${place}`, 8));
  messages = [message('a', 9), ...many];
  efactura.locked.add(`${cif}-a`);
  expect(await syncFirm(id)).toMatchObject({ new: 25, errors: 1 });

  // Nothing opens any more: for all that is known, the signature itself is refused.
  vi.setSystemTime(start + 7 * day);
  // Minus six days is one day before the clock's new date.
  const later = Array.from({ length: 25 }, (_, place) => message(`n${place}`, -6));
  messages.push(...later);
  for (const one of later) efactura.locked.add(one.id);
  efactura.asked = [];
  // All 26 count as errors, but 21 downloads are asked for: the run stops asking after so many
  // refusals, and the remaining five count as missing. The old invoice is not given up, although
  // its seven days are over, because no other opened.
  expect(await syncFirm(id)).toMatchObject({ new: 0, errors: 26 });
  expect(efactura.asked.filter(({ path }) => path.includes('descarcare'))).toHaveLength(21);

  for (const one of later) efactura.locked.delete(one.id);
  // Now 25 open and prove the signature good, so the one still locked gets its row without a file:
  // 26 new in all.
  expect(await syncFirm(id)).toMatchObject({ new: 26, errors: 0 });
  const without = (await rows()).filter(({ file_path }) => file_path === null);
  expect(without).toMatchObject([{ anaf_id: `${cif}-a`, partner_cif: partner }]);
});

it('takes nothing for an empty list, an archive or an answer that is none', async () => {
  const { id, cif, firm, rows, message } = await company();
  messages = [message('a', 2), message('b', 1), message('c', 1), message('d', 1), message('e', 1)];
  // Each fault meets the list request. Taking such an answer for an empty list would mark the
  // whole window as covered and lose its invoices.
  for (const fault of ['error page', 'welcome page', 'error object', 'half', 'closed', 'too many'] as const) {
    efactura.nextFaults = [fault];
    await expect(syncFirm(id)).rejects.toThrow(/e-Factura/);
  }
  // The failed listing throws before the row is updated, so the next run still begins with the
  // full window.
  expect(await firm()).toMatchObject({ covered: null, last_sync_ms: 0 });

  // The list passes and four of the five downloads fail, each in its own way. The next run brings
  // those four and skips the one already there.
  efactura.nextFaults = [null, 'welcome page', 'error page', 'half', 'too many'];
  expect(await syncFirm(id)).toEqual({ cif, found: 5, new: 1, skipped: 0, errors: 4 });
  expect(await syncFirm(id)).toEqual({ cif, found: 5, new: 4, skipped: 1, errors: 0 });
  expect(await rows()).toHaveLength(5);

  // After three silences nobody is asked any more, and the rest still counts as missing.
  messages = Array.from({ length: 9 }, (_, place) => message(`s${place}`, 0.1));
  efactura.nextFaults = [null, ...Array<'closed'>(9).fill('closed')];
  efactura.asked = [];
  expect(await syncFirm(id)).toMatchObject({ found: 9, new: 0, errors: 9 });
  // One list and three downloads; the other six are counted without being asked for.
  expect(efactura.asked).toHaveLength(4);
  // Faults queued for downloads that were never asked for are still waiting and would hit the next
  // run.
  efactura.nextFaults = [];
  expect(await syncFirm(id)).toMatchObject({ new: 9, errors: 0 });
});

it('reaches back by hand where nothing older is archived, and not at night', async () => {
  const { id, message, spans } = await company();
  messages = [message('old', 30), message('new', -0.5)];
  // Marks the company as covered up to this moment, so the ordinary run a day later goes back six
  // hours from here and not 59 days. The invoice of 30 days ago stays out.
  await startFresh(userId);
  vi.setSystemTime(start + day);
  expect(await syncFirm(id)).toMatchObject({ found: 1, new: 1 });
  expect(await spans()).toHaveLength(1);
  // By hand, the first gap in the coverage counts too. It lies at the start of the window, so the
  // older invoice is fetched and the newer one is merely found again.
  expect(await syncFirm(id, { byHand: true })).toMatchObject({ found: 2, new: 1 });
  expect(await spans()).toEqual([[start - 58 * day - 120_000, start + day - 120_000]]);

  // Nobody synchronised for 100 days: what lies between is lost, and known as lost.
  vi.setSystemTime(start + 101 * day);
  await syncFirm(id);
  expect(await spans()).toHaveLength(2);
});

it('lists again up to a quarter of an hour earlier when its own clock is ahead', async () => {
  const { id, spans } = await company();
  // The run would end two minutes ago, which is eight minutes in the future for a peer that is ten
  // behind. The refusal leads to a second listing that ends 15 minutes earlier, hence 17 in all,
  // and coverage must stop there too.
  efactura.behind = 10 * 60_000;
  expect(await syncFirm(id)).toMatchObject({ found: 0, errors: 0 });
  expect((await spans())[0]?.[1]).toBe(start - 17 * 60_000);
});

it('moves a company to the signature that has the rights, and tells what fails for one beside the others', async () => {
  const { id, cif, cont, firm } = await company(nowhere);
  // With a single signature there is no other to try, so the refusal is told and the company keeps
  // the signature it has.
  expect(await syncUser(userId)).toEqual([{ cif, error: `Nu aveti drept in SPV pentru CIF=${cif}` }]);
  expect(await firm()).toMatchObject({ last_sync_error: expect.stringContaining('drept'), cont_id: cont });

  const other = await exchangeCodeAndSave(userId, efactura.codeFor(everywhere));
  // Goes through all users with a signature, including those of earlier cases, so this user's
  // result has to be picked out.
  const [all] = (await syncAllUsers()).filter((one) => one.userId === userId);
  expect(all).toMatchObject({ results: [{ cif, found: 0 }] });
  // The company is moved after a run with the other signature has succeeded, and that run also
  // clears the old error.
  expect(await firm()).toMatchObject({ id, last_sync_error: null, cont_id: other });
});

it('tells of every company of a run, from its first moment on, that it is being synchronised', async () => {
  const { id } = await company();
  const [on, off] = [
    { id, enabled: 1 },
    { id, enabled: 0 },
  ];
  // Not awaited: the run registers itself before its first pause. Until it has read its list, it
  // counts all enabled companies of its user as waiting, which is why the disabled one and the
  // other user's are false.
  const run = syncUser(userId);
  expect([isSyncing(userId, on), isSyncing(userId, off), isSyncing(userId + 1, on)]).toEqual([
    true,
    false,
    false,
  ]);
  await run;
  expect(isSyncing(userId, on)).toBe(false);
});

it('synchronises a company once for everybody who asks, and renews a signature once', async () => {
  const { id, message } = await company();
  messages = [message('a', 1)];
  await db.run('UPDATE efactura_conturi SET access_expires_at = ? WHERE user_id = ?', ['', userId]);
  const second = String((codes += 1));
  await addFirm(userId, second, '', 0);
  // Without a signature of its own, the second company falls back on the user's, so both need the
  // same renewal at the same time.
  await db.run('UPDATE efactura_firms SET cont_id = NULL WHERE cif = ?', [second]);
  const other =
    (await db.get<{ id: number }>('SELECT id FROM efactura_firms WHERE cif = ?', [second]))?.id ?? 0;
  efactura.asked = [];
  const [one, same] = await Promise.all([syncFirm(id), syncFirm(id), syncFirm(other)]);
  // The very same object, not an equal one: the second caller joined the run in progress.
  expect(one).toBe(same);
  // Sorted, because the two companies run side by side and the order of their requests is not
  // fixed.
  const paths = efactura.asked.map(({ path }) => path.split('/').at(-1)).sort();
  expect(paths).toEqual([
    'descarcare',
    'listaMesajePaginatieFactura',
    'listaMesajePaginatieFactura',
    'token',
  ]);
});

it('renews a signature once when the tax authority has ended its access early', async () => {
  const { id, cif, cont, message } = await company();
  await addFirm(userId, String((codes += 1)), '', cont);
  messages = [message('a', 2), message('b', 1)];
  const paths = () => efactura.asked.map(({ path }) => path.split('/').at(-1)?.slice(0, 5));
  // The stored expiry still looks good, so the end of access shows first in a refused request.
  efactura.endAccess();
  efactura.asked = [];
  const results = await syncUser(userId);
  expect(results).toMatchObject([{ cif, new: 2, errors: 0 }, { found: 0 }]);
  // The first list is refused, the token renewed and the list asked for again; the downloads and
  // the second company then use the new token without another renewal.
  expect(paths()).toEqual(['lista', 'token', 'lista', 'desca', 'desca', 'lista']);

  // While a run goes on, too.
  messages.push(message('c', 0.1), message('d', 0.1));
  efactura.asked = [];
  // Holds the first download open, so that access can end between the list and the answer.
  efactura.nextFaults = [null, 'held'];
  const run = syncFirm(id);
  await expect.poll(paths).toEqual(['lista', 'desca']);
  efactura.endAccess();
  efactura.release();
  expect(await run).toMatchObject({ new: 2, errors: 0 });
});

it('keeps the tokens that a certificate brings while others are renewed', async () => {
  const { id } = await company();
  const stored = async () =>
    (await db.get('SELECT refresh_token_enc FROM efactura_conturi WHERE user_id = ?', [userId]))
      ?.refresh_token_enc;
  efactura.endAccess();
  // The list is refused because access has ended, which leads to the renewal, and that second
  // request is held.
  efactura.nextFaults = [null, 'held'];
  efactura.asked = [];
  const run = syncFirm(id);
  await expect.poll(() => efactura.asked[1]?.path).toContain('token');
  // Stores newer tokens while the renewal is still waiting for its answer. When that answer
  // arrives it must not overwrite them.
  await exchangeCodeAndSave(userId, efactura.codeFor(everywhere));
  const newest = await stored();
  efactura.release();
  expect(await run).toMatchObject({ errors: 0 });
  expect(await stored()).toBe(newest);
});

it('asks for the certificate only where nothing else helps, and keeps signature, companies and archive', async () => {
  const { cif, cont, firm } = await company();
  const lost = async () => (await getConturi(userId)).map((signature) => signature.lost);
  const told = async () =>
    (await db.all('SELECT title FROM notifications WHERE user_id = ?', [userId])).map(({ title }) => title);
  const reconnect = expect.stringMatching(/^Reconectați semnătura „/) as string;

  // The sign-in is away.
  efactura.endAccess();
  // The list is refused and the renewal meets a server error. That says nothing about the
  // signature, so it is not marked as lost and nobody is notified.
  efactura.nextFaults = [null, 'error page'];
  expect(await syncUser(userId)).toEqual([{ cif, error: expect.stringContaining('nu răspunde (HTTP 500)') }]);
  expect([await lost(), await told()]).toEqual([[false], []]);

  efactura.endAccess({ renewals: true });
  // Both nights report the same error, but the notification is written once.
  for (let nights = 0; nights < 2; nights += 1) {
    expect(await syncUser(userId)).toEqual([{ cif, error: reconnect }]);
    vi.setSystemTime(Date.now() + day);
  }
  expect([await lost(), await told()]).toEqual([[true], ['Reconectați semnătura']]);
  expect(await firm()).toMatchObject({ cont_id: cont, last_sync_error: reconnect });
  await exchangeCodeAndSave(userId, efactura.codeFor(everywhere));
  // A new sign-in also clears the error on the company at once, before another run.
  expect([await lost(), (await firm())?.last_sync_error]).toEqual([[false], null]);
  expect(await syncUser(userId)).toMatchObject([{ cif, errors: 0 }]);

  // Restored on another computer.
  const { tokenKey } = settings.efactura;
  // With another key the stored tokens cannot be decrypted, which counts as a lost signature.
  settings.efactura.tokenKey = 'another';
  expect(await lost()).toEqual([true]);
  expect(await syncUser(userId)).toEqual([{ cif, error: reconnect }]);
  // The settings are shared, so the key is put back before tokens are written and read again.
  settings.efactura.tokenKey = tokenKey;

  // What could renew it never came.
  await db.run('UPDATE efactura_conturi SET refresh_token_enc = ?, refused_at = NULL WHERE user_id = ?', [
    encryptToken(''),
    userId,
  ]);
  // The access token still works, so the signature does not count as lost and the run succeeds.
  // Once that access ends there is nothing to renew it with.
  expect([await lost(), await syncUser(userId)]).toMatchObject([[false], [{ cif, errors: 0 }]]);
  efactura.endAccess();
  expect(await syncUser(userId)).toEqual([{ cif, error: reconnect }]);
  expect(await lost()).toEqual([true]);
});

it('ends with its company, and leaves no file behind', async () => {
  const { id, rows, message } = await company();
  messages = [message('a', 1), message('b', 1)];
  efactura.nextFaults = [null, 'held'];
  const run = syncFirm(id);
  await expect.poll(() => efactura.asked.at(-1)?.path).toContain('descarcare');
  // The run has already found its company and is waiting for a download, so it must notice the
  // removal after the answer arrives.
  await db.run('DELETE FROM efactura_firms WHERE id = ?', [id]);
  efactura.release();
  await expect(run).rejects.toThrow('nu mai este în lista');
  expect(await rows()).toEqual([]);
  expect(readdirSync(efacturaDir()).filter((name) => name.startsWith(`${userId}_`))).toEqual([]);
});

it('gives both companies of one accountant the invoice between them', async () => {
  const seller = await company();
  const { id: buyerId, cif } = await company();
  // One message id for both companies, so an invoice archived for the seller must not pass as
  // archived for the buyer.
  const shared = { id: `${cif}-shared`, from: seller.cif, to: cif, created: new Date(start - day) };
  messages = [invoiceMessage({ ...shared, cif: seller.cif }), invoiceMessage({ ...shared, cif })];
  expect(await syncFirm(seller.id)).toMatchObject({ new: 1 });
  expect(await syncFirm(buyerId)).toMatchObject({ new: 1 });
  expect(await seller.rows()).toMatchObject([{ directie: 'emisa' }, { directie: 'primita' }]);
  // The file name is made of user and message id, so both rows belong to a file of the same name.
  expect(existsSync(`${efacturaDir()}/${userId}_${cif}-shared.zip`)).toBe(true);
});

it('lists the companies of the imports once each, whatever form their code has', async () => {
  const add = (cui: string, name: string) =>
    db.run(
      "INSERT INTO imports (user_id, filename, data_import, cui, company_name) VALUES (?, '', '', ?, ?)",
      [userId, cui, name],
    );
  // The first three are one code once prefix and leading zeros are gone, and the fourth is a
  // second. The last two are left out: one digit is too short, and a letter is not allowed.
  for (const cui of ['RO0057400001', '57400001', '057400001', 'ro 57400002', '5', '57A'])
    await add(cui, 'Unu &amp; Doi');
  // Without a signature nothing is added, because a new company is tied to the user's first one.
  expect(await ensureFirmsFromImports(userId)).toBe(0);
  await exchangeCodeAndSave(userId, efactura.codeFor(everywhere));
  // The two calls take turns on the user's list, so the second finds both companies there and adds
  // none. Side by side, each could add them.
  expect(await Promise.all([ensureFirmsFromImports(userId), ensureFirmsFromImports(userId)])).toEqual([2, 0]);
  expect(await db.all('SELECT cif FROM efactura_firms WHERE user_id = ? ORDER BY cif', [userId])).toEqual([
    { cif: '57400001' },
    { cif: '57400002' },
  ]);
});
