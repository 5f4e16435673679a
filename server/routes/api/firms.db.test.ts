/*
 * Tests the firms of a user from end to end: a real test server and database, with a local peer in
 * place of the tax authority. Two users are signed in; ana owns the firms and dan checks that they
 * stay closed to others. Each test starts with empty tables and a peer that knows one firm, while
 * the users stay. Most steps go through the API, but imports, declarations and connections are
 * written straight into the tables, where their codes can be spelled in different ways.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { Firma, FirmaStats, ListedFirma } from '../../../contract/firms.ts';
import { companyCode } from '../../../test/fixtures/auditFile.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startAnaf, type AnafFirm } from '../../../test/peers/anaf.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';

type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';

const db = getDatabase();
const known: AnafFirm = {
  name: 'Brutăria Veche SRL',
  code: companyCode(4001),
  vat: { from: '2015-01-01' },
  caen: ['1071'],
  at: { judet: 'Cluj', localitate: 'Mun. Cluj-Napoca', strada: 'Horea', nr: '7' },
};
/**
 * The peer knows the first code at the start of each test but not the second, which stands for a
 * firm the authority has no record of.
 */
const [code, other] = [known.code, companyCode(4002)];

let anaf: Awaited<ReturnType<typeof startAnaf>>;
let ana: Awaited<ReturnType<typeof signIn>>;
let dan: Awaited<ReturnType<typeof signIn>>;
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];

/**
 * Gives back a function that asks as this user and also carries the user's id, so that ana(...)
 * and ana.id both work. It returns only the body of the reply, so tests tell a refusal by its
 * error text.
 */
async function signIn(email: string) {
  const id = await createUser(db, email);
  const token = generateToken({ id, email, role: 'user' });
  const asked = async (method: Method, path = '', body: unknown = undefined) =>
    (await ask(method, `/api/firme${path}`, { token, ...(method !== 'GET' && { body }) })).body as unknown;
  return Object.assign(asked, { id });
}

beforeAll(async () => {
  anaf = await startAnaf();
  // Set before any firm is added, so that lookups go to the local peer.
  settings.outside.anaf = anaf.url;
  ({ ask } = await startTestServer());
  ana = await signIn('ana@exemplu.ro');
  dan = await signIn('dan@exemplu.ro');
});
beforeEach(async () => {
  for (const table of ['firme', 'imports', 'd394_imports']) await db.run(`DELETE FROM ${table}`);
  // Tests change the firms and faults of the peer, so both are put back here along with the
  // tables.
  Object.assign(anaf, { firms: [known], fault: null, nextFaults: [] });
});
afterAll(() => anaf.close());

const add = async (cui: unknown, denumire?: string) =>
  (await ana('POST', '', { cui, denumire })) as Firma & { error?: string };
const listed = async () => (await ana('GET')) as ListedFirma[];

/** An import of a month of 2025 with its numbers of errors, warnings and "ok". */
function importOf(
  cui: string,
  month: number,
  [errors, warnings, ok]: [number, number, number],
  name = 'X SRL',
) {
  // Later months get earlier import dates: January is imported on the 19th and March on the 17th,
  // which keeps order by period apart from order by import. January has no written period. Months
  // up to 10 work, since 20 minus the month must keep two digits.
  return db.run(
    `INSERT INTO imports (user_id, filename, cui, company_name, perioada, period_start, period_start_year,
       data_import, status, errors_count, warnings_count, ok_count)
     VALUES (?, 'a.xml', ?, ?, ?, ?, 2025, ?, 'verified', ?, ?, ?)`,
    [
      ana.id,
      cui,
      name,
      month === 1 ? null : `${month}/2025`,
      month,
      `2026-01-${20 - month}T10:00:00.000Z`,
      errors,
      warnings,
      ok,
    ],
  );
}

