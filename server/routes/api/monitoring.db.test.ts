/*
 * Tries the watch list over HTTP against a local peer of the tax authority: adding by hand,
 * changing, checking again, and adding from imported files. Before each test only the watch list
 * and the state of the peer are reset; users, imports and stored rules stay. A test that needs
 * books of its own therefore signs in a new user. Some rows are written straight into the
 * database, to reach states that the routes would not produce.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { usualAutoWatch, type MonitoredPartner } from '../../../contract/monitoring.ts';
import { auditFile, companyCode, emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { startAnaf, type AnafFirm } from '../../../test/peers/anaf.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';

type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';
type Ask = (method: Method, path?: string, body?: unknown) => Promise<unknown>;

const db = getDatabase();
const vat = { from: '2015-01-01' };
const code = (number: number) => companyCode(number);
const sound: AnafFirm = { name: 'Sănătoasa SRL', code: code(1001), vat };
/**
 * Everything that can raise an alert at once: struck off, inactive, without VAT and on cash VAT.
 * Its alerts must come out in the order of the text below.
 */
const troubled: AnafFirm = {
  name: 'Necăjita SRL',
  code: code(1002),
  struckOff: '2025-02-03',
  inactiveFrom: '2025-01-01',
  cashVatFrom: '2020-01-01',
};
const allAlerts =
  'Firma NU este înregistrată / radiată; Contribuabil INACTIV fiscal; NU este plătitor de TVA; TVA la încasare';

let anaf: Awaited<ReturnType<typeof startAnaf>>;
/**
 * Carries the user's id as well, for the rows that the tests write themselves.
 */
let ana: Ask & { id: number };
let dan: Ask;
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];

beforeAll(async () => {
  anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  ({ ask } = await startTestServer());
  const signIn = async (email: string) => {
    const id = await createUser(db, email);
    const token = generateToken({ id, email, role: 'user' });
    // The path defaults to empty, which is the list itself.
    const asked: Ask = async (method, path = '', body = undefined) =>
      (await ask(method, `/api/monitorizare${path}`, { token, body })).body;
    return Object.assign(asked, { id });
  };
  ana = await signIn('ana@exemplu.ro');
  dan = await signIn('dan@exemplu.ro');
});
beforeEach(async () => {
  await db.run('DELETE FROM monitorizare_parteneri');
  // Changes the running peer in place, since the server already has its address. The calls noted
  // so far are dropped too, so a test counts only its own.
  Object.assign(anaf, { firms: [sound, troubled], fault: null, nextFaults: [], asked: [] });
});
afterAll(() => anaf.close());

const watch = async (cui: string, nota?: string) =>
  (await ana('POST', '', { cui, nota })) as MonitoredPartner;
const watched = async () => (await ana('GET')) as MonitoredPartner[];

it('watches a company once, with what the tax authority says of it', async () => {
  // Too short, too long and not text at all: each gets the same refusal.
  for (const cui of ['RO1', '12345678901', {}]) {
    expect(await ana('POST', '', { cui })).toEqual({ error: 'CUI invalid (2-10 cifre).' });
  }
  const flags = { status_tva: 1, status_activ: 1, status_tva_incasare: 0, status_inactiv: 0 };
  // The name comes back as the authority writes it, in capitals and without diacritics, and of a
  // note of 600 letters 500 are kept.
  expect(await watch(`RO ${sound.code}`, 'ă'.repeat(600))).toMatchObject({
    ...flags,
    cui: sound.code,
    company_name: 'SANATOASA SRL',
    nota: 'ă'.repeat(500),
    alerta: null,
  });
  // Zeros in front do not make another company, so this is the one already watched.
  expect(await watch(`00${sound.code}`)).toEqual({ error: 'Acest CUI este deja monitorizat.' });
  // Both requests run at the same time, so looking first and inserting afterwards would not be
  // enough. One must win and the other get the usual refusal, in either order.
  const twice = await Promise.all([watch(troubled.code), watch(troubled.code)]);
  expect(twice).toContainEqual({ error: 'Acest CUI este deja monitorizat.' });
  expect(twice).toContainEqual(expect.objectContaining({ alerta: allAlerts }));
  const long = { name: 'L'.repeat(300), code: code(1004), vat };
  anaf.firms = [...anaf.firms, long];
  expect(await watch(long.code)).toMatchObject({ company_name: 'L'.repeat(255) });
  // Removed again so that the list at the end holds just the three others.
  await db.run('DELETE FROM monitorizare_parteneri WHERE cui = ?', [long.code]);
  // A code that the authority does not know is watched all the same, with an alert in place of a
  // name.
  expect(await watch('99')).toMatchObject({
    company_name: '',
    status_tva: null,
    alerta: 'CIF inexistent',
  });
  expect((await watched()).map(({ cui }) => cui)).toEqual(['99', troubled.code, sound.code]);
});

