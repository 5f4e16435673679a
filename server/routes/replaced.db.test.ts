/*
 * Checks what a client gets when an import or an uploaded declaration starts being deleted while
 * an answer is still being made from it. The setup builds one import, one declaration and one
 * stored comparison, and the tests share them. askAmidDeletion wraps the database's reading
 * methods, marks the record as being deleted at the first matching read, sends the request to the
 * running server and then puts the mark back. The tests then compare the outcome with what suits
 * the kind of answer: a 409 with a sentence, a second reading without the lost period, a
 * connection that breaks off, or an archive with a list of errors.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import type { SafeUser } from '../../contract/account.ts';
import type { UploadedDeclaration } from '../../contract/declarations.ts';
import { d394 } from '../../test/fixtures/declarations.ts';
import { createUser, importFixture } from '../../test/fixtures/importFixture.ts';
import { soundFile } from '../../test/fixtures/soundBooks/index.ts';
import { programOf } from '../../test/setup/program.ts';
import { startTestServer } from '../../test/setup/server.ts';
import { uploadsTo } from '../../test/setup/uploads.ts';
import { againIfReplaced, unlessReplaced, withSources } from '../base/documents/source.ts';
import { zipEntries } from '../base/documents/zip.ts';
import { getDatabase } from '../config/database.ts';
import { readSafeUser } from '../services/accounts/accounts.ts';
import { openSession, shareAuditReport } from '../services/accounts/activeAccounts.ts';
import { madeOfImports } from '../services/books/record.ts';
import { compareDeclarationWithSaft } from '../services/declarations/compared/declarationComparison.ts';
import { storeComparison } from '../services/declarations/compared/storedComparisons.ts';
import { getReportDataMulti } from '../services/declarations/uploaded/d394Reports.ts';
import { importTables } from '../services/intake/importDeletion.ts';

/** What is made of an import or a declaration that is replaced or deleted meanwhile. */

const db = getDatabase();
let base: string;
let token: string;
let key: string;
let importId: number;
let cui: string;
let declarationId: number;
let comparisonId: number;
const declaration = { name: 'd394.xml', content: d394({ operations: [{ cuiP: '20', baza: 100 }] }) };
/**
 * Paths of the shared links, filled in by the setup below. The keys are the last words of the test
 * names, so 'the link audit' looks up links.audit.
 */
const links: Record<string, string> = {};

// The steps build on one another: the session and the import need the user, the upload needs the
// session, and the comparison needs the import's id. The tests change these records but put the
// marks back, so the setup runs once.
beforeAll(async () => {
  ({ base } = await startTestServer());
  const userId = await createUser(db);
  token = await openSession((await readSafeUser(userId)) as SafeUser);
  ({ importId } = await importFixture(db, soundFile('trading', '2025-08'), { userId }));
  await db.run("UPDATE imports SET status = 'verified' WHERE id = ?", [importId]);
  const { body } = await uploadsTo(base, token).send('/api/d394/upload', 'saftFile', declaration);
  declarationId = (body as UploadedDeclaration).import.id;
  const result = await compareDeclarationWithSaft(declaration.content, importId);
  const compared = { userId, importId, type: 'D394', filename: declaration.name };
  // As older ones, which kept no operations.
  comparisonId = await storeComparison(compared, { ...result, operations: [] });

  const program = await programOf(userId, () => base);
  key = program.key;
  const reports = await program.ask(`/api/v1/imports/${importId}/report-links`);
  // Only the path is kept, because askAmidDeletion puts the server's address in front of it.
  links.report = new URL(String(reports.body.raport_saft_pdf)).pathname;
  const audit = encodeURIComponent(await shareAuditReport(userId, importId));
  links.audit = `/api/public/verify-saft/${importId}/pdf?token=${audit}`;
  cui = (await db.get<{ cui: string }>('SELECT cui FROM imports WHERE id = ?', [importId]))?.cui ?? '';
  links.program = `/api/v1/raport-firma?cui=${cui}&an=2025&luna=8`;
});