it('adds a firm once, with what the tax authority says of it', async () => {
  // Refused are nothing at all, a single digit, 21 digits where 20 are the limit, and a value that
  // is not text.
  for (const cui of ['', 'RO1', '1'.repeat(21), {}]) expect(await add(cui)).toEqual({ error: 'CUI invalid' });
  // The name given by the user gives way to the authority's, which is stored in capitals without
  // diacritics. 'Mun.' is dropped from the town.
  expect(await add(`RO ${code}`, 'alt nume')).toMatchObject({
    cui: code,
    denumire: 'BRUTARIA VECHE SRL',
    is_default: 1,
    judet: 'CLUJ',
    oras: 'CLUJ-NAPOCA',
    cod_caen: '1071',
    platitor_tva: 1,
    stare_inactiv: 0,
    stare_activa: 1,
    anaf_updated_at: expect.any(String),
  });
  // Leading zeros do not make it another firm.
  expect(await add(`000${code}`)).toEqual({ error: 'Această firmă este deja adăugată.' });

  // Unknown there, and nobody there: the firm is added all the same, and nothing is said to come from there.
  const unknown = {
    denumire: 'Dată de mine',
    is_default: 0,
    adresa: '',
    platitor_tva: null,
    anaf_updated_at: null,
  };
  // The user's own name is kept, and platitor_tva is null, which says "not known" and not "no".
  expect(await add(other, 'Dată de mine')).toMatchObject(unknown);
  anaf.fault = 'error page';
  expect(await add(companyCode(4003), 'Dată de mine')).toMatchObject(unknown);
  anaf.fault = null;
  // Two requests at once for the same code: exactly one may win, so a mere look before adding
  // would not be enough.
  const twice = await Promise.all([add(companyCode(4004)), add(companyCode(4004))]);
  expect(twice.filter(({ error }) => error === 'Această firmă este deja adăugată.')).toHaveLength(1);
});

it('makes one firm the default, and lists all as Romanian readers look for them', async () => {
  const names = ['Ștefan & Fiii', 'alfa', 'Zimbrul', 'Beta', 'Stan'];
  // Added all at once, so the single default must also hold when several firms compete to be the
  // first. The peer does not know these codes, and the names therefore stay as given.
  await Promise.all(names.map((name, index) => add(companyCode(4010 + index), name)));
  const firms = await listed();
  // Case does not count, and Ș is a letter of its own after S, so 'Stan' comes before 'Ștefan'.
  expect(firms.map(({ denumire }) => denumire)).toEqual(['alfa', 'Beta', 'Stan', 'Ștefan & Fiii', 'Zimbrul']);
  expect(firms.filter((firm) => firm.is_default)).toHaveLength(1);
});

it('changes, refreshes and removes only firms of the user', async () => {
  const { id } = await add(other, 'Veche');
  const second = await add(code);
  for (const [method, path] of [
    ['PUT', ''],
    ['PUT', '/default'],
    ['POST', '/refresh-anaf'],
    ['GET', '/stats'],
    ['DELETE', ''],
  ] as const) {
    // Another user's firm is answered like one that does not exist, whatever is asked of it.
    expect(await dan(method, `/${id}${path}`, { telefon: '1' })).toEqual({ error: 'Firmă negăsită' });
  }
  // Neither the code nor the default mark can be changed this way, and without them nothing is
  // left to change.
  expect(await ana('PUT', `/${id}`, { cui: '99', is_default: 0 })).toEqual({ error: 'Nimic de actualizat' });
  expect(await ana('PUT', `/${id}`, { telefon: '1'.repeat(21) })).toEqual({
    error: 'Câmpul „Telefon” poate avea cel mult 20 de caractere',
  });
  const changed = { denumire: 'Nouă & Fiii', email: '', judet: 'Iași' };
  // Beside valid fields the code is silently passed over. An empty email is accepted, so a field
  // can be cleared.
  expect(await ana('PUT', `/${id}`, { ...changed, cui: '99' })).toMatchObject({ ...changed, cui: other });

  expect(await ana('POST', `/${id}/refresh-anaf`)).toEqual({
    success: false,
    message: 'CUI negăsit la ANAF',
  });
  // The firm now exists at the authority, but without an address. The refresh therefore takes the
  // new name and states, and keeps the county typed in by the user.
  anaf.firms = [{ name: 'Mutată SRL', code: other, inactiveFrom: '2025-01-01', struckOff: '2025-02-03' }];
  expect(await ana('POST', `/${id}/refresh-anaf`)).toMatchObject({
    success: true,
    firma: {
      denumire: 'MUTATA SRL',
      judet: 'Iași',
      adresa: '',
      stare_inactiv: 1,
      stare_activa: 0,
      platitor_tva: 0,
    },
  });

  expect(await ana('PUT', `/${second.id}/default`)).toEqual({ success: true });
  expect((await listed()).map((firm) => [firm.cui, firm.is_default])).toEqual([
    [code, 1],
    [other, 0],
  ]);
  expect(await ana('DELETE', `/${second.id}`)).toEqual({ success: true });
  // Removing the default firm does not pass the mark on to the one that is left.
  expect(await listed()).toMatchObject([{ cui: other, is_default: 0 }]);
});