it('lets only its owner change a note or let a partner go', async () => {
  const { id } = await watch(sound.code, 'veche');
  for (const method of ['PUT', 'DELETE'] as const) {
    // Dan gets the answer for a partner that does not exist, not one that admits it is somebody
    // else's.
    expect(await dan(method, `/${id}`, { nota: 'x' })).toEqual({ error: 'Partener negăsit.' });
  }
  expect(await ana('PUT', `/${id}`, { nota: 'nouă' })).toMatchObject({ id, nota: 'nouă' });
  expect(await watched()).toMatchObject([{ nota: 'nouă' }]);
  expect(await ana('DELETE', `/${id}`)).toEqual({ success: true });
  expect(await watched()).toEqual([]);
});

it('asks about all again, and leaves as they are those about whom nobody answers', async () => {
  const codes = Array.from({ length: 250 }, (_, i) => code(2000 + i));
  // Some have been stored with zeros before them; one is none, and would spoil a call.
  await db.bulkInsert(
    'monitorizare_parteneri',
    ['user_id', 'cui', 'onrc_alerta'],
    ['9999999999', ...codes.map((cui) => `00${cui}`)].map((cui) => [ana.id, cui, 'Stare ONRC: faliment']),
  );
  anaf.firms = codes.map((cui) => ({ name: `Firma ${cui} SRL`, code: cui }));
  // One entry for each call to come: the first and the third are answered, the second fails.
  anaf.nextFaults = [null, 'error page', null];
  // All 251 rows count as checked: 100 belong to the failed call, 150 were answered, and one was
  // never sent.
  expect(await ana('POST', '/check')).toMatchObject({ checked: 251, unanswered: 100 });
  // The 250 good codes go out in hundreds; the bad one is in none of the calls.
  expect(anaf.asked.map(({ body }) => (JSON.parse(body) as unknown[]).length)).toEqual([100, 100, 50]);
  const alerts = (await watched()).map(({ alerta }) => alerta);
  // The 100 of the failed call keep the empty alert that they were inserted with.
  expect(alerts.filter((alerta) => alerta === null)).toHaveLength(100);
  // The code that was never sent is marked as nonexistent without asking, and its older ONRC alert
  // is kept behind the new one.
  expect(alerts).toContain('CIF inexistent; Stare ONRC: faliment');
  // The calls of 100 and 50 that were answered; these firms have no VAT registration.
  expect(alerts.filter((alerta) => alerta === 'NU este plătitor de TVA; Stare ONRC: faliment')).toHaveLength(
    150,
  );
  expect(await dan('POST', '/check')).toEqual({ checked: 0, unanswered: 0, results: [] });
});

