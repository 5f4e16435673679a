import { beforeAll, expect, test, vi } from 'vitest';
import type { SafeUser } from '../../contract/account.ts';
import type { UploadedDeclaration } from '../../contract/declarations.ts';
import { d394 } from '../../test/fixtures/declarations.ts';
import { createUser, importFixture } from '../../test/fixtures/importFixture.ts';
import { soundFile } from '../../test/fixtures/soundBooks/index.ts';
import { programOf } from '../../test/setup/program.ts';
import { startTestServer } from '../../test/setup/server.ts';
import { uploadsTo } from '../../test/setup/uploads.ts';
import { zipEntries } from '../base/documents/zip.ts';
import { getDatabase } from '../config/database.ts';
import { readSafeUser } from '../services/accounts/accounts.ts';
import { openSession, shareAuditReport } from '../services/accounts/activeAccounts.ts';
import { importTables } from '../services/intake/importDeletion.ts';

/** What is made of an import or a declaration that is replaced or deleted meanwhile. */

const db = getDatabase();
let base: string;
let token: string;
let key: string;
let importId: number;
let declarationId: number;
const links: Record<string, string> = {};

beforeAll(async () => {
  ({ base } = await startTestServer());
  const userId = await createUser(db);
  token = await openSession((await readSafeUser(userId)) as SafeUser);
  ({ importId } = await importFixture(db, soundFile('trading', '2025-08'), { userId }));
  await db.run("UPDATE imports SET status = 'verified' WHERE id = ?", [importId]);
  const file = { name: 'd394.xml', content: d394({ operations: [{ cuiP: '20', baza: 100 }] }) };
  const { body } = await uploadsTo(base, token).send('/api/d394/upload', 'saftFile', file);
  declarationId = (body as UploadedDeclaration).import.id;

  const program = await programOf(userId, () => base);
  key = program.key;
  const reports = await program.ask(`/api/v1/imports/${importId}/report-links`);
  links.report = new URL(String(reports.body.raport_saft_pdf)).pathname;
  const audit = encodeURIComponent(await shareAuditReport(userId, importId));
  links.audit = `/api/public/verify-saft/${importId}/pdf?token=${audit}`;
  const row = await db.get<{ cui: string }>('SELECT cui FROM imports WHERE id = ?', [importId]);
  links.program = `/api/v1/raport-firma?cui=${row?.cui}&an=2025&luna=8`;
});

/** The reply to a question amid which the deletion begins: when it first reads what the import or declaration holds. */
async function askAmidDeletion(path: string, method = 'GET') {
  const [table, column, mark, rows] = path.includes('/d394/')
    ? ['d394_imports', 'status', 'deletion', ['d394_operatiuni', 'd394_verificari']]
    : ['imports', 'unfinished', 'deletion', importTables];
  const id = table === 'imports' ? importId : declarationId;
  const before = await db.get<{ value: string | null }>(
    `SELECT ${column} AS value FROM ${table} WHERE id = ?`,
    [id],
  );
  const set = (value: string | null) => db.run(`UPDATE ${table} SET ${column} = ? WHERE id = ?`, [value, id]);
  const isAmid = new RegExp(`FROM (${rows.join('|')})\\b`);
  let isMarked = false;
  const spies = (['all', 'get'] as const).map((read) => {
    const real = db[read].bind(db);
    return vi.spyOn(db, read).mockImplementation(async (sql, values) => {
      if (!isMarked && isAmid.test(sql)) {
        isMarked = true;
        await set(mark);
      }
      return real(sql, values) as never;
    });
  });
  try {
    const headers = { Authorization: `Bearer ${token}`, 'X-Api-Key': key };
    const reply = await fetch(base + path, { method, headers })
      .then(async (answer) => ({ status: answer.status, content: Buffer.from(await answer.arrayBuffer()) }))
      .catch(() => 'broken off' as const);
    expect(isMarked, path).toBe(true);
    return reply;
  } finally {
    for (const spy of spies) spy.mockRestore();
    await set(before?.value ?? null);
  }
}

const sentence = /^{"error":"Declarația a fost înlocuită sau ștearsă între timp/;

test.each([
  'verificari/pdf',
  'raport-audit/pdf',
  'evaluare/pdf',
  'raport/pdf',
  'export/balanta',
  'export/jurnal',
  'export/facturi',
  'export/verificari',
  'export/taxe',
  'bilant',
  'bilant/xdp',
  'bilant/zip',
  'bilant/pdf-completat',
  'POST d390/xml',
  'POST d390/pdf',
  'POST d394gen/xml',
  'POST d394gen/pdf',
  'POST raport/email',
  'the link report',
  'the link audit',
  'the link program',
  'D394 export',
  'D394 verificari/pdf',
  'D394 rapoarte',
  'D394 rapoarte/pdf',
])('%s is refused', async (what) => {
  const [, kind, path = ''] = /^(?:(POST|D394|the link) )?(.+)$/.exec(what) ?? [];
  const address = {
    D394: `/api/d394/imports/${declarationId}/${path}`,
    'the link': links[path] ?? '',
  }[kind ?? ''];
  const reply = await askAmidDeletion(
    address ?? `/api/imports/${importId}/${path}`,
    kind === 'POST' ? kind : 'GET',
  );
  expect(reply).toEqual({ status: 409, content: expect.toSatisfy((text) => sentence.test(String(text))) });
});

test('long lists break off', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const ofImport = ['conturi', 'jurnal', 'plati', 'clienti-raport', 'verificari'];
  const paths = [
    ...ofImport.map((list) => `/api/imports/${importId}/${list}`),
    `/api/d394/imports/${declarationId}/operatiuni`,
  ];
  for (const path of paths) expect([path, await askAmidDeletion(path)]).toEqual([path, 'broken off']);
  expect(log).toHaveBeenCalledTimes(paths.length);
});

test('an archive names what it lacks', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const reply = await askAmidDeletion(`/api/imports/${importId}/export/zip`);
  const entries: string[] = [];
  for await (const { name, content } of zipEntries(
    reply === 'broken off' ? Buffer.of() : reply.content,
    1e6,
  )) {
    entries.push(name, String(content));
  }
  expect(entries).toEqual(['ERORI.txt', expect.stringMatching(/Jurnal.+înlocuită sau/)]);
});