/**
 * The reply to a question amid which the deletion of the import, or of the declaration, begins: when it first reads what
 * that holds.
 */
async function askAmidDeletion(
  what: 'import' | 'declaration',
  path: string,
  { method = 'GET', body }: Pick<RequestInit, 'method' | 'body'> = {},
) {
  // A declaration is marked in its status column and an import in its unfinished column, both with
  // the value 'deletion'. The third element names the tables whose reading counts as reading the
  // contents. The comparisons table is left out for an import, so reading a stored comparison
  // alone does not set off the mark.
  const [table, column, rows] =
    what === 'declaration'
      ? ['d394_imports', 'status', ['d394_operatiuni', 'd394_verificari']]
      : ['imports', 'unfinished', importTables.filter((name) => name !== 'declaration_comparisons')];
  const id = what === 'import' ? importId : declarationId;
  // The earlier value is remembered so that the finally block can restore exactly it, whether it
  // was null or a status.
  const before = await db.get<{ value: string | null }>(
    `SELECT ${column} AS value FROM ${table} WHERE id = ?`,
    [id],
  );
  const set = (value: string | null) => db.run(`UPDATE ${table} SET ${column} = ? WHERE id = ?`, [value, id]);
  // The word boundary keeps a table name from matching the beginning of a longer one: an
  // underscore counts as part of a word, so FROM d394_operatiuni would not match a table called
  // d394_operatiuni_x.
  const isAmid = new RegExp(`FROM (${rows.join('|')})\\b`);
  let isMarked = false;
  const spies = (['all', 'get'] as const).map((read) => {
    // The real method is taken and bound before the spy replaces it. Looked up later, it would be
    // the spy itself, and the call would never end.
    const real = db[read].bind(db);
    return vi.spyOn(db, read).mockImplementation(async (sql, values) => {
      // Where something is only counted, nothing is read yet.
      if (!isMarked && isAmid.test(sql) && !sql.includes(' OFFSET ')) {
        // Set before the await, so that a second query arriving while the mark is being written
        // does not write it again. The write goes through db.run, which is not spied on and so
        // cannot come back here.
        isMarked = true;
        await set('deletion');
      }
      // The query that set off the mark runs only after it is written, so the deletion has begun
      // before the first row of the contents is read.
      return real(sql, values) as never;
    });
  });
  try {
    // The assistant's address takes the program's key as bearer, the others the session's token.
    // The JSON type is given only for a text body: for a FormData, fetch has to write the type
    // itself, because it contains the boundary between the parts.
    const headers = {
      Authorization: `Bearer ${path === '/api/mcp' ? key : token}`,
      'X-Api-Key': key,
      Accept: 'application/json, text/event-stream',
      ...(typeof body === 'string' && { 'Content-Type': 'application/json' }),
    };
    // Reading the body belongs to the same chain, so a connection cut after the status was sent
    // ends as 'broken off' just like one that never answered.
    const reply = await fetch(base + path, { method, headers, body })
      .then(async (answer) => ({ status: answer.status, content: Buffer.from(await answer.arrayBuffer()) }))
      .catch(() => 'broken off' as const);
    // Without this a route that never reads the listed tables would go through the test with no
    // deletion having happened. The path is the message shown on failure.
    expect(isMarked, path).toBe(true);
    return reply;
  } finally {
    // The spies go first and the old value comes back even when the request or the check failed,
    // since the next test uses the same records.
    for (const spy of spies) spy.mockRestore();
    await set(before?.value ?? null);
  }
}

const sentence = 'Declarația a fost înlocuită sau ștearsă între timp';
/**
 * The content is a Buffer, so it is turned into text before comparing. Only the beginning is
 * compared, as the error goes on after the shared sentence.
 */
