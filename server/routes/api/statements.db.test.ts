/*
 * Fetches the financial statements of one imported file as its owner and as a stranger. The import
 * is made once and only read afterwards, so the cases do not depend on their order.
 */
import { beforeAll, expect, test } from 'vitest';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundXml } from '../../../test/fixtures/soundBooks/index.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';

let base: string;
let importId: number;
let userId: number;

beforeAll(async () => {
  ({ base } = await startTestServer());
  ({ importId, userId } = await importFixture(getDatabase(), soundXml('services', '2025-09')));
});

function ask(id: number, path: string) {
  const token = generateToken({ id, email: 'ana@exemplu.ro', role: 'user' });
  return fetch(`${base}/api/${path}`, { headers: { Authorization: `Bearer ${token}` } });
}

test.each([
  ['bilant', 'application/json', ''],
  ['cash-flow', 'application/json', ''],
  ['bilant/xdp', 'application/vnd.adobe.xdp+xml', 'Bilant_Someș_Proiect_SRL_2025.xdp'],
  ['bilant/zip', 'application/zip', 'Bilant_Someș_Proiect_SRL_2025.zip'],
  ['bilant/pdf-completat', 'application/pdf', 'Bilant_Someș_Proiect_SRL_2025.pdf'],
])('%s goes to the owner of the import alone', async (path, type, name) => {
  const reply = await ask(userId, `imports/${importId}/${path}`);
  expect(reply.status).toBe(200);
  expect(reply.headers.get('content-type')).toContain(type);
  // The header carries the filename percent-encoded, because 'ș' cannot stand in it as it is.
  expect(reply.headers.get('content-disposition') ?? '').toContain(encodeURIComponent(name));
  // A short error text or an empty document would stay below this size.
  expect((await reply.arrayBuffer()).byteLength).toBeGreaterThan(1000);

  // The stranger's token is valid, so the refusal comes from ownership and not from signing in. It
  // is a 404, which does not reveal that the import exists.
  const stranger = await ask(await createUser(getDatabase()), `imports/${importId}/${path}`);
  expect([stranger.status, await stranger.json()]).toEqual([404, { error: 'Import negăsit' }]);
});

test('the blank form goes to everybody who is signed in', async () => {
  const reply = await ask(userId, 'bilant/template');
  expect(reply.headers.get('content-disposition')).toContain('bilant_SC_1225_XML_270326.pdf');
  // Latin-1 turns each byte into one character, so the first five bytes can be compared with the
  // signature of a PDF.
  expect(Buffer.from(await reply.arrayBuffer()).toString('latin1', 0, 5)).toBe('%PDF-');
});
