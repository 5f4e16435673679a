/*
 * Runs the external API from the caller's side: requests go over HTTP to a test server, and the
 * expectations look at replies and at rows in the database. Before each test a new account is
 * created, with a client that calls with that account's key. Where a registry matters, a local
 * peer takes the place of ANAF through the shared settings, and the test puts the setting back in
 * its finally block. Several tests write a state straight into a row to see how the routes answer
 * it.
 */
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { auditFile, companyCode } from '../../../test/fixtures/auditFile.ts';
import { d390, d394 } from '../../../test/fixtures/declarations.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { programOf } from '../../../test/setup/program.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { signLink, signPdfToken } from '../../base/tokens.ts';
import { closeDatabase, getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { createImport } from '../../services/intake/uploadPipeline.ts';

const cui = companyCode(1234567);
/**
 * The fixture's period is March 2025, which is why later expectations name month 3, '03/2025' and
 * file names ending in 3_2025.
 */
const march = { name: 'saft.xml', content: auditFile().xml() };
let base: string;
let userId: number;
let program: Awaited<ReturnType<typeof programOf>>;

beforeAll(async () => {
  ({ base } = await startTestServer());
  // The base address is known only once the server has started. Links inside replies are built
  // from these settings, and a later test fetches such a link as it stands, so both must lead back
  // to this server.
  Object.assign(settings, { publicBaseUrl: base, appUrl: base });
});
beforeEach(async () => {
  // Expectations such as total: 1 count what one account has stored, so they hold only with a new
  // account for each test. The limiter on company lookups is keyed by account too, so one test
  // does not use up the call of the next.
  userId = await createUser(getDatabase());
  program = await programOf(userId, () => base);
  // Many of the calls below are meant to fail, and what the server logs about them would bury real
  // failures.
  vi.spyOn(console, 'error').mockReturnValue(undefined);
});
afterAll(closeDatabase);

it('stores one audit file and shows what was found in it', async () => {
  const { status, body } = await program.send('/api/v1/upload/saft', 'file', march);
  expect(status).toBe(200);
  expect(body).toMatchObject({
    success: true,
    import: { cui, status: 'verified', file_path: null },
    stats: { totalInvoices: 4, totalPayments: 2 },
  });
  const { id } = body.import as { id: number };
  const { total } = body.verificari as { total: number };
  // Asks for one address and takes a single named list out of the reply, since each route puts its
  // list under its own key.
  const lists = async (path: string, name: string) =>
    (await program.ask(`/api/v1${path}`)).body[name] as Record<string, unknown>[];

  expect((await program.ask('/api/v1/imports')).body).toMatchObject({
    total: 1,
    imports: [{ id, cui, period_end: 3 }],
  });
  // The total announced by the upload reply must equal the number of results that can be listed
  // afterwards.
  const results = await lists(`/imports/${id}/verificari`, 'verificari');
  expect(results).toHaveLength(total);
  // Accounts are expected in the order of their ids as text, not as numbers: toSorted without a
  // comparer puts '121' before '21'.
  const accounts = await lists(`/imports/${id}/balanta`, 'conturi');
  expect(accounts.map(({ account_id }) => account_id)).toEqual(
    accounts.map(({ account_id }) => String(account_id)).toSorted(),
  );
  expect(await lists('/firme', 'firme')).toMatchObject([{ cui }]);

  // The code is sent with RO in front, while the reply is expected to carry it without the prefix.
  const report = (query: string) => program.ask(`/api/v1/raport-firma?cui=RO${cui}&an=2025&luna=${query}`);
  const { body: found } = await report('3');
  expect(found).toMatchObject({ cui, import_id: id, fisier: `Raport_SAF-T_${cui}_3_2025.pdf` });
  // Decoding as latin1 turns each byte into one character, so the pattern can check both ends of
  // the PDF. A document cut short would lack the closing %%EOF.
  expect(Buffer.from(String(found.pdf_base64), 'base64').toString('latin1')).toMatch(/^%PDF-[^]*%%EOF\s*$/);
  expect(await report('2')).toMatchObject({ status: 404 });
  // Month 2 is a valid question without a file, hence the 404 above; month 13 fails the range
  // check before any lookup.
  expect((await report('13')).body).toEqual({ error: 'Parametrul luna este obligatoriu (1-12).' });

  expect(await lists('/portofoliu', 'clienti')).toMatchObject([{ cui, import_id: id }]);
  expect(await lists('/sinteza-firme', 'firme')).toMatchObject([{ cui, ultima_luna: '03/2025' }]);
  // A firm without a file for the month asked is not dropped: it moves from firme to fara_date.
  expect((await program.ask('/api/v1/sinteza-firme?an=2025&luna=4')).body).toMatchObject({
    an: 2025,
    firme: [],
    fara_date: [{ cui }],
  });
  expect((await program.ask('/api/v1/sinteza-firme?an=2025')).body).toEqual({
    error: 'Parametrii an și luna se folosesc împreună (sau deloc).',
  });

  // Another account gets 404 rather than 403, so the reply does not tell it that the import
  // exists.
  const stranger = await programOf(await createUser(getDatabase()), () => base);
  for (const path of ['', '/verificari', '/balanta', '/report-links']) {
    const reply = await stranger.ask(`/api/v1/imports/${id}${path}`);
    expect(reply, path).toEqual({ status: 404, body: { error: 'Import negăsit' } });
  }
});

it('answers nothing of an import before it is read, and none of its results before it is checked', async () => {
  const { body } = await program.send('/api/v1/upload/saft', 'file', march);
  const { id } = body.import as { id: number };
  // These two need an import that was read to the end; the two below also need its checks to be
  // finished.
  const whole = [`/imports/${id}/balanta`, `/raport-firma?cui=${cui}&an=2025&luna=3`];
  const checked = [`/imports/${id}/verificari`, `/imports/${id}/report-links`];
  // Writes the state into the row, asks all the paths at once and keeps the distinct answers. A
  // single entry in the result therefore means that every path answered alike.
  const answers = async (state: string, paths: string[]) => {
    await getDatabase().run(`UPDATE imports SET ${state} WHERE id = ?`, [id]);
    const replies = await Promise.all(paths.map((path) => program.ask(`/api/v1${path}`)));
    return [...new Set(replies.map((reply) => `${reply.status} ${String(reply.body.error ?? '')}`))];
  };
  expect(await answers("status = 'processing', unfinished = 'run'", [...whole, ...checked])).toEqual([
    '409 Importul este încă în lucru. Încercați din nou după ce se încheie.',
  ]);
  expect(await answers("status = 'imported'", checked)).toEqual([
    '409 Verificările importului sunt încă în curs. Încercați din nou după ce se încheie.',
  ]);
  // The space after 200 comes from the template: status, space, then an error text that is empty
  // here.
  expect(await answers("status = 'imported'", [...whole, `/imports/${id}`])).toEqual(['200 ']);
  expect(await answers("status = 'error', total_accounts = 0", [whole[0] ?? '', ...checked])).toEqual([
    '409 Fișierul nu a fost importat până la capăt. Încărcați-l din nou.',
  ]);
});

it('shows the results of a declaration once there are all, and says what to do where they will not come', async () => {
  const anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  // The peer holds its replies back until release(), which keeps the declaration at work while its
  // results are asked for.
  anaf.fault = 'held';
  // The list comes ordered by year, month and id, all descending, so its first entry is the latest
  // one. Without any entry the id is 0.
  const newest = async () =>
    ((await program.ask('/api/v1/d394')).body.imports as { id: number }[]).find(Boolean)?.id ?? 0;
  const results = async () => program.ask(`/api/v1/d394/${await newest()}/verificari`);
  try {
    // Not awaited on purpose: the reply cannot come before release(), so waiting here would never
    // end. The poll below makes sure the work has reached the registry before the results are
    // requested.
    const sent = program.send('/api/v1/upload/d394', 'file', { name: 'd394.xml', content: d394() });
    await expect.poll(() => anaf.asked.length).toBeGreaterThan(0);
    expect(await results()).toEqual({
      status: 409,
      body: { error: 'Declarația este încă în lucru. Încercați din nou după ce se încheie.' },
    });
    anaf.release();
    await sent;
    expect(await results()).toMatchObject({ status: 200, body: { tip_declaratie: 'D394' } });
  } finally {
    // The settings object outlives this test, and the peer it points to is closed on the next
    // line.
    settings.outside.anaf = '';
    await anaf.close();
  }
  // By now nothing is working on the declaration, so even 'processing' is answered with the advice
  // to send the file again, not to wait.
  for (const [status, advice] of [
    ['imported', 'Rulați-o din nou'],
    ['processing', 'Trimiteți-l din nou.'],
    ['error', 'Trimiteți-l din nou.'],
  ] as const) {
    await getDatabase().run('UPDATE d394_imports SET status = ? WHERE id = ?', [status, await newest()]);
    expect(await results()).toEqual({
      status: 409,
      body: { error: expect.stringContaining(advice) as string },
    });
  }
});

it('answers a wrong file or address as such, which nobody should try again', async () => {
  // An empty file, a foreign root element and an audit file cut after 5000 characters. The pattern
  // with a space asks for a sentence as the error, not a bare code word.
  for (const content of ['', '<factura/>', march.content.slice(0, 5000)]) {
    const wrong = await program.send('/api/v1/upload/saft', 'file', { name: 'saft.xml', content });
    expect([wrong.status, wrong.body.error]).toEqual([400, expect.stringMatching(/ /)]);
  }
  const refused = await program.send('/api/v1/upload/d394', 'file', { name: 'd394.xml', content: '<x/>' });
  expect(refused.status).toBe(400);
  // A refused declaration still leaves a row, in state 'error', so the account can see that it was
  // sent.
  expect((await program.ask('/api/v1/d394')).body).toMatchObject({
    total: 1,
    imports: [{ status: 'error' }],
  });
  expect(await program.ask('/api/v1/importuri')).toMatchObject({
    status: 404,
    body: { error: expect.stringContaining('GET /api/v1/importuri nu există') as string },
  });
});

it('writes details as plain text, whole, with the advice', async () => {
  const file = auditFile();
  // A negative closing balance and an altered tax code give the checks something to write details
  // about.
  file.account('5121').closing_debit_balance = -7;
  file.journalLine('604').tax_code = '999999';
  const { body } = await program.send('/api/v1/upload/saft', 'file', {
    name: 'saft.xml',
    content: file.xml(),
  });
  const { id } = body.import as { id: number };
  const found = (await program.ask(`/api/v1/imports/${id}/verificari`)).body.verificari as {
    detalii: string;
  }[];
  const stored = await getDatabase().all<{ detalii: string }>(
    'SELECT detalii FROM verificari WHERE import_id = ? ORDER BY id',
    [id],
  );
  // Proves that the stored details do contain markup. Without it, the next expectation would also
  // pass if there were nothing to strip.
  expect(stored.filter(({ detalii }) => detalii.includes('</')).length).toBeGreaterThan(3);
  // No tag, no entity and no hint to click may remain, since the caller gets plain text.
  expect(found.filter(({ detalii }) => /<\/?\w|&\w+;|click pentru/.test(detalii))).toEqual([]);
  expect(found.map(({ detalii }) => detalii).join()).toMatch(/Posibile cauze și soluții\n\S/);
});

it('counts what the e-invoices add, as the import does', async () => {
  const invoice = { user_id: userId, cif: cui, anaf_id: '1', directie: 'primita', invoice_number: 'LIPSĂ 1' };
  const details = { issue_date: '2025-03-10', partner_cif: '57188626', total_fara_tva: 100, total: 119 };
  const row = { ...invoice, ...details, partner_name: 'Prăjitoria Turda SRL', currency: 'RON' };
  const db = getDatabase();
  // E-invoices take part only with the whole setup below: the switch on the user, a connected
  // account, an invoice, and a firm whose covered span includes March 2025.
  await db.run('UPDATE users SET efactura_verify_enabled = 1 WHERE id = ?', [userId]);
  await db.run("INSERT INTO efactura_conturi (user_id, label) VALUES (?, 'Ana')", [userId]);
  // Column names, placeholders and values all come from the same object, and keys and values are
  // listed in the same order, so each value meets its column.
  await db.run(
    `INSERT INTO efactura_invoices (${Object.keys(row).join(', ')}) VALUES (${Object.keys(row)
      .map(() => '?')
      .join(', ')})`,
    Object.values(row),
  );
  const [from, until] = [Date.parse('2025-01-01'), Date.parse('2025-06-01')];
  // covered is a JSON list of pairs of milliseconds, here one pair from 1 January to 1 June 2025.
  await db.run(
    'INSERT INTO efactura_firms (user_id, cif, covered, last_sync_ms, first_sync_ms) VALUES (?, ?, ?, ?, ?)',
    [userId, cui, JSON.stringify([[from, until]]), until, until],
  );
  const { body } = await program.send('/api/v1/upload/saft', 'file', march);
  const { id } = body.import as { id: number };
  const { body: stored } = await program.ask(`/api/v1/imports/${id}`);
  const { body: found } = await program.ask(`/api/v1/imports/${id}/verificari`);
  const results = found.verificari as { cod_regula: string }[];
  // At least one EF- rule must be present, or the equal counts below would say nothing about
  // e-invoices.
  expect(results.some(({ cod_regula }) => cod_regula.startsWith('EF-'))).toBe(true);
  expect(body.verificari).toMatchObject({
    total: results.length,
    erori: stored.errors_count,
    avertismente: stored.warnings_count,
  });
});

it('asks the registries to the end, although the sender has hung up', async () => {
  const anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  try {
    // Sends the file as one account, hanging up midway if asked, waits until the import is
    // verified and returns its rules as text. Ids are left out because they differ between
    // accounts.
    const codesOf = async (sender: typeof program, hangUp: boolean) => {
      const gone = new AbortController();
      const headers = { 'Content-Type': 'application/xml' };
      const options = { method: 'POST', body: march.content, headers, signal: gone.signal };
      const asked = anaf.asked.length;
      if (hangUp) anaf.fault = 'held';
      // An aborted call rejects, and the catch turns that into null so that awaiting it does not
      // fail the test.
      const sent = sender.ask('/api/public/verify-saft', options).catch(() => null);
      // Waits for the first new question to the registry, so that the abort falls in the middle of
      // the checks and not before the file has arrived.
      await expect.poll(() => anaf.asked.length).toBeGreaterThan(asked);
      if (hangUp) gone.abort();
      await sent;
      anaf.release();
      const stored = async () =>
        (await sender.ask('/api/v1/imports')).body.imports as { id: number; status: string }[];
      // A caller that hung up gets no reply, so the stored status is the only sign that the work
      // has ended.
      await expect.poll(async () => (await stored())[0]?.status).toBe('verified');
      const { body } = await sender.ask(`/api/v1/imports/${(await stored())[0]?.id}/verificari`);
      return (body.verificari as { cod_regula: string; regula: string }[]).map(
        (one) => `${one.cod_regula} ${one.regula}`,
      );
    };
    // The undisturbed run supplies the expected list; the second account, which hangs up, must end
    // with the same rules in the same order.
    const whole = await codesOf(program, false);
    const other = await programOf(await createUser(getDatabase()), () => base);
    expect(await codesOf(other, true)).toEqual(whole);
  } finally {
    settings.outside.anaf = '';
    await anaf.close();
  }
});

it('keeps every declaration of a month that is sent alone; a batch replaces them', async () => {
  const file = { name: 'd394.xml', content: d394() };
  // The same D394 goes to both addresses and is stored as D394 each time: the content decides the
  // type, not the address. The D390 sent to the d394 address below shows the reverse.
  for (const path of ['/api/v1/upload/d394', '/api/v1/upload/d390']) {
    const { body } = await program.send(path, 'file', file);
    expect(body).toMatchObject({
      success: true,
      import: { tip_declaratie: 'D394' },
      stats: { operatiuni: 2 },
    });
  }
  await program.send('/api/v1/upload/d394', 'file', { name: 'd390.xml', content: d390() });
  const declarations = async () =>
    ((await program.ask('/api/v1/d394')).body.imports as { id: number; tip_declaratie: string }[]).map(
      ({ tip_declaratie }) => tip_declaratie,
    );
  expect(await declarations()).toEqual(['D390', 'D394', 'D394']);

  const { body } = await program.send('/api/v1/upload/declaratii', 'files', file);
  const { rezultate } = await program.follow(body.job_id);
  expect(rezultate[0]?.documente.d394).toMatchObject({
    status: 'finalizat',
    corelare_omisa: 'Nu există un SAF-T pentru aceeași firmă și perioadă (în lot sau în cont).',
  });
  // The batch's D394 took the place of both earlier ones and is now the newest, while the D390, a
  // different type, stayed.
  expect(await declarations()).toEqual(['D394', 'D390']);
});

it('tells a company that no registry knows from one about which they are silent', async () => {
  const path = `/api/v1/firma/RO${cui}`;
  // However long the first call takes here.
  vi.useFakeTimers({ toFake: ['Date'] });
  // The limiter runs before the handler, so even a lookup refused for an invalid code uses up the
  // one call allowed.
  expect((await program.ask('/api/v1/firma/12345678')).body).toEqual({ error: 'CUI invalid.' });
  const refused = await fetch(base + path, { headers: { 'X-Api-Key': program.key } });
  expect([refused.status, await refused.json()]).toEqual([
    429,
    { error: 'Prea multe interogări. Maxim o interogare la 2 secunde.' },
  ]);
  // The wider limits that were passed say nothing else.
  const remaining = [...refused.headers].filter(([name]) => name.endsWith('remaining'));
  expect(remaining).toEqual([['ratelimit-remaining', '0']]);
  vi.useRealTimers();
  const anaf = await startAnaf([{ name: 'Exemplu SRL', code: cui }]);
  try {
    // A new account for each further lookup, because the limit counts per account and the real
    // clock may not have moved on by two seconds.
    const another = await programOf(await createUser(getDatabase()), () => base);
    const silent = await another.ask(path);
    expect(silent.status).toBe(503);
    expect(silent.body.surse_fara_raspuns).toContain('ANAF');
    // One registry that answers is enough for a 200; the one still silent is named in
    // surse_fara_raspuns instead of failing the call.
    settings.outside.anaf = anaf.url;
    const third = await programOf(await createUser(getDatabase()), () => base);
    const { status, body } = await third.ask(path);
    expect(status).toBe(200);
    expect(body).toMatchObject({ cui, anaf: { denumire: 'EXEMPLU SRL' }, onrc: null });
    expect(body.surse_fara_raspuns).toContain('ONRC');
  } finally {
    settings.outside.anaf = '';
    await anaf.close();
  }
});

it('verifies a file in one call, and opens its report for a day', async () => {
  const verify = (headers: Record<string, string>, body: string | Uint8Array<ArrayBuffer> = march.content) =>
    program.ask('/api/public/verify-saft', { method: 'POST', body, headers });
  const xml = { 'Content-Type': 'application/xml' };
  expect(await verify({ ...xml, 'X-Api-Key': '' })).toMatchObject({
    status: 400,
    body: { status: 'eroare' },
  });
  expect(await verify({ ...xml, 'X-Api-Key': '', 'X-Email': 'a@b.ro' })).toMatchObject({ status: 401 });
  expect(await verify({ ...xml, 'X-Api-Key': 'cv_altcineva' })).toEqual({
    status: 404,
    body: { status: 'cont_inexistent', message: 'Cheie API invalidă.' },
  });
  for (const type of ['text/plain', 'application/json', 'application/x-www-form-urlencoded']) {
    const message = `Content-Type: application/xml (s-a primit: ${type})`;
    expect((await verify({ 'Content-Type': type })).body.message).toContain(message);
  }
  expect((await verify(xml, '')).body.message).toBe('Body-ul XML este gol.');
  expect(await verify(xml, '<factura/>')).toMatchObject({ status: 400, body: { status: 'eroare' } });
  expect(await verify(xml, new Uint8Array(gzipSync(march.content)))).toEqual({
    status: 400,
    body: { status: 'eroare', message: 'Fișierul a sosit comprimat (gzip). Trimiteți XML-ul necomprimat.' },
  });
  // None of the refused calls above may have left an import behind.
  expect(await getDatabase().all('SELECT id FROM imports WHERE user_id = ?', [userId])).toEqual([]);

  const { status, body } = await verify(xml);
  expect([status, body.status]).toEqual([200, 'ok']);
  expect(body.sumar).toMatchObject({ cui, perioada: '3/2025 - 3/2025' });
  const { raportAudit } = body.links as { raportAudit: string };
  const pdf = await fetch(raportAudit);
  expect([pdf.status, pdf.headers.get('content-type')]).toEqual([200, 'application/pdf']);
  expect(pdf.headers.get('content-disposition')).toContain(`filename="raport-audit-${cui}-03_2025.pdf"`);
  const id = Number(body.importId);
  const open = (token: string, of = id) =>
    program.ask(`/api/public/verify-saft/${of}/pdf?token=${encodeURIComponent(token)}`);
  // Sets the clock back by one day and 1 ms while signing. A token that lasts 86 400 000 ms has
  // therefore run out as soon as the real clock is back.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 86_400_001 });
  const stale = signPdfToken(id);
  vi.useRealTimers();
  // An expired token, one that lost its last character and one of a foreign shape all get the same
  // answer, which does not tell them apart.
  for (const refused of [stale, signPdfToken(id).slice(0, -1), 'x:y:z']) {
    expect(await open(refused)).toEqual({ status: 403, body: { error: 'Token invalid sau expirat.' } });
  }
  // A token opens only the import it was signed for, and a link signed for an invoice does not
  // open a report.
  expect((await open(signPdfToken(id), id + 1)).status).toBe(403);
  const otherLink = await program.ask(`/api/public/vreport/${signLink('invoice', { uid: userId }, 60)}`);
  expect(otherLink).toEqual({ status: 400, body: { error: 'Token invalid' } });

  // This import is registered but never run, so it stays under way. The next call gets 202 with
  // the id of that import, and the message says that its own file was not taken.
  const running = await createImport(userId, 'alt.xml', '');
  expect(await verify(xml)).toMatchObject({
    status: 202,
    body: {
      status: 'in_lucru',
      importId: running.importId,
      message: expect.stringContaining('nu a fost preluat') as string,
    },
  });
});