const refused = {
  status: 409,
  content: expect.toSatisfy((text) => String(text).startsWith(`{"error":"${sentence}`)),
};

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
  'summary',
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
  'D394 rapoarte/evolutie',
  'D394 rapoarte/pdf',
])('%s is refused', async (what) => {
  // Splits the name into a kind and a path: 'POST d390/xml' gives POST and d390/xml, 'the link
  // report' gives the link and report, and plain 'summary' has no kind.
  const [, kind, path = ''] = /^(?:(POST|D394|the link) )?(.+)$/.exec(what) ?? [];
  // Names with POST or without a kind find nothing here, and the address falls back to one below
  // the import.
  const address = {
    D394: `/api/d394/imports/${declarationId}/${path}`,
    'the link': links[path] ?? '',
  }[kind ?? ''];
  const reply = await askAmidDeletion(
    kind === 'D394' ? 'declaration' : 'import',
    address ?? `/api/imports/${importId}/${path}`,
    { method: kind === 'POST' ? kind : 'GET' },
  );
  expect(reply).toEqual(refused);
});

test.each([
  'correlatie/DECLARATION/IMPORT',
  'declaratii/comparison/COMPARISON/partners?rowIndex=0',
  'declaratii/comparison/COMPARISON/ai-mismatch',
])('%s is refused whichever side goes', async (path) => {
  const ids = { DECLARATION: declarationId, IMPORT: importId, COMPARISON: comparisonId };
  // Replaces words of three or more capitals with the ids, so the single capital in rowIndex stays
  // as it is.
  const address = path.replace(/[A-Z]{3,}/g, (name) => String(ids[name as keyof typeof ids]));
  for (const side of ['import', 'declaration'] as const) {
    // The side is part of the compared value, so a failure shows which of the two deletions was
    // not noticed.
    expect([side, await askAmidDeletion(side, `/api/${address}`)]).toEqual([side, refused]);
  }
});

test('a comparison whose import or declaration is deleted meanwhile ends with a sentence, and is not kept', async () => {
  const log = vi.spyOn(console, 'error').mockReset();
  // The upload has taken the place of what was compared.
  const earlier =
    "UPDATE declaration_comparisons SET created_at = '2020-01-01 00:00:00', results = ? WHERE id = ?";
  const row = {
    verificare: 'Livrări (L) cota 19% — Bază',
    valoare_declaratie: 5,
    diferenta: 5,
    status: 'ok',
  };
  await db.run(earlier, [JSON.stringify([row]), comparisonId]);
  const comparisons = () => db.all('SELECT id FROM declaration_comparisons');
  const before = await comparisons();

  // Handing a Blob over with a name makes it a file in the form, while the other values go in as
  // plain fields.
  const form = (field: string, { name, content }: typeof declaration, others: Record<string, string>) => {
    const body = new FormData();
    for (const [name, value] of Object.entries(others)) body.append(name, value);
    body.append(field, new Blob([content]), name);
    return body;
  };
  const balance = { name: 'solduri.csv', content: 'Cod,Denumire,Sold inițial,Sold final\n20,Unu SRL,1,2\n' };
  const again = `declaratii/comparison/${comparisonId}/again`;
  for (const [side, path, body] of [
    ['import', 'declaratii/compare', form('declarationFile', declaration, { importId: String(importId) })],
    [
      'import',
      `imports/${importId}/compare-balanta`,
      form('file', balance, { type: 'suppliers', accountId: '401' }),
    ],
    ['import', again],
    ['declaration', again],
  ] as const) {
    const reply = await askAmidDeletion(side, `/api/${path}`, { method: 'POST', body });
    const told = { status: 409, content: expect.toSatisfy((text) => String(text).includes(sentence)) };
    expect([side, path, reply]).toEqual([side, path, told]);
    // The same ids as before mean both that no new comparison was stored and that the old one is
    // still there after a failed repetition.
    expect(await comparisons()).toEqual(before);
  }
  expect(log).not.toHaveBeenCalled();
});