it('counts the imports and declarations of a firm however their code is written', async () => {
  const { id } = await add(code);
  expect(await listed()).toMatchObject([{ import_count: 0, last_import: null, conform_rate: null }]);
  // Three imports of one firm under three spellings, then one of another firm whose large numbers
  // would show if they were mixed in.
  await importOf(`RO${code}`, 1, [0, 0, 0]);
  await importOf(`00${code}`, 3, [1, 1, 3]);
  await importOf(code, 2, [1, 0, 2]);
  await importOf(other, 4, [9, 9, 9]);
  await db.run(
    "INSERT INTO d394_imports (user_id, filename, cui, data_import) VALUES (?, 'd.xml', ?, '2026-01-01')",
    [ana.id, `RO${code}`],
  );
  // 5 ok of 8 results is 62.5, shown as 63. The January import has no results and does not count;
  // as a full 100 it would lift the average of the three to 76. The last import is the newest by
  // date, January's.
  expect(await listed()).toMatchObject([
    { import_count: 3, last_import: '2026-01-19T10:00:00.000Z', conform_rate: 63 },
  ]);
  await db.run('UPDATE imports SET comparison_errors = 2 WHERE period_start = 2 AND user_id = ?', [ana.id]);
  const { stats, imports } = (await ana('GET', `/${id}/stats`)) as FirmaStats;
  // The date here belongs to the import with the latest period, March, and so differs from the one
  // in the list. The two comparison errors of February are not part of totalErrors.
  expect(stats).toEqual({
    totalImports: 3,
    totalD394: 1,
    totalErrors: 2,
    totalWarnings: 1,
    totalOk: 5,
    avgConformRate: 63,
    lastImportDate: '2026-01-17T10:00:00.000Z',
    lastPeriod: '3/2025',
  });
  // March has 3 ok of 5, February 2 of 3, and January without results counts as 100. January's
  // period was stored as null and is made up from month and year. Declaration errors stay null
  // where no comparison was stored.
  expect(imports.map((one) => [one.perioada, one.total, one.eroriDeclaratii, one.conformRate])).toEqual([
    ['3/2025', 5, null, 60],
    ['2/2025', 3, 2, 67],
    ['1/2025', 0, null, 100],
  ]);
});

it('fills the list from the files of the user', async () => {
  expect(await ana('POST', '/auto-populate')).toEqual({ added: 0, firme: [] });
  await importOf('RO00123', 1, [0, 0, 0], 'Alfa &amp; Beta SRL');
  await importOf('0123', 2, [0, 0, 0], 'Gama SRL');
  await db.run(
    `INSERT INTO d394_imports (user_id, filename, cui, company_name, data_import)
     VALUES (?, 'd.xml', '123', 'Alt nume', '2026-01-01')`,
    [ana.id],
  );
  // 'RO00123', '0123' and '123' are one code, so one firm is added. Its name has the HTML entity
  // decoded.
  expect(await ana('POST', '/auto-populate')).toMatchObject({
    added: 1,
    firme: [{ cui: '123', denumire: 'Alfa & Beta SRL', is_default: 1 }],
  });
  // The declaration is not counted among the imports.
  expect(await listed()).toMatchObject([{ import_count: 2 }]);
  expect(await ana('POST', '/auto-populate')).toMatchObject({ added: 0 });
  expect(await dan('GET')).toEqual([]);
});

it('says what goes on without a firm, and ends it with the firm where that is wanted', async () => {
  // Creates what can outlive a firm: a synchronised e-invoice connection, one stored invoice and
  // one client key. Then it adds the firm itself.
  const connect = async (cui: string) => {
    await db.run('INSERT INTO efactura_firms (user_id, cif) VALUES (?, ?)', [ana.id, cui]);
    await db.run(
      "INSERT INTO efactura_invoices (user_id, cif, anaf_id, directie) VALUES (?, ?, '1', 'emisa')",
      [ana.id, cui],
    );
    await db.run('INSERT INTO mcp_chei_firma (user_id, cui, api_key) VALUES (?, ?, ?)', [ana.id, cui, cui]);
    return (await add(cui)).id;
  };
  const goesOn = { eInvoices: 1, synchronised: true, connectors: 1 };
  // Ending stops the synchronisation and removes the key, but the stored invoice remains.
  const ended = { eInvoices: 1, synchronised: false, connectors: 0 };
  for (const [cui, query, after] of [
    [code, '?end=true', ended],
    [other, '', goesOn],
  ] as const) {
    const id = await connect(cui);
    expect(await ana('GET', `/${id}/ties`)).toEqual(goesOn);
    expect(await dan('GET', `/${id}/ties`)).toEqual({ error: 'Firmă negăsită' });
    expect(await dan('DELETE', `/${id}${query}`)).toEqual({ error: 'Firmă negăsită' });
    expect(await ana('DELETE', `/${id}${query}`)).toEqual({ success: true });
    // Ties can be asked only of a firm that exists, so it is added again to see what its removal
    // left behind.
    expect(await ana('GET', `/${(await add(cui)).id}/ties`)).toEqual(after);
  }
});
