import { beforeAll, expect, it } from 'vitest';
import type { UploadedDeclaration } from '../../../contract/declarations.ts';
import { d394 } from '../../../test/fixtures/declarations.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { uploadsTo } from '../../../test/setup/uploads.ts';
import { placesOfLarge } from '../../base/work/places.ts';
import { asCaller } from '../../base/work/caller.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';

const db = getDatabase();
let base: string;
let token: string;
const declarant = { caen: '4711', adresa: 'Str. Lungă 1, Cluj', telefon: '0264123456', denR: 'Ana Pop' };
const ids = { small: 0, large: 0, smallDeclaration: 0, largeDeclaration: 0 };

beforeAll(async () => {
  ({ base } = await startTestServer());
  const file = soundFile('trading', '2025-08');
  const { importId, userId } = await importFixture(db, file);
  ids.small = importId;
  ({ importId: ids.large } = await importFixture(db, file));
  await db.run('UPDATE imports SET user_id = ?, total_invoices = 60000 WHERE id = ?', [userId, ids.large]);
  token = generateToken({ id: userId, email: 'ana@exemplu.ro', role: 'user' });
  const send = uploadsTo(base, token).send;
  const upload = async (luna: number) => {
    const content = d394({ luna, operations: [{ cuiP: '18189442', denP: 'Beta', baza: 100, tva: 19 }] });
    const { body } = await send('/api/d394/upload', 'saftFile', { name: 'd.xml', content });
    return (body as UploadedDeclaration).import.id;
  };
  [ids.smallDeclaration, ids.largeDeclaration] = [await upload(1), await upload(2)];
  await db.run('UPDATE d394_imports SET total_parteneri = 30000 WHERE id = ?', [ids.largeDeclaration]);
});

it.each([
  ['exports', 'GET', 'imports', 'export/jurnal'],
  ['exports', 'GET', 'imports', 'export/zip'],
  ['declarations', 'GET', 'imports', 'd394/preview'],
  ['declarations', 'POST', 'imports', 'd394gen/xml'],
  ['declarations', 'POST', 'imports', 'd394gen/pdf'],
  ['declarations', 'GET', 'd394/imports', 'rapoarte'],
  ['declarations', 'GET', 'd394/imports', 'rapoarte/pdf'],
  ['declarations', 'GET', 'd394/imports', 'verificari/pdf'],
] as const)(
  'large %s wait for each other, and small ones for none of them: %s %s/:id/%s',
  async (kind, ...of) => {
    const [method, list, path] = of;
    const [small, large] =
      list === 'imports' ? [ids.small, ids.large] : [ids.smallDeclaration, ids.largeDeclaration];
    const ask = async (id: number) => {
      const reply = await fetch(`${base}/api/${list}/${id}/${path}`, {
        method,
        headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
        ...(method === 'POST' && { body: JSON.stringify(declarant) }),
      });
      await reply.arrayBuffer();
      return reply.status;
    };
    let release = () => {};
    const released = new Promise<void>((resolve) => (release = resolve));
    for (const other of [-1, -2, -3, -4]) {
      void asCaller(other, () => placesOfLarge[kind].use(() => released));
    }
    let isAnswered = false;
    const waiting = ask(large).finally(() => (isAnswered = true));
    // Twice, so that the large one would have been answered meanwhile.
    const ofSmall = [await ask(small), await ask(small)];
    const hasWaited = !isAnswered;
    release();
    expect([...ofSmall, hasWaited]).toEqual([200, 200, true]);
    expect(await waiting).toBe(200);
  },
);
