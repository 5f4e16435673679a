import { mkdirSync, mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { UploadStarted } from '../../../contract/uploads.ts';
import type { WatchScanSummary } from '../../../contract/watchedFolder.ts';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { d300, d390, d394, pdfForm } from '../../../test/fixtures/declarations.ts';
import { fileKinds } from '../../../test/fixtures/fileKinds.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { startTestServer, type ApiReply } from '../../../test/setup/server.ts';
import { uploadsTo } from '../../../test/setup/uploads.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { generateToken } from '../../base/tokens.ts';
import { uploadAllowance } from '../../base/files/heldUploads.ts';
import { runFolderScan } from '../../services/intake/watchedFolder.ts';

/** Files that another program holds, as Windows tells it. */
const held = new Set<string>();
const isHeld = () => Promise.reject(Object.assign(new Error('resource busy or locked'), { code: 'EBUSY' }));
/** The same, from right after their first page on. */
const heldLater = new Set<string>();
vi.mock('../../services/declarations/uploaded/declarationClassifier.ts', async (original) => {
  const module =
    await original<typeof import('../../services/declarations/uploaded/declarationClassifier.ts')>();
  return {
    ...module,
    classifyDeclaration: async (path: string, name: string) => {
      if (held.has(name)) return isHeld();
      const declaration = await module.classifyDeclaration(path, name);
      return heldLater.has(name)
        ? { ...declaration, xmlContent: { [Symbol.asyncIterator]: () => ({ next: isHeld }) } }
        : declaration;
    },
  };
});

const db = getDatabase();
const march = auditFile();

let server: Awaited<ReturnType<typeof startTestServer>>;
let userId: number;
let token: string;
let folder: string;

beforeAll(async () => {
  settings.desktop = true;
  // Files that the user keeps are no uploads: they wait, and are never refused for their number.
  uploadAllowance.files = 0;
  server = await startTestServer();
});

beforeEach(async () => {
  userId = await createUser(db);
  token = generateToken({ id: userId, email: '', role: 'user' });
  folder = mkdtempSync(join(testFolder, 'dosar-'));
  await ask('PUT', 'config', { folder: ` ${folder} `, enabled: true });
});

describe('a scan of the watched folder', () => {
  it('imports an audit file with its declarations, once', async () => {
    put('d406.xml', march.xml());
    put('d300.pdf', pdfForm(d300()));
    put('d390.xml', d390({ luna: 3 }));
    put('d394.xml', d394({ luna: 4 }));
    put('notițe.xml', '<a/>');
    put('stricat.pdf', 'x');
    put('foto.jpg', 'x');
    put('în copiere.xml', march.next().xml(), 5);
    mkdirSync(join(folder, 'dosar.xml'));

    const { body } = await ask('POST', 'run');
    const ledger = await ledgerByName();
    const importId = ledger['d406.xml']?.import_id;
    expect(body).toMatchObject({
      processedCount: 1,
      pendingCount: 1,
      errorCount: 0,
      processed: [
        {
          cui: '12345674',
          denumire: expect.stringContaining('Exemplu'),
          perioada: '3/2025 - 3/2025',
          import_id: importId,
          replaced: false,
          declaratii: [
            { tip: 'D300', file: 'd300.pdf', summary: { total: 4 } },
            { tip: 'D390', file: 'd390.xml', summary: { total: 2 } },
          ],
        },
      ],
      pending: [{ tip: 'D394', cui: '12345674', perioada: '2025-04', file: 'd394.xml' }],
      copying: ['în copiere.xml'],
    });
    expect(ledger).toMatchObject({
      'd406.xml': {
        tip: 'SAF-T',
        status: 'processed',
        perioada: '2025-03',
        message: expect.stringMatching(/^\d+ erori, \d+ avertismente$/),
      },
      'd300.pdf': { status: 'processed', import_id: importId, message: 'Corelat cu SAF-T' },
      'd390.xml': { status: 'processed', import_id: importId, perioada: '2025-03' },
      'd394.xml': { status: 'pending', message: 'Lipsește declarația SAF-T (D406) pentru această perioadă' },
      'notițe.xml': { status: 'ignored', tip: null, hash: null, message: 'Fișier neidentificat' },
      'stricat.pdf': { status: 'ignored', message: 'Nu este o declarație validă' },
    });
    expect(Object.keys(ledger)).toHaveLength(6);
    expect(await db.get('SELECT status, file_path FROM imports WHERE id = ?', [importId ?? 0])).toEqual({
      status: 'verified',
      file_path: join(folder, 'd406.xml'),
    });

    const status = await ask('GET', 'status');
    expect(status.body).toMatchObject({
      folder,
      enabled: true,
      lastSummary: body,
      pending: [{ file_name: 'd394.xml' }],
    });
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 0, pendingCount: 1 });
    expect(await imports()).toBe(1);
  });

  it('names a file that may still be written, and reads it 15 s later, whatever time it bears', async () => {
    vi.useFakeTimers({ toFake: ['Date'] });
    try {
      const inAnHour = -3600;
      put('d406.xml', march.xml().slice(0, 5000), inAnHour);
      put('aprilie.xml', march.next().xml(), 5);
      const scan = (seconds: number) => {
        vi.setSystemTime(Date.now() + seconds * 1000);
        return runFolderScan(userId);
      };
      const copying = expect.arrayContaining(['aprilie.xml', 'd406.xml']);
      expect(await scan(0)).toMatchObject({ processedCount: 0, errorCount: 0, copying });
      // It grows; the other has stayed as it was.
      vi.setSystemTime(Date.now() + 14_000);
      put('d406.xml', march.xml(), inAnHour);
      expect(await scan(0)).toMatchObject({ processedCount: 1, errorCount: 0, copying: ['d406.xml'] });
      expect(await scan(14)).toMatchObject({ processedCount: 0, copying: ['d406.xml'] });
      expect(await scan(1)).toMatchObject({ processedCount: 1, copying: [] });
      expect(await scan(1)).toMatchObject({ processedCount: 0, copying: [] });
      // Nor does a time to come keep the corrected file out.
      vi.setSystemTime(Date.now() + 60_000);
      put('corectat.xml', march.xml().replace('</HeaderComment>', ' </HeaderComment>'), 20);
      expect(await scan(0)).toMatchObject({ processed: [{ replaced: true }], errorCount: 0 });
    } finally {
      vi.useRealTimers();
    }
  });

  it('imports a waiting declaration when its audit file comes', async () => {
    put('d394.xml', d394({ cui: 'RO0012345674' }));
    // Assets of the month hold no invoices.
    put('active.xml', auditFile({ header_comment: 'A' }).xml());
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 1, pendingCount: 1 });
    put('d406.xml', march.xml());
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 1, pendingCount: 0 });
    expect(await ledgerByName()).toMatchObject({ 'd394.xml': { status: 'processed' } });
  });

  it('compares a declaration that comes after its audit file was checked', async () => {
    put('d406.xml', march.xml());
    const { body } = await ask('POST', 'run');
    const { import_id } = (body as WatchScanSummary).processed[0]!;
    put('d300.xml', d300());
    put('d394.xml', d394());
    put('d390.xml', d390({ luna: 1 }));
    expect((await ask('POST', 'run')).body).toMatchObject({
      processedCount: 1,
      pendingCount: 1,
      processed: [{ import_id, declaratii: [{ tip: 'D300', summary: { total: 4 } }, { tip: 'D394' }] }],
    });
    expect(await ledgerByName()).toMatchObject({
      'd300.xml': { status: 'processed', import_id },
      'd394.xml': { status: 'processed', import_id },
      'd390.xml': { status: 'pending' },
    });
    const compared = 'SELECT declaration_type FROM declaration_comparisons WHERE import_id = ? ORDER BY id';
    expect(await db.all(compared, [import_id])).toEqual([
      { declaration_type: 'D300' },
      { declaration_type: 'D394' },
    ]);
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 0, pendingCount: 1 });
    expect(await imports()).toBe(1);
  });

  it('says what the audit file lacks beside which a declaration cannot be set, until a better one comes', async () => {
    const filed = { cui: '57120345', luna: 9, an: 2025 };
    put('d406.xml', fileKinds.withoutDocuments());
    put('d394.xml', d394(filed));
    const error = expect.stringContaining('îi lipsește secțiunea SourceDocuments');
    expect((await ask('POST', 'run')).body).toMatchObject({ errors: [{ file: 'd394.xml', error }] });
    expect((await ask('POST', 'run')).body).toMatchObject({ pendingCount: 1, errorCount: 0 });
    expect((await ask('GET', 'status')).body).toMatchObject({ pending: [], failed: [{ error }] });
    put('d406.xml', fileKinds.books());
    expect((await ask('POST', 'run')).body).toMatchObject({ processed: [{ declaratii: [{ tip: 'D394' }] }] });
    expect((await ask('GET', 'status')).body).toMatchObject({ pending: [], failed: [] });
  });

  it('lets the file that was changed last stand, in whatever order the disk names them', async () => {
    const april = march.next();
    const corrected = (file: typeof march) => file.xml().replace('</HeaderComment>', ' </HeaderComment>');
    put('a.xml', corrected(march), 100);
    put('b.xml', march.xml(), 900);
    put('c.xml', april.xml(), 900);
    put('d.xml', corrected(april), 100);
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 4 });
    const names = await db.all('SELECT filename FROM imports WHERE user_id = ? ORDER BY filename', [userId]);
    expect(names).toEqual([{ filename: 'a.xml' }, { filename: 'd.xml' }]);
  });

  it('keeps what was made from the later file when an older one comes after it', async () => {
    const old = (file: typeof march) => file.xml().replace('</HeaderComment>', ' </HeaderComment>');
    put('corectat.xml', march.xml(), 100);
    await ask('POST', 'run');
    put('vechi.xml', old(march), 900);
    // Neither is of the same books.
    put('active.xml', auditFile({ header_comment: 'A' }).xml(), 900);
    put('aprilie.xml', march.next().xml(), 900);
    put('d300.xml', d300());
    const error = expect.stringMatching(
      /^Pentru 3\/2025 s-a verificat deja corectat\.xml, modificat mai târziu\./,
    );
    const errors = [{ file: 'vechi.xml', error }];
    const { body } = await ask('POST', 'run');
    expect(body).toMatchObject({ processedCount: 3, errors });
    expect(await ledgerByName()).toMatchObject({ 'd300.xml': { status: 'processed' } });
    const names = await db.all('SELECT filename FROM imports WHERE user_id = ? ORDER BY filename', [userId]);
    expect(names.map(({ filename }) => filename)).toEqual(['active.xml', 'aprilie.xml', 'corectat.xml']);

    // Told for as long as it lies there.
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 0, errorCount: 0 });
    expect((await ask('GET', 'status')).body).toMatchObject({ failed: errors });
    rmSync(join(folder, 'vechi.xml'));
    expect((await ask('GET', 'status')).body).toMatchObject({ failed: [] });

    // Saved over the file from which the import was made, it is meant.
    put('corectat.xml', old(march), 900);
    expect((await ask('POST', 'run')).body).toMatchObject({ processed: [{ replaced: true }] });
  });

  it('compares a declaration again that another program was holding', async () => {
    put('d406.xml', march.xml());
    put('d300.xml', d300());
    put('d394.xml', d394());
    heldLater.add('d300.xml');
    expect((await ask('POST', 'run')).body).toMatchObject({
      processedCount: 1,
      errors: [{ file: 'd300.xml' }],
    });
    expect(Object.keys(await ledgerByName()).sort()).toEqual(['d394.xml', 'd406.xml']);
    // Nor is it given up when its audit file has long been checked.
    expect((await ask('POST', 'run')).body).toMatchObject({ errors: [{ file: 'd300.xml' }] });
    heldLater.clear();
    expect((await ask('POST', 'run')).body).toMatchObject({
      errorCount: 0,
      processed: [{ declaratii: [{ tip: 'D300', summary: { total: 4 } }] }],
    });
    expect(await imports()).toBe(1);
  });

  it('tries a file again that another program was holding', async () => {
    put('d406.xml', march.xml());
    held.add('d406.xml');
    const { body } = await ask('POST', 'run');
    expect(body).toMatchObject({
      errors: [{ error: 'Fișierul nu a putut fi citit. Se încearcă din nou la scanarea următoare.' }],
    });
    expect(await ledgerByName()).toEqual({});
    held.clear();
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 1, errorCount: 0 });
  });

  it('sets copies of a declaration aside', async () => {
    put('a.pdf', pdfForm(march.xml()));
    put('b.xml', march.xml());
    put('c.pdf', pdfForm(march.xml()));
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 1 });
    const copy = { status: 'ignored', message: 'Duplicat (aceeași declarație)' };
    expect(await ledgerByName()).toMatchObject({
      'a.pdf': copy,
      'b.xml': { status: 'processed' },
      'c.pdf': copy,
    });

    put('din nou.xml', march.xml());
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 0 });
    expect(await ledgerByName()).toMatchObject({
      'din nou.xml': { status: 'processed', import_id: null, message: 'Deja verificat' },
    });
  });

  it('imports a file again when its import was deleted, and not for being touched', async () => {
    const path = put('d406.xml', march.xml(), 900);
    const { body } = await ask('POST', 'run');
    const { import_id } = (body as WatchScanSummary).processed[0]!;
    put('d406.xml', march.xml(), 300);
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 0, errorCount: 0 });
    put('vechi.xml', march.xml().replace('</HeaderComment>', ' </HeaderComment>'), 600);
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 0, errorCount: 1 });

    await server.ask('DELETE', `/api/imports/${import_id}`, { token });
    put('d406.xml', march.xml(), 100);
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 1, errorCount: 0 });
    expect(await db.all('SELECT file_path FROM imports WHERE user_id = ?', [userId])).toEqual([
      { file_path: path },
    ]);
  });

  it('writes off a file that fails until it changes', async () => {
    put('d406.xml', march.xml().slice(0, -500));
    const { body } = await ask('POST', 'run');
    expect(body).toMatchObject({
      errorCount: 1,
      errors: [{ file: 'd406.xml', error: expect.stringContaining('incomplet') }],
    });
    expect(await imports()).toBe(0);
    expect((await ask('POST', 'run')).body).toMatchObject({ errorCount: 0 });
    put('d406.xml', march.xml());
    expect((await ask('POST', 'run')).body).toMatchObject({ processedCount: 1 });
  });

  it('runs once at a time: who asks meanwhile gets the same answer', async () => {
    put('d406.xml', march.xml());
    const [first, second] = await Promise.all([runFolderScan(userId), runFolderScan(userId)]);
    expect(first).toMatchObject({ processedCount: 1 });
    expect(second).toBe(first);
    expect(await imports()).toBe(1);
  });

  it('says why it does not run', async () => {
    const skipped = async (path: string) => (await ask('POST', path)).body;
    await ask('PUT', 'config', { folder, enabled: 0 });
    expect(await skipped('run?auto=1')).toEqual({ skipped: true, reason: 'disabled' });
    expect(await skipped('run')).toMatchObject({ processedCount: 0 });
    rmSync(folder, { recursive: true });
    const problem = { skipped: true, reason: 'folder_missing', folder };
    expect(await skipped('run')).toEqual(problem);
    expect((await ask('GET', 'status')).body).toMatchObject({ problem });
    writeFileSync(folder, 'x');
    expect(await skipped('run')).toMatchObject({ skipped: true, reason: 'read_error' });
    expect((await ask('PUT', 'config', { folder: 7, enabled: 'da' })).body).toEqual({
      folder: '',
      enabled: true,
    });
    expect(await skipped('run')).toEqual({ skipped: true, reason: 'no_folder' });
    expect((await ask('GET', 'config')).body).toMatchObject({ folder: '', enabled: true });
  });
});

