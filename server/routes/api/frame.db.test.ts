/*
 * Checks, against a test server and its database, rules that several routes share: who owns an
 * import, who may read the settings and who passes the e-Factura gate. Two users are made once
 * before the tests, one whose address is in the beta list and one whose address is not, and each
 * request carries a token made for one of them.
 */
import { beforeAll, expect, it } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { generateToken } from '../../base/tokens.ts';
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
  // SQL would read some of these as the number they begin with, so an id has to match as a whole.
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
  // The refusal must come before the deletion: the row still stands after the 403.
  expect(await db.get('SELECT id FROM efactura_firms')).toEqual({ id });
  expect(await remove(ana)).toEqual({ status: 200, body: { ok: true } });
  expect(await db.get('SELECT id FROM efactura_firms')).toBeNull();
});

function tokenOf(id: number): string {
  // The address is left empty, so the gate cannot be passed by what the token says of it.
  return generateToken({ id, email: '', role: 'user' });
}