test.each([
  'comparatie/CUI/evolutie',
  'analiza-produse?cui=CUI',
  'statistica-ue?cui=CUI&an=2025&trim=3',
  'sinteza-firme',
  'portofoliu',
])('%s, of all periods, is read again without the one that has gone', async (path) => {
  const address = `/api/${path.replace('CUI', cui)}`;
  const reply = await askAmidDeletion('import', address);
  // askAmidDeletion has already taken its mark away, so it is set by hand here for the whole of
  // the second request. That reply is what the first one must equal byte by byte: the same
  // overview without the import.
  await db.run("UPDATE imports SET unfinished = 'deletion' WHERE id = ?", [importId]);
  const without = await fetch(base + address, { headers: { Authorization: `Bearer ${token}` } });
  await db.run('UPDATE imports SET unfinished = NULL WHERE id = ?', [importId]);
  expect(reply).toEqual({ status: 200, content: Buffer.from(await without.arrayBuffer()) });
});

test('whoever loses one period after the other is told so in the end', async () => {
  let reads = 0;
  // Asks for a different import at each reading, 1073741825, then 1073741826 and so on, none of
  // which exists. Every attempt therefore loses its source, and after the third the error is
  // passed on.
  const read = () => madeOfImports([2 ** 30 + (reads += 1)]);
  await expect(againIfReplaced(read)).rejects.toThrow(sentence);
  expect(reads).toBe(3);
});

test('so is a report of several declarations', async () => {
  const body = JSON.stringify({ ids: [declarationId] });
  const path = '/api/d394/rapoarte/multi';
  expect(await askAmidDeletion('declaration', path, { method: 'POST', body })).toEqual(refused);
  // One may have gone before its turn comes.
  const report = () => getReportDataMulti([declarationId, 2 ** 30]);
  // The first id exists and the second does not. The report must fail as a whole instead of being
  // made from the one that is left.
  await expect(withSources(() => unlessReplaced(report))).rejects.toThrow(sentence);
});

test('an AI client is told instead of getting the rest', async () => {
  const asked = { name: 'balanta_firma', arguments: { cui } };
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: asked });
  const reply = await askAmidDeletion('import', '/api/mcp', { method: 'POST', body });
  // A broken-off reply turns the left side into true, which contains no text, so the check fails
  // in that case too.
  expect(reply === 'broken off' || String(reply.content)).toContain(
    'Eroare: Declarația a fost înlocuită sau',
  );
});

test('long lists break off', async () => {
  const log = vi.spyOn(console, 'error').mockReset();
  const documente = { saft: { import_id: importId }, d394: { d394_import_id: declarationId } };
  // The job takes its owner from the import, so the same user may ask for it. Its result names
  // both the import and the declaration, which is why its report is asked for once with each of
  // them disappearing.
  await db.run(
    `INSERT INTO api_jobs (id, user_id, status, fisiere, rezultat)
     SELECT 'lot', user_id, 'finalizat', '[]', ? FROM imports WHERE id = ?`,
    [JSON.stringify([{ cui, documente }]), importId],
  );
  const lists = [
    ...['conturi', 'jurnal', 'plati', 'clienti-raport'].map(
      (list) => ['import', `imports/${importId}/${list}`] as const,
    ),
    ['import', 'v1/job/lot/raport'],
    ['declaration', 'v1/job/lot/raport'],
    ['declaration', `d394/imports/${declarationId}/operatiuni`],
  ] as const;
  for (const [what, path] of lists) {
    expect([path, await askAmidDeletion(what, `/api/${path}`)]).toEqual([path, 'broken off']);
  }
  // Seven lists are asked for, and each break leaves one line in the log, unlike the refusals
  // above, which leave none.
  expect(log).toHaveBeenCalledTimes(lists.length);
});

test('an archive names what it lacks', async () => {
  const log = vi.spyOn(console, 'error').mockReset();
  const reply = await askAmidDeletion('import', `/api/imports/${importId}/export/zip`);
  const entries: string[] = [];
  for await (const { name, content } of zipEntries(
    reply === 'broken off' ? Buffer.of() : reply.content,
    1e6,
  )) {
    entries.push(name, String(content));
  }
  // Names and contents were pushed in turn, so two elements mean a single entry: the list of
  // errors, which names the journal and the reason.
  expect(entries).toEqual(['ERORI.txt', expect.stringMatching(/Jurnal.+înlocuită sau/)]);
  expect(log).not.toHaveBeenCalled();
});
