/*
 * Puts rows and files into the state that a stop would leave, runs the recovery of the server's
 * start, and looks at what became of them. Statuses and uploads are settled by the time
 * `recoverInterruptedImports` returns, so they are checked at once. Clearing, deleting and
 * replacing go on in the background, so those results are polled for. The last test starts the
 * server itself on a taken port, to see that recovery does not run before the port is won.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { join } from 'node:path';
import { beforeAll, expect, it } from 'vitest';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { classifyDeclaration } from '../declarations/uploaded/declarationClassifier.ts';
import { recoverInterruptedImports } from './interruptedImports.ts';
import { createImport, runImport } from './uploadPipeline.ts';

const db = getDatabase();

beforeAll(async () => {
  // The tests write straight into the upload folder, which would fail if it did not exist.
  await migrate();
  mkdirSync(settings.uploadsDir, { recursive: true });
});

it('closes what a stop cut off, removes its uploads, and leaves the rest alone', async () => {
  const userId = await createUser(db);
  const upload = () => stored(join(settings.uploadsDir, `${randomUUID()}.xml`));
  // A file outside the upload folder belongs to the user, and recovery may forget or keep its path
  // but must not remove it.
  const ownFile = stored(join(testFolder, 'fișierul meu.xml'));
  // No row names this one, so it can be found only by its UUID name in the folder. `logo.png` lies
  // beside it without such a name and has to stay.
  const leftOver = upload();
  const named = stored(join(settings.uploadsDir, 'logo.png'));

  // The same status can end in two ways: "imported" with a file in the upload folder was still
  // running and becomes "error", while with the user's own file or none it stays as it is.
  // `keepsFile` is false for a null file as well, since the path expected afterwards is null
  // either way.
  const cases = [
    { status: 'processing', file: upload(), becomes: 'error', keepsFile: false },
    { status: 'processing', file: ownFile, becomes: 'error', keepsFile: true },
    { status: 'processing', file: null, becomes: 'error', keepsFile: false },
    // Cut off during its checks: only a running upload has its file in the upload folder.
    { status: 'imported', file: upload(), becomes: 'error', keepsFile: false },
    { status: 'imported', file: ownFile, becomes: 'imported', keepsFile: true },
    { status: 'imported', file: null, becomes: 'imported', keepsFile: false },
    { status: 'verified', file: ownFile, becomes: 'verified', keepsFile: true },
  ];
  await db.bulkInsert(
    'imports',
    ['user_id', 'filename', 'data_import', 'status', 'file_path'],
    cases.map(({ status, file }) => [userId, 'd406.xml', '2025-01-01', status, file]),
  );
  // One declaration for each status, each given one operation below. "error" is among them because
  // an earlier start may have marked it and been stopped before its operations went; "deletion"
  // has to vanish altogether, which leaves three rows of the four.
  await db.bulkInsert(
    'd394_imports',
    ['user_id', 'filename', 'data_import', 'status'],
    ['processing', 'verified', 'error', 'deletion'].map((status) => [
      userId,
      'd394.xml',
      '2025-01-01',
      status,
    ]),
  );
  const operations = await db.all<{ id: number }>('SELECT id FROM d394_imports ORDER BY id');
  await db.bulkInsert(
    'd394_operatiuni',
    ['import_id', 'tip'],
    operations.map(({ id }) => [id, 'L']),
  );

  await recoverInterruptedImports();

  expect(await db.all('SELECT status, file_path FROM imports ORDER BY id')).toEqual(
    cases.map(({ becomes, file, keepsFile }) => ({ status: becomes, file_path: keepsFile ? file : null })),
  );
  for (const { file, keepsFile } of cases) if (file) expect(existsSync(file)).toBe(keepsFile);
  expect(existsSync(leftOver)).toBe(false);
  expect(existsSync(named)).toBe(true);
  // Half a declaration would be compared as if it were whole.
  await expect
    .poll(() =>
      db.all(`SELECT status, (SELECT COUNT(*) FROM d394_operatiuni WHERE import_id = d394_imports.id) AS operations
        FROM d394_imports ORDER BY id`),
    )
    .toEqual([
      { status: 'error', operations: 0 },
      { status: 'verified', operations: 1 },
      { status: 'error', operations: 0 },
    ]);
});

it('finishes the replacement of an older import', async () => {
  const userId = await createUser(db);
  const file = stored(join(settings.uploadsDir, `${randomUUID()}.xml`));
  // Start and end get the same month, so each import covers a single one. `unfinished && file`
  // gives the upload only to the row that has unfinished work; for the others it yields null.
  const add = async (period_end: number, status: string, unfinished: string | null = null) => {
    const { lastInsertRowid } = await db.run(
      `INSERT INTO imports (user_id, filename, data_import, status, cui, period_start, period_start_year,
         period_end, period_end_year, unfinished, file_path)
       VALUES (?, 'd406.xml', '2025-04-01', ?, '12345674', ?, 2025, ?, 2025, ?, ?)`,
      [userId, status, period_end, period_end, unfinished, unfinished && file],
    );
    return lastInsertRowid;
  };
  const february = await add(2, 'verified');
  // Two of the same month with no work left open: recovery must not take them for a replacement to
  // be finished.
  const januaryTwice = [await add(1, 'verified'), await add(1, 'verified')];
  await add(3, 'verified');
  await add(3, 'error');
  // "verified" together with "run" means that the checks ended but the older imports were not yet
  // cleared away. Recovery then finishes the replacement instead of emptying this import, and both
  // older ones of March go, the verified and the failed.
  const march = await add(3, 'verified', 'run');

  await recoverInterruptedImports();

  await expect
    .poll(() => db.all('SELECT id, file_path FROM imports WHERE user_id = ? ORDER BY id', [userId]))
    .toEqual([
      { id: february, file_path: null },
      ...januaryTwice.map((id) => ({ id, file_path: null })),
      { id: march, file_path: null },
    ]);
});

it('finishes deletions and clears what was half read, down to its name', async () => {
  const { importId, userId } = await importFixture(db, auditFile());
  const { importId: deleted } = await importFixture(db, auditFile().next(), { userId });
  // The fixture's rows are all there, so this import looks like one stopped in the middle of its
  // run, and the next one like a deletion stopped after its mark.
  await db.run("UPDATE imports SET unfinished = 'run', status = 'processing' WHERE id = ?", [importId]);
  await db.run("UPDATE imports SET unfinished = 'deletion', status = 'error' WHERE id = ?", [deleted]);

  await recoverInterruptedImports();

  const left = () => db.all('SELECT id, unfinished FROM imports WHERE user_id = ?', [userId]);
  // `unfinished` is reset after the rows are removed, so once this holds, the checks below need no
  // polling.
  await expect.poll(left).toEqual([{ id: importId, unfinished: null }]);
  expect(await db.get('SELECT * FROM imports WHERE id = ?', [importId])).toMatchObject({
    status: 'error',
    cui: '12345674',
    period_end: 3,
    total_journal_entries: 0,
    total_invoices: 0,
    risk_score: null,
  });
  // Asked without an import id, so it covers the emptied import and the deleted one alike.
  expect(await db.all('SELECT id FROM conturi')).toEqual([]);
});

it('knows whose file it was when a stop came before its header was read: sent again, it clears the rest away', async () => {
  const userId = await createUser(db);
  const file = join(testFolder, 'martie.xml');
  writeFileSync(file, auditFile().xml());
  const head = await classifyDeclaration(file, 'martie.xml');
  // Created but not run: company and period can come only from `head`, as the importer has not
  // opened the file.
  const { importId } = await createImport(userId, 'martie.xml', file, [], head);

  await recoverInterruptedImports();

  const row = () =>
    db.get(
      `SELECT status, unfinished, cui, company_name, perioada, period_start, period_start_year, period_end,
         period_end_year FROM imports WHERE id = ?`,
      [importId],
    );
  await expect.poll(row).toMatchObject({ status: 'error', unfinished: null });
  // What remains in `known` is company and period, to be compared with what the full import reads.
  const { status, unfinished, ...known } = (await row()) ?? {};
  const again = await createImport(userId, 'martie.xml', file, [], head);
  const { import: whole, replaced } = await runImport(again, {
    onProgress: () => undefined,
    imported: '',
    verifying: '',
  });
  expect(replaced).toBe(true);
  expect(await row()).toBeNull();
  // The importer reads the same from the whole header.
  expect(whole).toMatchObject(known);
  // Without this, nulls on both sides would pass as a match above.
  expect(Object.values(known)).not.toContain(null);
});

it('touches nothing while another server is at work', async () => {
  const file = stored(join(settings.uploadsDir, `${randomUUID()}.xml`));
  // No status is given: the column's default is "processing", which recovery would turn into
  // "error".
  const { lastInsertRowid: id } = await db.run(
    "INSERT INTO imports (user_id, filename, data_import, file_path) VALUES (?, 'd406.xml', '2025-01-01', ?)",
    [await createUser(db), file],
  );
  // Port 0 lets the system choose a free port, which this listener then holds against the server
  // under test.
  const other = createServer().listen(0);
  await once(other, 'listening');
  const { port } = settings;
  settings.port = String((other.address() as AddressInfo).port);
  try {
    const { startServer } = await import('../../index.ts');
    await expect(startServer()).rejects.toThrow('EADDRINUSE');
  } finally {
    // The settings are shared by the whole process, so the port is put back even when the
    // expectation fails.
    settings.port = port;
    other.close();
  }
  expect(await db.get('SELECT status FROM imports WHERE id = ?', [id])).toEqual({ status: 'processing' });
  expect(existsSync(file)).toBe(true);
});

/**
 * Gives the path back so that a file can be created right where a case names it. The content does
 * not matter, as recovery removes such files without reading them.
 */
function stored(path: string): string {
  writeFileSync(path, 'x');
  return path;
}