it('remembers by which rules partners are added', async () => {
  expect(await ana('GET', '/auto-settings')).toEqual(usualAutoWatch);
  const chosen = { ...usualAutoWatch, source_d394: false, threshold_amount: 12.5, email_digest: 'monthly' };
  expect(await ana('POST', '/auto-settings', { ...usualAutoWatch, threshold_amount: 3 })).toEqual({
    success: true,
  });
  // Set between two saves, to show at the end that saving the rules neither clears the time of the
  // last digest nor adds a second row.
  await db.run("UPDATE monitorizare_auto_settings SET last_digest_sent = '2026-01-02 03:04:05'");
  await ana('POST', '/auto-settings', chosen);
  expect(await ana('GET', '/auto-settings')).toEqual(chosen);
  // An unknown rhythm falls back to weekly, while the other rules are stored as sent.
  await ana('POST', '/auto-settings', { ...chosen, email_digest: 'hourly' });
  expect(await ana('GET', '/auto-settings')).toEqual({ ...chosen, email_digest: 'weekly' });
  expect(await db.all('SELECT last_digest_sent FROM monitorizare_auto_settings')).toEqual([
    { last_digest_sent: '2026-01-02 03:04:05' },
  ]);
});

it('adds the partners of audit files and declarations', async () => {
  const file = Object.assign(auditFile(), { suppliers: [], customers: [] });
  const partner = (registration_number: string, debit: number, credit = 0) => ({
    registration_number,
    closing_debit_balance: debit,
    closing_credit_balance: credit,
  });
  // Debit and credit count together, 6000 + 5000 = 11,000. The same company is also a customer
  // with 300, which is not added: the larger figure gives both the amount and the source.
  file.supplier('Sănătoasa SRL', partner(`00${sound.code}`, 6000, 5000));
  file.customer('Sănătoasa SRL', partner(`RO${sound.code}`, 300));
  file.customer('Necăjita SRL', partner(troubled.code, 8000));
  // This partner and the two after it have large amounts but must not be scanned at all, so a
  // wrong match would show at once in the count of three.
  file.customer('Bauhaus GmbH', partner('DE281397430', 90_000));
  file.supplier('Zagreb d.o.o.', partner('01HR12345678', 90_000));
  file.customer('Pop Ioana', partner('0400017', 90_000));
  await importFixture(db, file, { userId: ana.id });
  const declare = async (kind: string, cui: string, baza: number) => {
    const { lastInsertRowid } = await db.run(
      "INSERT INTO d394_imports (user_id, filename, tip_d394, data_import) VALUES (?, 'x.xml', ?, '2026')",
      [ana.id, kind],
    );
    const insert =
      "INSERT INTO d394_operatiuni (import_id, tip, cui_partener, den_partener, baza, tva) VALUES (?, 'L', ?, 'Fier &amp; Țiglă', ?, -100)";
    await db.run(insert, [lastInsertRowid, cui, baza]);
  };
  // Base and tax count by their size, whatever their sign: 12,400.60 + 100 = 12,500.60, shown as
  // 12.501. That beats the 8000 from the audit file.
  await declare('L', troubled.code, -12_400.6);
  // Each of these two gives 50 + 100 = 150, and together 300 for one company, with or without RO.
  // Were the signs kept, 50 - 100 would leave far less.
  await declare('L', code(1003), 50);
  await declare('L', `RO${code(1003)}`, 50);
  // A declaration of another kind, which must not be read even though its amount is the largest
  // among the declarations.
  await declare('D390', '281397430', 70_000);

  const run = (changes: object) => ana('POST', '/auto-add', { ...usualAutoWatch, ...changes });
  const notes = async () => (await watched()).map(({ cui, nota }) => [cui, nota]);
  const none = { track_inactive: false, track_tva_incasare: false, track_high_risk: false };
  // With both sources off there is nothing to scan.
  expect(await run({ source_saft: false, source_d394: false })).toMatchObject({ added: 0, scanned: 0 });

  // Without a threshold and conditions, only those whom nobody knows.
  expect(await run({ ...none, threshold_amount: 0 })).toEqual({
    added: 1,
    scanned: 3,
    withAlerts: 2,
    message:
      'Am scanat 3 parteneri din importuri. 1 partener nou adăugat la monitorizare (1 cu alerte fiscale). 2 nu au corespuns criteriilor.',
  });
  expect(await notes()).toEqual([[code(1003), '[Auto] D394 — 300 RON']]);
  // The name was stored with an XML entity and is shown as plain text.
  expect(await watched()).toMatchObject([{ company_name: 'Fier & Țiglă' }]);
  // The usual threshold of 10,000 is enough by itself: 12,501 and 11,000 pass it, and the third
  // partner is already watched.
  expect(await run(none)).toMatchObject({ added: 2, scanned: 3 });
  // The newest first, and of those the largest.
  expect(await notes()).toEqual([
    [troubled.code, '[Auto] D394 — 12.501 RON'],
    [sound.code, '[Auto] SAF-T Furnizor — 11.000 RON'],
    [code(1003), '[Auto] D394 — 300 RON'],
  ]);
  // Nobody is left to add, so the reply has another message and no count of alerts.
  expect(await run({})).toEqual({
    added: 0,
    scanned: 3,
    message: 'Am scanat 3 parteneri, dar toți sunt deja monitorizați sau sub pragul de 10000 RON.',
  });

  await db.run('DELETE FROM monitorizare_parteneri');
  anaf.fault = 'error page';
  // The two above the threshold are added even though their standing cannot be learned; the one
  // with 300 has no ground left for being added.
  expect(await run({})).toMatchObject({
    added: 2,
    message:
      'Am scanat 3 parteneri din importuri. 2 parteneri noi adăugați la monitorizare. ANAF nu a răspuns pentru 2: statusul lor nu se știe încă.',
  });

  await db.run('DELETE FROM monitorizare_parteneri');
  // Leaves a single place of the 10,000. It goes to the larger amount, 12,501, and the partner
  // with 11,000 is the one told as left out.
  const others = Array.from({ length: 9999 }, (_, i) => [ana.id, String(5_000_000 + i)]);
  await db.bulkInsert('monitorizare_parteneri', ['user_id', 'cui'], others);
  expect(await run(none)).toMatchObject({
    added: 1,
    message: expect.stringMatching(/ Nu a mai încăput 1 partener: lista are loc pentru 10\.000 /),
  });
  expect(await watched()).toContainEqual(expect.objectContaining({ cui: troubled.code }));
});