it('exists only where the server runs on the user’s own machine', async () => {
  settings.desktop = false;
  try {
    expect(await ask('GET', 'status')).toEqual({
      status: 403,
      body: { error: 'Monitorizarea folderului este disponibilă doar în aplicația desktop.' },
    });
  } finally {
    settings.desktop = true;
  }
});

describe('an audit file imported from its own path', () => {
  const importLocal = (filePath?: unknown) =>
    server.ask('POST', '/api/import-local', { token, body: { filePath } });

  it('is read where it lies and stays there', async () => {
    const filePath = put('D406 martie.XML', march.xml());
    const { body } = await importLocal(filePath);
    const { importId } = body as UploadStarted;
    const events = await uploadsTo(server.base, token).follow(importId);
    expect(events[0]?.message).toBe('Fișier selectat cu succes');
    expect(events.at(-1)?.result).toMatchObject({
      import: { filename: 'D406 martie.XML', status: 'verified' },
    });
    expect(statSync(filePath).isFile()).toBe(true);
    expect(await db.get('SELECT file_path FROM imports WHERE id = ?', [importId])).toEqual({
      file_path: filePath,
    });
  });

  it('is refused when it cannot be one', async () => {
    const missing = { status: 400, body: { error: 'Fișierul nu a fost găsit' } };
    for (const path of [undefined, 7, join(folder, 'lipsă.xml'), folder])
      expect(await importLocal(path)).toEqual(missing);
    expect(await importLocal(put('d406.pdf', 'x'))).toEqual({
      status: 400,
      body: { error: 'Doar fișiere XML sunt acceptate' },
    });
  });
});

function ask(method: 'GET' | 'PUT' | 'POST', path: string, body?: unknown): Promise<ApiReply> {
  return server.ask(method, `/api/watch/${path}`, { token, body });
}

/** A file that has been lying in the folder for a while. */
function put(name: string, content: string | Uint8Array, seconds = 60): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  const written = Date.now() / 1000 - seconds;
  utimesSync(path, written, written);
  return path;
}

interface LedgerRow {
  file_name: string;
  import_id: number | null;
}

async function ledgerByName(): Promise<Record<string, LedgerRow>> {
  const rows = await db.all<LedgerRow>('SELECT * FROM watch_files WHERE user_id = ?', [userId]);
  return Object.fromEntries(rows.map((row) => [row.file_name, row]));
}

async function imports(): Promise<number> {
  const count = await db.get<{ n: number }>('SELECT COUNT(*) AS n FROM imports WHERE user_id = ?', [userId]);
  return count?.n ?? -1;
}
