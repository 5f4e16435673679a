/*
 * Exercises the routes for groups of firms over HTTP, against a started test server and its
 * database. The first test follows one group from creation through its member rules to deletion;
 * the second goes through what reports, PDFs and suggestions answer as firms and imports are
 * added. They share the database, and the first ends by counting the whole member table, so it has
 * to run before the second, which leaves members behind.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { person } from '../../../test/setup/person.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { closeDatabase, getDatabase } from '../../config/database.ts';

/**
 * Filled by the hook below, so it may be used only inside tests.
 */
let server: Awaited<ReturnType<typeof startTestServer>>;
beforeAll(async () => void (server = await startTestServer()));
afterAll(closeDatabase);

// Blanks alone count as no name, and blanks around a name are cut, which is why the group comes
// back as 'Holding'.
test('groups and their members', async () => {
  const { token } = await person(server.base);
  const ask = (method: 'GET' | 'POST' | 'DELETE', path: string, body?: object) =>
    server.ask(method, `/api/grupuri${path}`, { token, body });
  expect(await ask('POST', '', { nume: '  ' })).toEqual({
    status: 400,
    body: { error: 'Numele grupului este obligatoriu' },
  });
  const { body } = await ask('POST', '', { nume: ' Holding ' });
  const { id } = body as { id: number };
  expect(body).toEqual({ id, nume: 'Holding', firme: [] });

  const add = async (cui: string, is_mama = false) =>
    (await ask('POST', `/${id}/firme`, { cui, denumire: `Firma ${cui}`, is_mama })).status;
  // Sent at the same moment, the two spellings are one firm once the prefix and leading zeros are
  // gone. Either request may win, so the statuses are sorted before they are compared.
  expect(await Promise.all([add('RO0012345'), add('12345')]).then((replies) => replies.sort())).toEqual([
    200, 409,
  ]);
  expect(await add(' RO 777', true)).toBe(200);
  // A second mother company is accepted and takes the role over from 777, which stays on as a
  // plain member.
  expect(await add('888', true)).toBe(200);
  // A refused mother company leaves the one there is.
  for (const twice of ['777', '0777']) expect(await add(twice, true)).toBe(409);
  expect(await add('DE123')).toBe(400);
  const members = async () => {
    const [group] = (await ask('GET', '')).body as {
      firme: { id: number; cui: string; is_mama: number }[];
    }[];
    return group?.firme.map(({ cui, is_mama }) => `${cui} ${is_mama}`);
  };
  expect(await members()).toEqual(['888 1', '12345 0', '777 0']);
  // Three members are there already, so 497 more fill the group to exactly 500, and 999 would be
  // the 501st. The codes 5000 to 5496 meet none of the earlier ones.
  const others = Array.from({ length: 497 }, (_, i) => `(${id}, '${5000 + i}', 0)`).join(', ');
  await getDatabase().run(`INSERT INTO grup_firme (grup_id, cui, is_mama) VALUES ${others}`);
  expect(await ask('POST', `/${id}/firme`, { cui: '999' })).toEqual({
    status: 409,
    body: { error: 'Un grup poate avea cel mult 500 de firme.' },
  });

  // A group of somebody else answers like one that does not exist. The POST carries no body and
  // still gets 404, so ownership is settled before the fields are looked at.
  const stranger = await person(server.base);
  for (const [method, path] of [
    ['DELETE', ''],
    ['POST', '/firme'],
    ['GET', '/raport'],
    ['GET', '/raport/pdf'],
    ['GET', '/sugestii'],
  ] as const) {
    const reply = await server.ask(method, `/api/grupuri/${id}${path}`, { token: stranger.token });
    expect(reply).toEqual({ status: 404, body: { error: 'Grup negăsit' } });
  }
  // Removing a member who is not there succeeds and changes nothing.
  expect(await ask('DELETE', `/${id}/firme/99999`)).toEqual({ status: 200, body: { ok: true } });
  expect((await ask('DELETE', `/${id}`)).body).toEqual({ ok: true });
  expect((await ask('GET', '')).body).toEqual([]);
  // The 500 member rows must go with their group.
  expect(await getDatabase().get('SELECT COUNT(*) AS total FROM grup_firme')).toEqual({ total: 0 });
});

test('what a report and suggestions need', async () => {
  const { token, userId } = await person(server.base);
  // Reads id, which is declared two lines further down; that works because the first call comes
  // after it is set.
  const ask = (path: string) => server.ask('GET', `/api/grupuri/${id}${path}`, { token });
  const created = await server.ask('POST', '/api/grupuri', { token, body: { nume: 'G' } });
  const { id } = created.body as { id: number };
  const add = (cui: string) => server.ask('POST', `/api/grupuri/${id}/firme`, { token, body: { cui } });
  await add('12');
  expect((await ask('/raport')).body).toEqual({ error: 'Adaugă cel puțin 2 firme în grup.' });
  await add('13');
  expect((await ask('/raport')).body).toEqual({ error: 'Nicio firmă din grup nu are importuri SAF-T.' });
  // A year without a month counts as no month at all, and the PDF needs one.
  expect((await ask('/raport/pdf?an=2025')).body).toEqual({
    error: 'Parametrii an și luna sunt obligatorii',
  });
  // The same two firms without imports that the report refuses still make a PDF.
  expect((await ask('/raport/pdf?an=2025&luna=3')).body).toMatch(/^%PDF/);

  expect((await ask('/sugestii')).body).toEqual({ sugestii: [], surse_fara_raspuns: [] });
  // With a first import of the user there is something to ask the register about, and a source
  // that does not answer is named instead of failing the request.
  const { importId } = await importFixture(getDatabase(), auditFile(), { userId });
  // No trade register is set up here.
  expect((await ask('/sugestii')).body).toEqual({
    sugestii: [],
    surse_fara_raspuns: ['Registrul comerțului'],
  });

  // A document has no least number of firms.
  const { cui } = (await getDatabase().get<{ cui: string }>('SELECT cui FROM imports WHERE id = ?', [
    importId,
  ])) ?? { cui: '' };
  const alone = await server.ask('POST', '/api/grupuri', { token, body: { nume: 'Una' } });
  const path = `/api/grupuri/${(alone.body as { id: number }).id}`;
  // The first round prints the group without any firm, the second with one firm that has an
  // import.
  for (const body of [undefined, { cui }]) {
    if (body) await server.ask('POST', `${path}/firme`, { token, body });
    const reply = await server.ask('GET', `${path}/raport/pdf?an=2025&luna=3`, { token });
    expect(reply.body).toMatch(/^%PDF/);
  }
});