it('measures a partner by his invoices of all months, also when he was always paid on time', async () => {
  // A new user, so that the imports of the test before do not count.
  const own = await createUser(db, 'eva@exemplu.ro');
  const months = [
    ['2025-02-01', '2025-02-28'],
    ['2025-03-01', '2025-03-31'],
    // A second time: each month counts once.
    ['2025-03-01', '2025-03-31'],
  ];
  for (const [start_date, end_date] of months) {
    const file = emptyBooks({ start_date, end_date });
    const registration_number = `00${sound.code}`;
    file.supplier('Sănătoasa SRL', { registration_number, supplier_id: registration_number });
    const lines = [{ account_id: '628', amount: 5000 }];
    file.purchase({ supplier: 'Sănătoasa SRL', invoice_date: start_date, lines });
    await importFixture(db, file, { userId: own });
  }
  const token = generateToken({ id: own, email: 'eva@exemplu.ro', role: 'user' });
  const add = async (threshold_amount: number) =>
    (
      await ask('POST', '/api/monitorizare/auto-add', {
        token,
        body: { ...usualAutoWatch, threshold_amount },
      })
    ).body;
  // The two months come to 11,900, which is 5950 each: the 5000 of the line and 950 on top.
  // Counting March twice would give 17,850 and pass this threshold.
  expect(await add(12_000)).toMatchObject({ added: 0, scanned: 1 });
  // An amount equal to the threshold is enough.
  expect(await add(11_900)).toMatchObject({ added: 1, scanned: 1 });
  expect(await db.get('SELECT nota FROM monitorizare_parteneri WHERE user_id = ?', [own])).toEqual({
    nota: '[Auto] SAF-T Furnizor — 11.900 RON',
  });
});
