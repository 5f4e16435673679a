import { beforeAll, describe, expect, it } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { generateToken } from '../../base/tokens.ts';
import { buildFilename, formatPeriod, safeName } from '../../base/documents/fileNames.ts';
import { safeEmail } from '../../base/mail/address.ts';
import { round2 } from '../frame/amounts.ts';
import { verifyImportOwnership } from '../frame/ownership.ts';

const db = getDatabase();
settings.efacturaBetaEmails = ' Ana@Exemplu.ro, ,x@y.ro';

let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
let ana: number;
let stranger: number;

beforeAll(async () => {
  ({ ask } = await startTestServer());
  ana = await createUser(db, 'ana@exemplu.ro');
  stranger = await createUser(db);
});

it('knows whose an import is', async () => {
  const { lastInsertRowid: id } = await db.run(
    "INSERT INTO imports (user_id, filename, data_import) VALUES (?, 'a.xml', '')",
    [ana],
  );
  expect(await verifyImportOwnership(db, id, ana)).toBe(true);
  expect(await verifyImportOwnership(db, String(id), ana)).toBe(true);
  for (const other of [`${id}abc`, `${id} OR 1=1`, '', id + 1]) {
    expect(await verifyImportOwnership(db, other, ana)).toBe(false);
  }
  expect(await verifyImportOwnership(db, id, stranger)).toBe(false);
});

it('shows the global settings to whoever is signed in', async () => {
  const { body } = await ask('GET', '/api/setari', { token: tokenOf(stranger) });
  expect(body).toContainEqual(expect.objectContaining({ key: 'toleranta_rotunjire' }));
});

it('keeps everything about e-Factura behind its gate', async () => {
  const { lastInsertRowid: id } = await db.run("INSERT INTO efactura_firms (user_id, cif) VALUES (?, '1')", [
    ana,
  ]);
  const remove = (user: number) => ask('DELETE', `/api/efactura/firms/${id}`, { token: tokenOf(user) });
  expect(await remove(stranger)).toEqual({
    status: 403,
    body: { error: 'Modulul e-Factura este în testare și nu este încă disponibil pentru contul tău.' },
  });
  expect(await db.get('SELECT id FROM efactura_firms')).toEqual({ id });
  expect(await remove(ana)).toEqual({ status: 200, body: { ok: true } });
  expect(await db.get('SELECT id FROM efactura_firms')).toBeNull();
});

describe('names of downloads', () => {
  it.each([
    ['S.C. Țăndărică  & Fiii S.R.L.', 'SC_Țăndărică_Fiii_SRL'],
    ['Unu &amp; Doi/../x', 'Unu_Doix'],
    ['x'.repeat(80), 'x'.repeat(60)],
    [null, ''],
  ])('%s', (text, expected) => {
    expect(safeName(text)).toBe(expected);
  });

  const quarter = { period_start: 1, period_start_year: 2025, period_end: 3, period_end_year: 2025 };
  it.each([
    [quarter, '01_2025-03_2025'],
    [{ ...quarter, period_start: 3 }, '03_2025'],
    [{ luna: 7, an: 2025 }, '07_2025'],
    [{ ...quarter, period_end_year: 0 }, ''],
  ])('%o', (row, expected) => {
    expect(formatPeriod(row)).toBe(expected);
  });

  it('leave out what is missing', () => {
    expect(buildFilename('Balanta', { company_name: 'Unu SRL', ...quarter }, 'xlsx')).toBe(
      'Balanta_Unu_SRL_01_2025-03_2025.xlsx',
    );
    expect(buildFilename('Balanta', { company_name: '', cui: 'RO12' }, 'pdf')).toBe('Balanta_RO12.pdf');
  });
});

it('takes an address only when it can be one', () => {
  expect(safeEmail('  Ana@Exemplu.ro ')).toBe('Ana@Exemplu.ro');
  const endless = `a@${'.'.repeat(200_000)}@`;
  for (const text of [null, '', 'a@b', 'a@b.', 'a@@b.ro', 'a b@c.ro', '@b.ro', endless])
    expect(safeEmail(text)).toBeNull();
});

it('rounds any value', () => {
  expect([2.675, 1.005, '12.345', 'x', null, -0.001].map(round2)).toEqual([2.68, 1, 12.35, 0, 0, 0]);
});

function tokenOf(id: number): string {
  return generateToken({ id, email: '', role: 'user' });
}
