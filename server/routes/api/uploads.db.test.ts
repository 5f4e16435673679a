/*
 * Drives the upload routes over HTTP and compares the events a run sends with the rows and files
 * it leaves. An upload is answered with an `importId`; following that id yields the events, and
 * the last one carries the result that `resultOf` takes out. The server runs in the test's own
 * process, which is why spies, fake timers and changed limits reach it. Helpers at the end stop a
 * run at a chosen point: `takePlaces` before it is imported, `holdNextVerification` within its
 * checks. Limits, table names and the run order are shared by the tests, so whoever changes them
 * puts them back.
 */
import { once } from 'node:events';
import { readdirSync, writeFileSync } from 'node:fs';
import { request, type IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { syncBuiltinESMExports } from 'node:module';
import v8 from 'node:v8';
import { runInNewContext } from 'node:vm';
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ComparisonSummary } from '../../../contract/comparisons.ts';
import type { ProgressEvent, UploadResult, UploadStarted } from '../../../contract/uploads.ts';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { d300, d390, d394, pdfForm } from '../../../test/fixtures/declarations.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { uploadsTo, type UploadedFile } from '../../../test/setup/uploads.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { importPlaces } from '../../base/work/places.ts';
import { runOrder } from '../../services/corelatii/runOrder.ts';
import * as comparisons from '../../services/declarations/compared/storedComparisons.ts';
import { deleteImport } from '../../services/intake/importDeletion.ts';
import { generateToken } from '../../base/tokens.ts';
import { uploadAllowance } from '../../base/files/heldUploads.ts';
import { progressEmitters } from '../../services/intake/progress.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { mostListed } from '../../services/intake/saftImporter/longLists.ts';
import { createImport, runImport } from '../../services/intake/uploadPipeline.ts';

const db = getDatabase();
const company_name = 'Exemplu & Fiii SRL';
/**
 * Built once and sent by many tests. Sending it a second time for the same user counts as a newer
 * file of the same company and period.
 */
const march = { name: 'd406.xml', content: auditFile({ company_name }).xml() };

let base: string;
let userId: number;
let uploads: ReturnType<typeof uploadsTo>;

beforeAll(async () => {
  ({ base } = await startTestServer());
});

/** Every test has a user of its own. */
beforeEach(async () => {
  userId = await createUser(db);
  uploads = uploadsFor(userId);
});

describe('one audit file', () => {
  it('is stored, read and checked step by step, and its upload goes', async () => {
    // The name has an ampersand, a dash, Romanian letters and an extension in capitals. It has to
    // come back unchanged as the import's `filename`, and the capitals must not get it refused.
    const file = { ...march, name: 'Exemplu & Fiii – martie ăîșț.XML' };
    const { status, body } = await uploads.send('/api/upload', 'saftFile', file);
    expect(status).toBe(200);
    const { importId } = body as UploadStarted;
    const events = await uploads.follow(importId);

    const steps = events.map(({ step }) => step);
    expect(steps.slice(0, 4)).toEqual(['upload_done', 'parse_xml', 'import_accounts', 'import_suppliers']);
    // The slice ends before `verify_journal`, so it shows that no other step comes between the
    // last import step and the first two of the checks.
    expect(steps.slice(steps.indexOf('import_payments'), steps.indexOf('verify_journal'))).toEqual([
      'import_payments',
      'import_done',
      'verify_start',
      'verify_balance',
    ]);
    expect(events[0]?.message).toBe('Fișier încărcat cu succes');
    expect(events.at(-1)).toMatchObject({ step: 'done', message: 'Procesare completă!' });
    const result = resultOf(events.at(-1));
    expect(result).toMatchObject({
      success: true,
      replaced: false,
      stats: { totalInvoices: 4, totalPayments: 2 },
      import: { id: importId, filename: file.name, company_name, status: 'verified', period_end: 3 },
    });
    expect(result).not.toHaveProperty('declaratii');
    const stored = await db.all<{ status: string }>('SELECT status FROM verificari WHERE import_id = ?', [
      importId,
    ]);
    // Counted from the stored rows and not written out as numbers, so the test holds when a check
    // is added and fails when the summary and the table differ.
    const count = (wanted: string) => stored.filter((one) => one.status === wanted).length;
    expect(result.verificari).toEqual({
      total: stored.length,
      erori: count('eroare'),
      avertismente: count('avertisment'),
      ok: count('ok'),
    });

    expect(await db.get('SELECT file_path FROM imports WHERE id = ?', [importId])).toEqual({
      file_path: null,
    });
    expect(storedUploads()).toEqual([]);
    const list = await fetch(`${base}/api/imports`, { headers: authorized(userId) });
    expect(await list.json()).toMatchObject([{ id: importId, status: 'verified' }]);
    // Polled because the entry may be written after the stream has sent its last event.
    await expect
      .poll(() => db.all('SELECT action, entity_id FROM audit_log WHERE user_id = ?', [userId]))
      .toEqual([{ action: 'upload_saft', entity_id: importId }]);
  });

  it('is followed by its owner alone, from the first event on, until shortly after its end', async () => {
    const { body } = await uploads.send('/api/upload', 'saftFile', march);
    const { importId } = body as UploadStarted;
    const finished = [{ step: 'done', message: 'Deja finalizat' }];
    const stranger = uploadsFor(await createUser(db));
    // To a stranger a running import looks the same as one finished long ago, so the reply does
    // not give away that it exists.
    expect(await stranger.follow(importId)).toEqual(finished);

    const [first, second] = await Promise.all([uploads.follow(importId), uploads.follow(importId)]);
    expect(second).toEqual(first);
    // The run has ended by now, yet a late follower gets the whole list again from the first
    // event, because the events are kept for a few seconds.
    expect(await uploads.follow(importId)).toEqual(first);
    // Real time, not a fake clock: a little over five seconds, after which the kept events are
    // gone and the owner too gets the single closing event. The test needs a timeout longer than
    // this.
    await new Promise((resolve) => setTimeout(resolve, 5100));
    expect(await uploads.follow(importId)).toEqual(finished);
  });

  it('waits for its turn when both places are taken, and says so', async () => {
    const release = takePlaces();
    const events: string[] = [];
    const { body } = await uploads.send('/api/upload', 'saftFile', march);
    const end = uploads.follow((body as UploadStarted).importId, ({ step, message }) => {
      events.push(message);
      // The second event is the notice about the queue. Freeing the places only then proves that
      // it was sent while the file waited, and the third event proves that reading began straight
      // afterwards.
      if (events.length === 2) release();
      if (events.length === 3) expect(step).toBe('parse_xml');
    });
    expect((await end).at(-1)?.step).toBe('done');
    expect(events.slice(0, 2)).toEqual([
      'Fișier încărcat cu succes',
      'Fișier încărcat cu succes. În așteptare, locul 1 la rând.',
    ]);
  });

  it('comes before the rest of what somebody else has sent', async () => {
    const release = takePlaces();
    const stranger = uploadsFor(await createUser(db));
    const sent: number[] = [];
    // The stranger's three files come first and the user's own is sent last. Served strictly by
    // arrival it would stand fourth; with the users taking turns it stands second, behind one file
    // of the stranger.
    for (const one of [stranger, stranger, stranger, uploads]) {
      const { body } = await one.send('/api/upload', 'saftFile', march);
      sent.push((body as UploadStarted).importId);
    }
    // Whose file it is can be seen from the start.
    expect(await db.get('SELECT cui, period_end FROM imports WHERE id = ?', [sent[3] ?? 0])).toEqual({
      cui: '12345674',
      period_end: 3,
    });
    // Read from the emitter's kept events, since following the stream would wait for an end that
    // cannot come while both places are held.
    const waits = progressEmitters.get(sent[3] ?? 0)?.events.at(-1)?.message;
    expect(waits).toBe('Fișier încărcat cu succes. În așteptare, locul 2 la rând.');
    release();
    // Waits for the stranger's last file as well as the user's own, so that these runs do not go
    // on into the next test.
    await Promise.all([stranger.follow(sent[2] ?? 0), uploads.follow(sent[3] ?? 0)]);
  });

  it('is refused while too many of the same user are there, before it is stored', async () => {
    const release = takePlaces();
    const { files, bytes } = uploadAllowance;
    // The allowance is an object shared with the server, so changing its fields takes effect at
    // the next request. With one file permitted, the waiting upload uses up what the user has.
    uploadAllowance.files = 1;
    const { body } = await uploads.send('/api/upload', 'saftFile', march);
    const refused = {
      status: 429,
      body: { error: expect.stringContaining('Puteți avea în lucru cel mult 1 de fișiere, de 20 GB') },
    };
    expect(await uploads.send('/api/upload', 'saftFile', march)).toEqual(refused);
    // One file, the waiting one: the refused upload has left nothing in the folder.
    expect(storedUploads()).toHaveLength(1);
    const stranger = uploadsFor(await createUser(db));
    expect((await stranger.send('/api/classify-file', 'file', march)).status).toBe(200);
    // Now the size is what refuses. The stranger has nothing in progress, but the file alone is
    // longer than 1000 bytes.
    uploadAllowance.bytes = 1000;
    expect((await stranger.send('/api/classify-file', 'file', march)).status).toBe(429);
    // The limit of one file stays until the end of the test. The last request can then pass only
    // if the finished run has given back its share.
    Object.assign(uploadAllowance, { files: 1, bytes });

    release();
    const events = await uploads.follow((body as UploadStarted).importId);
    // The events go to the browser and must not show where the server keeps its uploads.
    expect(JSON.stringify(events)).not.toContain(settings.uploadsDir);
    expect((await uploads.send('/api/classify-file', 'file', march)).status).toBe(200);
    uploadAllowance.files = files;
  });

  it('is refused when it lists too much, by itself or with the other segments of its period', async () => {
    const usual = { ...mostListed };
    const send = async (segment_index: number, ...accounts: string[]) => {
      const file = auditFile({ company_name, segment_index, total_segments: 3 });
      for (const account of accounts) file.account(account);
      return uploads.run('/api/upload', 'saftFile', { name: 'd406.xml', content: file.xml() });
    };
    // The limit is set to exactly what segment 1 lists. Segment 2 lists the same accounts and
    // fits; segment 3 brings 4282 as one account more and goes beyond it.
    mostListed.inPeriod = resultOf(await send(1)).stats.totalAccounts;
    // What each segment lists again counts once, and what one listed that is replaced does not count.
    expect([await send(2), await send(1)]).toMatchObject([{ step: 'done' }, { step: 'done' }]);
    expect(await send(3, '4282')).toMatchObject({
      message: expect.stringMatching(/^Segmentele/),
      refused: true,
    });
    // The limit for a single file is tried with a segment 3 that has no extra account, so the
    // message changes from the one about segments to the one about the file.
    mostListed.inFile = 9;
    expect(await send(3)).toMatchObject({ message: expect.stringMatching(/^Fișierul are peste 9 conturi/) });
    // Segments 1 and 2 remain. Segment 1 was sent twice, but its second import took the place of
    // the first, and both attempts at segment 3 were refused.
    expect(await importsOf(userId)).toHaveLength(2);
    Object.assign(mostListed, usual);
  });

  it('keeps a silent stream alive, and says when the import was deleted meanwhile', async () => {
    const release = takePlaces();
    const { body } = await uploads.send('/api/upload', 'saftFile', march);
    const { importId } = body as UploadStarted;
    // Has to come before the stream is opened, because the server sets its interval at that
    // moment. Only `setInterval` is faked, so the network and the other timers go on in real time.
    vi.useFakeTimers({ toFake: ['setInterval'] });
    try {
      const stream = await fetch(`${base}/api/upload/progress/${importId}`, { headers: authorized(userId) });
      expect(stream.headers.get('content-type')).toBe('text/event-stream');
      expect(stream.headers.get('cache-control')).toBe('no-store');
      vi.advanceTimersByTime(30_000);
      await db.run('DELETE FROM imports WHERE id = ?', [importId]);
      // The row is deleted while the import still waits for a place. Once released, the run finds
      // it gone and ends the stream with an error, which lets `stream.text()` return.
      release();
      const text = await stream.text();
      // Thirty seconds of the fake clock give two heartbeats. They are comment lines of the event
      // stream, starting with a colon, so a client does not take them for events.
      expect(text.match(/^: heartbeat$/gm)).toHaveLength(2);
      expect(text).toContain('"step":"error","message":"Importul a fost șters în timpul procesării"');
    } finally {
      vi.useRealTimers();
    }
  });

  it.each([
    ['an empty file', 'd406.xml', '', 'Fișierul nu conține un element AuditFile valid'],
    ['a file of another kind', 'd300.xml', d300(), 'Fișierul nu conține un element AuditFile valid'],
    ['a cut-off file', 'd406.xml', march.content.slice(0, -2000), expect.stringContaining('incomplet')],
    ['a PDF without an attachment', 'd406.pdf', pdfForm(), 'PDF-ul nu conține fișiere atașate (XML)'],
    ['a million nested elements', 'd406.xml', `<AuditFile>${'<a>'.repeat(1_000_000)}`, expect.any(String)],
  ])('that is %s answers why and leaves nothing behind', async (_case, name, content, message) => {
    // A good import comes first, so that the test can tell cleaning up after the refused file from
    // deleting too much.
    const kept = resultOf(await uploads.run('/api/upload', 'saftFile', march)).import.id;
    const log = vi.spyOn(console, 'error').mockReset();
    expect(await uploads.run('/api/upload', 'saftFile', { name, content })).toEqual({
      step: 'error',
      message,
      refused: true,
    });
    // A file that cannot be read is the sender's matter: it is answered as `refused` and does not
    // appear in the server's error log.
    expect(log).not.toHaveBeenCalled();
    log.mockRestore();
    expect(await importsOf(userId)).toEqual([kept]);
    expect(await rowsOfOtherImports(kept)).toBe(0);
    expect(storedUploads()).toEqual([]);
  });
});

it('an upload whose sender leaves goes without a word', async () => {
  const log = vi.spyOn(console, 'error').mockReset();
  // Written with Node's own `request`, as the body has to stop halfway: the part is opened, one
  // megabyte follows, and the closing boundary does not come.
  const upload = request(`${base}/api/upload`, {
    method: 'POST',
    headers: { ...authorized(userId), 'Content-Type': 'multipart/form-data; boundary=x' },
  });
  // Destroying the request makes it emit an error, and an error event without a listener would end
  // the test run.
  upload.on('error', () => undefined);
  upload.write('--x\r\nContent-Disposition: form-data; name="saftFile"; filename="d406.xml"\r\n\r\n');
  upload.write(Buffer.alloc(1024 ** 2));
  // Waits until the file is in the folder, so that the connection breaks during the storing and
  // not before it. The second poll then sees the file removed.
  await expect.poll(storedUploads).toHaveLength(1);
  upload.destroy();
  await expect.poll(storedUploads).toEqual([]);
  expect((await uploads.send('/api/upload', 'saftFile', { name: 'a.txt', content: '' })).status).toBe(400);
  expect(log).not.toHaveBeenCalled();
  log.mockRestore();
});

describe('a newer file of the same company and period', () => {
  it('replaces the older one, and that one only', async () => {
    const upload = async (file: UploadedFile = march) =>
      resultOf(await uploads.run('/api/upload', 'saftFile', file));
    // April differs from March in its period alone as far as replacing goes, so it has to be still
    // there after March has been sent twice.
    const april = await upload({ name: 'aprilie.xml', content: auditFile().next().xml() });
    const older = await upload();
    // The same audit file, now attached to a PDF. What counts is the content and not the name or
    // the wrapping, so it replaces the XML.
    const newer = await upload({ name: 'd406.pdf', content: pdfForm(march.content) });
    expect([older.replaced, newer.replaced]).toEqual([false, true]);
    expect(await importsOf(userId)).toEqual([april.import.id, newer.import.id]);
  });

  it.each<[string, string | RegExp, string, replaced: boolean]>([
    ['writes the code with RO replaces it', '<RegistrationNumber>', '<RegistrationNumber>RO', true],
    [
      'holds stocks or assets and no journal replaces nothing',
      /<GeneralLedgerEntries>[^]*<\/GeneralLedgerEntries>/,
      '<GeneralLedgerEntries/>',
      false,
    ],
    ['does not say which segment it is replaces it', '<SegmentIndex>1</SegmentIndex>', '', true],
    ['has another comment replaces it', '<HeaderComment>L', '<HeaderComment>Rectificativă', true],
    ['is another segment replaces nothing', '<SegmentIndex>1', '<SegmentIndex>2', false],
    ['is of another kind replaces nothing', '<HeaderComment>L', '<HeaderComment>A', false],
  ])('that %s', async (_what, part, instead, replaced) => {
    await uploads.run('/api/upload', 'saftFile', march);
    // A string pattern changes the first occurrence only, which keeps the file the same but for
    // one thing. Comments that start with L and A are two kinds, whereas any other text, as in
    // `Rectificativă`, does not set the file apart.
    const file = { name: 'x.xml', content: march.content.replace(part, instead) };
    expect(resultOf(await uploads.run('/api/upload', 'saftFile', file)).replaced).toBe(replaced);
    // One import is left when the older one was replaced, and two when both stay side by side.
    expect(await importsOf(userId)).toHaveLength(replaced ? 1 : 2);
  });

  it('replaces one that was stored before segments were', async () => {
    await uploads.run('/api/upload', 'saftFile', march);
    // Empties the columns that tell segments apart, as in rows stored without them. Missing values
    // have to match a file that does state its segment, or such imports would stay as duplicates.
    await db.run('UPDATE imports SET header_comment = NULL, segment_index = NULL, total_segments = NULL');
    expect(resultOf(await uploads.run('/api/upload', 'saftFile', march)).replaced).toBe(true);
  });

  it.each([
    ['no dates', /<Selection(Start|End)Date>.*?<.*?>/g, ''],
    ['dates whose month cannot be told', /(\d+)-(\d+)-(\d+)(?=<\/Selection)/g, '$1/$2/$3'],
  ])('replaces nothing when it has %s', async (_what, dates, instead) => {
    // One pattern removes the date elements; the other turns a date such as 2025-03-31 into
    // 2025/03/31, and only in front of a closing `Selection` tag. The file can still be imported,
    // but without a known period nothing can count as older.
    const file = { name: 'x.xml', content: march.content.replace(dates, instead) };
    await uploads.run('/api/upload', 'saftFile', file);
    expect(resultOf(await uploads.run('/api/upload', 'saftFile', file)).replaced).toBe(false);
  });

  it('is compared with the declarations of the older one', async () => {
    const comparisonsOf = async (importId: number) => {
      const reply = await fetch(`${base}/api/declaratii/comparisons/${importId}`, {
        headers: authorized(userId),
      });
      const all = (await reply.json()) as ComparisonSummary[];
      return all.map((one) => [one.declaration_type, one.error_count, one.of_earlier_file]);
    };
    const wrong = auditFile({ company_name });
    // A sale of 700 that the declarations do not contain. It makes the first import disagree with
    // D394 and D300, and without it the corrected file agrees with both.
    wrong.sale({ customer: 'Atelier Nord SRL', lines: [{ account_id: '707', amount: 700 }] });
    const declared = [
      { name: 'd300.xml', content: d300() },
      {
        name: 'd394.xml',
        content: d394({
          operations: [
            { baza: 5000, tva: 950 },
            { tip: 'A', baza: 1500, tva: 285 },
          ],
        }),
      },
      { name: 'd390.xml', content: d390() },
    ];
    const saft = { name: 'd406.xml', content: wrong.xml() };
    const first = resultOf(await uploads.run('/api/upload-multi', 'files', saft, ...declared)).import;
    expect(await comparisonsOf(first.id)).toEqual([
      ['D390', 1, false],
      ['D394', 2, false],
      ['D300', 2, false],
    ]);
    const errorsOf = (id: number) =>
      db.get('SELECT comparison_errors AS errors FROM imports WHERE id = ?', [id]);
    // The sum of the three comparisons, 1 + 2 + 2, is kept with the import itself.
    expect(await errorsOf(first.id)).toEqual({ errors: 5 });

    // Older comparisons kept nothing of what they had compared.
    await db.run("DELETE FROM d394_imports WHERE tip_declaratie = 'D390' AND user_id = ?", [userId]);
    await db.run('DELETE FROM compared_operations');
    const corrected = resultOf(await uploads.run('/api/upload', 'saftFile', march)).import;
    const again = await comparisonsOf(corrected.id);
    expect(again.sort()).toEqual([
      ['D300', 0, false],
      ['D390', 1, true],
      ['D394', 0, false],
    ]);
    expect(await errorsOf(corrected.id)).toEqual({ errors: 1 });

    // Sending the declaration by hand gives a result for the present file. It takes the place of
    // the one carried over, so the mark goes and there are still three comparisons.
    const form = new FormData();
    form.append('importId', String(corrected.id));
    form.append('declarationFile', new Blob([d390()]), 'd390.xml');
    const request = { method: 'POST', headers: authorized(userId), body: form };
    await fetch(`${base}/api/declaratii/compare`, request);
    expect((await comparisonsOf(corrected.id))[0]).toEqual(['D390', 1, false]);
    expect(await comparisonsOf(corrected.id)).toHaveLength(3);

    // What comes along is compared once.
    const last = resultOf(await uploads.run('/api/upload-multi', 'files', march, declared[0]!, declared[2]!));
    expect((await comparisonsOf(last.import.id)).sort()).toEqual([
      ['D300', 0, false],
      ['D390', 1, false],
      ['D394', 0, false],
    ]);
  });

  it('is compared with the declarations beside which the older one could not be set', async () => {
    const errorsOf = async ({ id }: { id: number }) => [
      (
        await db.get<{ errors: number | null }>(
          'SELECT comparison_errors AS errors FROM imports WHERE id = ?',
          [id],
        )
      )?.errors,
      ...(await comparisons.comparisonsOf(id)).map((one) => [
        one.declaration_type,
        one.error_count,
        one._error,
      ]),
    ];
    // One segment of two holds part of the books, so comparing it would report differences that
    // are none. The comparison is stored with a reason and no figures.
    const segment = auditFile({ company_name, segment_index: 1, total_segments: 2 });
    const files = [
      { name: 'd406.xml', content: segment.xml() },
      { name: 'd300.xml', content: d300({ root: { R9_1: 4000 } }) },
      { name: 'd394.xml', content: d394() },
    ];
    const first = resultOf(await uploads.run('/api/upload-multi', 'files', ...files)).import;
    const lack = expect.stringContaining('Fișierul este segmentul 1 din 2');
    // No all-clear: nothing was compared.
    expect(await errorsOf(first)).toEqual([null, ['D394', 0, lack], ['D300', 0, lack]]);
    const whole = resultOf(await uploads.run('/api/upload', 'saftFile', march)).import;
    // The whole file can be compared, so the declarations kept from the first upload get real
    // figures now, without being sent again: 4 + 1 = 5.
    expect(await errorsOf(whole)).toEqual([5, ['D394', 4, undefined], ['D300', 1, undefined]]);
  });

  it('leaves the older one alone when its checks fail', async () => {
    const older = resultOf(await uploads.run('/api/upload', 'saftFile', march)).import.id;
    // Renaming a table makes the run fail with a real database error after the older import is
    // already there. The name is put back in `finally`, as the other tests use the same database.
    await db.exec('ALTER TABLE setari RENAME TO setari_away');
    try {
      expect((await uploads.run('/api/upload', 'saftFile', march)).step).toBe('error');
    } finally {
      await db.exec('ALTER TABLE setari_away RENAME TO setari');
    }
    expect(await importsOf(userId)).toEqual([older]);
    expect(await db.get('SELECT status FROM imports WHERE id = ?', [older])).toEqual({ status: 'verified' });
  });

  it('leaves the older one alone when memory runs short, also while a declaration is compared', async () => {
    const upload = () =>
      uploads.run('/api/upload-multi', 'files', march, { name: 'd300.xml', content: d300() });
    const older = resultOf(await upload()).import.id;
    // Replaces the storing of one comparison, so the memory runs short after the file has been
    // read, at the last stage before the older import would be replaced.
    const storing = vi.spyOn(comparisons, 'storeComparison').mockImplementationOnce(runOutOfMemory);
    expect(await upload()).toMatchObject({ step: 'error', message: expect.stringContaining('memorie') });
    storing.mockRestore();
    expect(await importsOf(userId)).toEqual([older]);
    expect(await comparisons.comparisonsOf(older)).toHaveLength(1);
  });

  it('waits for the older one’s own run to end, and leaves its place to others meanwhile', async () => {
    const upload = (content: string) =>
      uploads.run('/api/upload', 'saftFile', { name: 'd406.xml', content }).then(resultOf);
    // The older run stands still within its checks and holds one of the two places. The newer one
    // has to wait for its end; if it kept the second place meanwhile, April could not start.
    const { reached, release } = holdNextVerification();
    const older = upload(march.content);
    await reached;
    const newer = upload(march.content);
    await expect.poll(() => importsOf(userId)).toHaveLength(2);
    // Comes to an end only if the newer one has left its place.
    const april = await upload(auditFile().next().xml());
    expect(await importsOf(userId)).toHaveLength(3);

    release();
    // The older run ends as a success of its own before it is replaced, so whoever follows it gets
    // a proper result and no error.
    expect(await older).toMatchObject({ replaced: false, import: { status: 'verified' } });
    expect(await newer).toMatchObject({ replaced: true });
    expect(await importsOf(userId)).toEqual([(await newer).import.id, april.import.id]);
  });

  it('goes later when the database was away at its failure', async () => {
    const { reached, release } = holdNextVerification();
    const failed = uploads.run('/api/upload', 'saftFile', march);
    await reached;
    // With the table away the run fails, and so does the removal of its own half-finished import.
    // A later attempt is all that can clear it.
    await db.exec('ALTER TABLE imports RENAME TO imports_away');
    // Set before the release, so that the timer for the later attempt is a fake one. The table has
    // to be back before the clock moves on by a minute, or that attempt would fail too.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    try {
      release();
      expect((await failed).step).toBe('error');
      await db.exec('ALTER TABLE imports_away RENAME TO imports');
      expect(await importsOf(userId)).toHaveLength(1);
      vi.advanceTimersByTime(60_000);
    } finally {
      vi.useRealTimers();
    }
    await expect.poll(() => importsOf(userId)).toEqual([]);
  });

  it('takes away what a failure has left unfinished, and the finished one before it', async () => {
    await uploads.run('/api/upload', 'saftFile', march);
    const { reached, release } = holdNextVerification();
    const failed = uploads.run('/api/upload', 'saftFile', march);
    await reached;
    await db.exec('ALTER TABLE imports RENAME TO imports_away');
    release();
    expect((await failed).step).toBe('error');
    await db.exec('ALTER TABLE imports_away RENAME TO imports');
    // The finished import and the failed one are both there. No clock is moved here, so it is left
    // to the next upload to take away the two of them.
    expect(await importsOf(userId)).toHaveLength(2);

    const { replaced, import: stored } = resultOf(await uploads.run('/api/upload', 'saftFile', march));
    expect([replaced, await importsOf(userId)]).toEqual([true, [stored.id]]);
  });

  it('finishes the older one’s removal when the database is there again', async () => {
    const older = resultOf(await uploads.run('/api/upload', 'saftFile', march)).import.id;
    // Taken before the spy is set. Read from `db` inside the mock, it would be the mock itself and
    // call itself without end.
    const { run } = db;
    const broken = vi.spyOn(db, 'run').mockImplementation((sql, parameters) => {
      // Fails just the deletion of an import's data and lets other statements through, so the
      // newer file is stored in full while the older one cannot be removed.
      if (sql.startsWith('DELETE FROM suppliers')) throw new Error('away');
      return run(sql, parameters);
    });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    try {
      const newer = resultOf(await uploads.run('/api/upload', 'saftFile', march)).import.id;
      // Both rows exist, but the older import is already treated as gone: the list leaves it out
      // and its accounts answer 404. The user does not see that the removal is still due.
      expect(await importsOf(userId)).toEqual([older, newer]);
      const list = await fetch(`${base}/api/imports`, { headers: authorized(userId) });
      expect(await list.json()).toMatchObject([{ id: newer }]);
      const gone = await fetch(`${base}/api/imports/${older}/conturi`, { headers: authorized(userId) });
      expect(gone.status).toBe(404);
      broken.mockRestore();
      vi.advanceTimersByTime(60_000);
      await expect.poll(() => importsOf(userId)).toEqual([newer]);
    } finally {
      broken.mockRestore();
      vi.useRealTimers();
    }
  });

  it('cannot be deleted while it takes the older one’s place, and can afterwards', async () => {
    await uploads.run('/api/upload', 'saftFile', march);
    const remove = async (id: number) => {
      const reply = await fetch(`${base}/api/imports/${id}`, {
        method: 'DELETE',
        headers: authorized(userId),
      });
      return [reply.status, await reply.json()];
    };
    const { run } = db;
    let early: unknown;
    let newer = 0;
    const watched = vi.spyOn(db, 'run').mockImplementation(async (sql, parameters) => {
      // Deleting suppliers belongs to the removal of the older import, so this is the moment at
      // which the newer one takes its place. `??=` keeps the first reply, and no further attempt
      // is made once there is one.
      if (sql.startsWith('DELETE FROM suppliers')) early ??= await remove(newer);
      return run(sql, parameters);
    });
    try {
      const { body } = await uploads.send('/api/upload', 'saftFile', march);
      newer = (body as UploadStarted).importId;
      expect((await uploads.follow(newer)).at(-1)?.step).toBe('done');
    } finally {
      watched.mockRestore();
    }
    expect(early).toEqual([409, { error: 'Importul tocmai se încheie; încercați din nou.' }]);
    expect(await importsOf(userId)).toEqual([newer]);
    // The same request succeeds once the run has ended, so the 409 was a matter of the moment and
    // the import is not locked for good.
    expect(await remove(newer)).toEqual([200, { success: true }]);
  });

  it('replaces nothing when it is deleted during its checks, and the log says nothing', async () => {
    const log = vi.spyOn(console, 'error').mockReset();
    const older = resultOf(await uploads.run('/api/upload', 'saftFile', march)).import.id;
    const { reached, release } = holdNextVerification();
    const { body } = await uploads.send('/api/upload', 'saftFile', march);
    const { importId } = body as UploadStarted;
    const end = uploads.follow(importId);
    await reached;
    // Started while the checks are held and awaited after the release. If the release came first,
    // the run could finish and replace the older import before the deletion began.
    const deletion = deleteImport(importId);
    release();
    await deletion;
    expect((await end).at(-1)).toEqual({
      step: 'error',
      message: 'Importul a fost șters în timpul procesării',
      refused: true,
    });
    expect(await importsOf(userId)).toEqual([older]);
    expect(log).not.toHaveBeenCalled();
    log.mockRestore();
  });

  it('stays alone also when the older one is still being read at its end', async () => {
    const path = join(testFolder, march.name);
    writeFileSync(path, march.content);
    const older = await createImport(userId, 'vechi.xml', path);
    const newer = await createImport(userId, 'nou.xml', path);
    // The pipeline is called directly, without the routes and their queue, because the test itself
    // has to choose the order: the import created second runs first.
    const progress = { onProgress: () => undefined, imported: '', verifying: '' };
    expect(await runImport(newer, progress)).toMatchObject({ replaced: false });
    // An import created earlier that comes to its end later must not replace the newer one. It
    // gives up with an error, and its own row goes.
    await expect(runImport(older, progress)).rejects.toThrow('Între timp a fost importat un fișier mai nou');
    expect(await importsOf(userId)).toEqual([newer.importId]);
  });
});

describe('an audit file with its declarations', () => {
  it('stores each declaration and replaces the older one of its period', async () => {
    const files = (cui: string) => [
      { name: 'd300.pdf', content: pdfForm(d300()) },
      { name: 'd394.pdf', content: pdfForm(d394({ cui })) },
      march,
      { name: 'd390.xml', content: d390({ luna: 1 }) },
    ];
    // `RO12345674`, `0012345674` and the audit file's 12345674 are one company: the prefix and
    // leading zeros do not count when files are matched, though the declaration keeps its number
    // as written.
    const upload = (cui: string) => uploads.run('/api/upload-multi', 'files', ...files(cui));
    const first = resultOf(await upload('RO12345674'));
    const second = resultOf(await upload('0012345674'));
    expect([first.replaced, second.replaced]).toEqual([false, true]);

    const stored = await db.all<{ id: number }>(
      `SELECT id, tip_declaratie, cui, luna, status, total_parteneri, filename FROM d394_imports
       WHERE user_id = ? ORDER BY id`,
      [userId],
    );
    // Two rows after two uploads of three declarations. The first D394 and D390 were replaced, and
    // D300 is not stored in this table, which is why its `d394_import_id` is null further down.
    expect(stored).toMatchObject([
      { tip_declaratie: 'D394', cui: '0012345674', luna: 3, total_parteneri: 2, filename: 'd394.pdf' },
      { tip_declaratie: 'D390', cui: '12345674', luna: 1, total_parteneri: 1, status: 'verified' },
    ]);
    // The D390 is for January and the audit file for March. Unlike a D300 of another month it is
    // accepted and stored, but its comparison has a reason in place of a summary.
    const compared = { comparison_id: expect.any(Number), summary: { erori: expect.any(Number) } };
    expect(second.declaratii).toMatchObject([
      { tip: 'D300', file: 'd300.pdf', d394_import_id: null, ...compared },
      { tip: 'D394', file: 'd394.pdf', d394_import_id: stored[0]?.id, ...compared },
      // Red figures would accuse it of another month's books.
      {
        tip: 'D390',
        file: 'd390.xml',
        d394_import_id: stored[1]?.id,
        comparison_id: expect.any(Number),
        summary: null,
        reason: expect.stringContaining('acoperă 1/2025, iar importul 3/2025'),
      },
    ]);
    // Those of the replaced import have gone with it.
    expect(
      await db.all('SELECT id FROM declaration_comparisons WHERE user_id = ? ORDER BY id', [userId]),
    ).toEqual(second.declaratii?.map(({ comparison_id: id }) => ({ id })));
    const noted = () =>
      db.all(
        `SELECT DISTINCT details FROM audit_log WHERE user_id = ? AND entity_type = 'd394_import' ORDER BY details DESC`,
        [userId],
      );
    // `DISTINCT` is needed because both uploads note the same texts. Polled, as the entries may
    // come after the end of the run.
    await expect
      .poll(noted)
      .toEqual([
        { details: 'd394.pdf — Exemplu & Fiii SRL, 3/2025' },
        { details: 'd390.xml — Exemplu & Fiii SRL, 1/2025' },
      ]);
    expect(storedUploads()).toEqual([]);
    // Two uploads with the number written in different ways still make one company, under the bare
    // number, and it is the default.
    expect(await db.all('SELECT cui, is_default FROM firme WHERE user_id = ?', [userId])).toEqual([
      { cui: '12345674', is_default: 1 },
    ]);
  });

  it('goes on when a declaration cannot be read, and keeps the older one', async () => {
    const upload = (content: string) =>
      uploads.run('/api/upload-multi', 'files', march, { name: 'd394.xml', content });
    const [good] = resultOf(await upload(d394())).declaratii ?? [];
    // XML names depend on upper and lower case, so the capital D makes the declaration unreadable
    // without touching its contents. The import itself still succeeds.
    const { declaratii } = resultOf(await upload(d394().replaceAll('declaratie394', 'Declaratie394')));
    expect(declaratii).toEqual([
      { tip: 'D394', file: 'd394.xml', error: 'Fișierul nu conține un element declaratie394 valid' },
    ]);
    // The import remembers type and file name of what it could not read. The older D394 stays,
    // since there is nothing readable to put in its place.
    expect(await db.all('SELECT unread_declarations FROM imports WHERE user_id = ?', [userId])).toEqual([
      { unread_declarations: 'D394 d394.xml' },
    ]);
    expect(await db.all('SELECT id FROM d394_imports WHERE user_id = ?', [userId])).toEqual([
      { id: good?.d394_import_id },
    ]);
  });

  it('replaces the older declaration later when the database fails at that', async () => {
    const upload = () =>
      uploads.run('/api/upload-multi', 'files', march, { name: 'd394.xml', content: d394() });
    await upload();
    const { run } = db;
    // The new declaration is stored and only the removal of the old one fails. The upload still
    // gives a result, two rows stand side by side, and the attempt a minute later leaves the
    // newer.
    const broken = vi.spyOn(db, 'run').mockImplementation((sql, parameters) => {
      if (sql.startsWith('DELETE FROM d394_imports')) throw new Error('away');
      return run(sql, parameters);
    });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    try {
      const [newer] = resultOf(await upload()).declaratii ?? [];
      broken.mockRestore();
      const stored = () => db.all('SELECT id FROM d394_imports WHERE user_id = ?', [userId]);
      expect(await stored()).toHaveLength(2);
      vi.advanceTimersByTime(60_000);
      await expect.poll(stored).toEqual([{ id: newer?.d394_import_id }]);
    } finally {
      broken.mockRestore();
      vi.useRealTimers();
    }
  });

  it('gives way to a newer declaration that was stored before its own', async () => {
    const upload = (saft: string) =>
      uploads
        .run(
          '/api/upload-multi',
          'files',
          { name: 'd406.xml', content: saft },
          { name: 'd390.xml', content: d390() },
        )
        .then((event) => resultOf(event).declaratii?.[0]);
    // The upload that started first is held in its checks, while another with a declaration of the
    // same period runs to its end. When the first goes on, its declaration is the older one and is
    // turned away, though it would be stored last.
    const { reached, release } = holdNextVerification();
    const older = upload(march.content);
    await reached;
    const newer = await upload(auditFile().next().xml());
    release();
    expect(await older).toMatchObject({ error: expect.stringContaining('o declarație mai nouă') });
    expect(await db.all('SELECT id FROM d394_imports WHERE user_id = ?', [userId])).toEqual([
      { id: newer?.d394_import_id },
    ]);
  });

  // Removes the opening tag, text and closing tag of the elements whose names begin with
  // `Selection` or `Period`, so the year cannot be found in any of them.
  const noPeriod = march.content.replace(/<(Selection|Period)[^>]*>.*?<.*?>/g, '');
  // The last column lists the files at fault by position, counted from 0, while the file names
  // count from 1: `1.xml` and `3.xml` are 0 and 2. An empty list means that no single file is to
  // blame.
  it.each([
    ['no file', [], 'Niciun fișier încărcat'],
    ['no audit file', ['<a/>', d300()], 'Este obligatoriu cel puțin un fișier SAF-T (D406).', []],
    ['two audit files', [march.content, march.content], 'Se acceptă un singur fișier SAF-T per import.', []],
    ['files of no type', ['<a/>', march.content, ''], 'Fișiere neidentificate: 1.xml, 3.xml', [0, 2]],
    [
      'two of a type',
      [march.content, d394(), d394()],
      'Sunt încărcate două fișiere D394; trimiteți doar unul.',
      [2],
    ],
    [
      'a file of another country',
      [
        march.content
          .replace(/<AuditFileCountry>.*?</, '<AuditFileCountry>NO<')
          .replaceAll('RegistrationNumber', 'X'),
      ],
      'Fișierul SAF-T este întocmit pentru altă țară (NO), nu este o declarație D406',
      [0],
    ],
    [
      'no company',
      [march.content.replaceAll('RegistrationNumber', 'X')],
      'Nu s-a putut extrage CIF din fișierul SAF-T',
      [0],
    ],
    ['no period', [noPeriod], 'Nu s-a putut extrage anul din fișierul SAF-T', [0]],
    [
      'another company',
      [march.content, d300({ cui: 'RO99' })],
      'CIF diferit: SAF-T are 12345674, D300 (2.xml) are 99.',
      [1],
    ],
    [
      'a declaration of nobody',
      [march.content, d390({ cui: '' })],
      'CIF diferit: SAF-T are 12345674, D390 (2.xml) are lipsă.',
      [1],
    ],
    [
      'another month',
      [march.content, d300({ luna: 4 })],
      'Perioadă diferită: SAF-T 3/2025, D300 4/2025.',
      [1],
    ],
    ['another year', [march.content, d390({ an: 2024 })], 'An diferit: SAF-T 2025, D390 2024.', [1]],
    ['a PDF that is none', [march.content, Buffer.from('x')], 'Fișierul nu este un PDF valid', [1]],
    ['a spreadsheet', [march.content, 'csv'], 'Format neacceptat: 2.csv', [1]],
  ])('is refused with %s', async (_case, contents, error, refused?: number[]) => {
    const files = contents.map((content, i) => {
      // The word `csv` stands for a spreadsheet, other strings become XML files, and bytes become
      // a PDF.
      const extension = content === 'csv' ? 'csv' : typeof content === 'string' ? 'xml' : 'pdf';
      return { name: `${i + 1}.${extension}`, content };
    });
    expect(await uploads.send('/api/upload-multi', 'files', ...files)).toEqual({
      status: 400,
      body: { error, ...(refused && { refused }) },
    });
    expect(await importsOf(userId)).toEqual([]);
    expect(storedUploads()).toEqual([]);
  });
});

describe('the upload stages', () => {
  it.each([
    ['/api/upload', 'saftFile', ['a.txt'], 'Fișier neacceptat. Formate permise: XML, PDF, XLSX, XLS, CSV.'],
    ['/api/upload', 'saftFile', [], 'Niciun fișier încărcat'],
    ['/api/upload', 'files', ['a.xml'], 'Se acceptă doar fișiere în câmpul „saftFile”.'],
    ['/api/classify-file', 'file', ['a.xml', 'b.xml'], 'Se acceptă un singur fișier.'],
    ['/api/upload-multi', 'files', Array<string>(7).fill('a.xml'), 'Se acceptă cel mult 6 fișiere.'],
  ])('%s refuses what it does not take', async (path, field, names, error) => {
    const files = names.map((name) => ({ name, content: '<a/>' }));
    expect(await uploads.send(path, field, ...files)).toEqual({ status: 400, body: { error } });
    expect(storedUploads()).toEqual([]);
  });

  it.each([
    ['/api/upload', 'saftFile', 'Fișierul depășește limita maximă de 100 MB.'],
    ['/api/upload-multi', 'files', 'Un fișier depășește limita maximă de 100 MB.'],
  ])('%s refuses a file beyond the limit', async (path, field, error) => {
    // One byte more than 100 MB, which is 104,857,601 bytes. It is sent in pieces, so the test
    // does not have to hold the whole file in memory.
    expect(await sendZeros(path, field, 100 * 1024 ** 2 + 1)).toEqual({ status: 413, body: { error } });
    expect(storedUploads()).toEqual([]);
  });

  it.each([
    [10_000, 400, 'Niciun fișier încărcat'],
    [10_001, 413, 'Câmpul „nota” este prea lung.'],
  ])('take a text field of 10 kB at most: %i', async (length, status, error) => {
    // At 10,000 characters the field is accepted and the request fails later, for want of a file;
    // one character more and the field itself is the reason.
    const form = new FormData();
    form.append('nota', 'x'.repeat(length));
    const reply = await fetch(`${base}/api/upload`, {
      method: 'POST',
      headers: authorized(userId),
      body: form,
    });
    expect([reply.status, await reply.json()]).toEqual([status, { error }]);
  });
});

it('lets two imports replace their results at the same moment', async () => {
  // These are promises and not ids yet; `replace` is given the id of each once its row is there.
  const ids = [1, 2].map(() =>
    db.run("INSERT INTO imports (user_id, filename, data_import) VALUES (?, '', '')", [userId]),
  );
  let deleted = 0;
  const replace = async (importId: number) =>
    db.runTransaction(async (transaction) => {
      // Finds no rows to delete. On MySQL such a delete can lock the gap in the index, so two
      // transactions that both delete and then insert may wait for each other. Holding them here
      // until both have deleted brings that situation about.
      await transaction.run('DELETE FROM verificari WHERE import_id = ?', [importId]);
      deleted += 1;
      // On SQLite one transaction follows the other; on MySQL both stand here together.
      while (db._type === 'mysql' && deleted < 2) await new Promise((resolve) => setTimeout(resolve, 5));
      await transaction.run("INSERT INTO verificari (import_id, categorie, regula) VALUES (?, '', '')", [
        importId,
      ]);
    });
  await Promise.all(ids.map(async (row) => replace((await row).lastInsertRowid)));
  expect(
    await db.get(
      'SELECT COUNT(*) AS n FROM verificari v JOIN imports i ON i.id = v.import_id WHERE user_id = ?',
      [userId],
    ),
  ).toEqual({ n: 2 });
});

it('tells what a PDF form holds', async () => {
  const classify = (name: string, content: Uint8Array<ArrayBuffer> | string) =>
    uploads.send('/api/classify-file', 'file', { name, content });
  expect(await classify('form.pdf', pdfForm(d394({ luna: 7 })))).toEqual({
    status: 200,
    body: { tip: 'D394', cui: '12345674', luna: 7, an: 2025, denumire: 'Exemplu & Fiii SRL' },
  });
  expect(await classify('form.pdf', pdfForm())).toEqual({
    status: 400,
    body: { error: 'PDF-ul nu conține fișiere atașate (XML)' },
  });
  expect(storedUploads()).toEqual([]);
});

it('keeps the road from a local path for the desktop', async () => {
  const reply = await fetch(`${base}/api/import-local`, { method: 'POST', headers: authorized(userId) });
  // Refused before anything is said about the missing file, so the answer depends on the kind of
  // installation and not on what was sent.
  expect([reply.status, await reply.json()]).toEqual([
    403,
    { error: 'Disponibil doar în versiunea desktop' },
  ]);
});

function uploadsFor(id: number) {
  return uploadsTo(base, generateToken({ id, email: '', role: 'user' }));
}

function authorized(id: number) {
  return { Authorization: `Bearer ${generateToken({ id, email: '', role: 'user' })}` };
}

/** Nothing is imported until the answer is called. */
function takePlaces(): () => void {
  // The function given to a promise runs at once, so `release` is already the real one when it is
  // returned, and not this empty one.
  let release = () => {};
  const until = new Promise<void>((resolve) => (release = resolve));
  // Two matches the number of places there are; with fewer, an import could still start. The
  // promises are not awaited because they settle only after the release.
  for (let place = 0; place < 2; place += 1) void importPlaces.use(() => until);
  return release;
}

/** Goes on until it is ended. */
async function runOutOfMemory(): Promise<never> {
  v8.setFlagsFromString('--expose-gc');
  // The flag affects contexts made after it was set, so the collector is fetched from a new
  // context and not looked for in the present one.
  const collect = runInNewContext('gc') as () => void;
  // With a limit of one byte, whatever is in use lies far beyond it, and no memory has to be
  // filled for that.
  const full = { ...v8.getHeapStatistics(), heap_size_limit: 1 };
  const statistics = vi.spyOn(v8, 'getHeapStatistics').mockReturnValue(full);
  // Modules that import `getHeapStatistics` by name see the replaced function only after this
  // call.
  syncBuiltinESMExports();
  try {
    for (;;) {
      collect();
      // Gives other work its turn. Without it the loop would block the process, and nothing could
      // notice the shortage or end the run.
      await turnOfEventLoop();
    }
  } finally {
    // The real function has to be back before the exports are synchronised again, or importers by
    // name would keep the false figures.
    statistics.mockRestore();
    syncBuiltinESMExports();
  }
}

/** The next run of the checks does not end before it is released. */
function holdNextVerification() {
  let release = () => {};
  const released = new Promise<void>((resolve) => (release = resolve));
  const reached = new Promise<void>((resolve) => {
    const hold = {
      check: () => {
        // Takes itself out first, so it holds a single run and a later one passes freely. It was
        // added last, so its removal moves no other check.
        runOrder.splice(runOrder.indexOf(hold), 1);
        resolve();
        // The run waits for this promise. `reached` tells the test that the run stands here; only
        // from then on is it certain that the file has been read and its checks have begun.
        return released;
      },
    };
    runOrder.push(hold);
  });
  return { reached, release };
}

/** A file of so many bytes, written piece by piece. */
async function sendZeros(path: string, field: string, size: number) {
  const upload = request(base + path, {
    method: 'POST',
    headers: { ...authorized(userId), 'Content-Type': 'multipart/form-data; boundary=x' },
  });
  // Listened for before the body is written, as the server may answer a file that is too long
  // before it has received the end.
  const reply = once(upload, 'response') as Promise<[IncomingMessage]>;
  const piece = Buffer.alloc(1024 ** 2);
  upload.write(`--x\r\nContent-Disposition: form-data; name="${field}"; filename="d406.xml"\r\n\r\n`);
  for (let sent = 0; sent < size; sent += piece.length) {
    // Waits whenever the buffer is full, so the pieces do not pile up in memory. For 100 MB and
    // one byte there are 100 full pieces and a last one of a single byte.
    if (!upload.write(piece.subarray(0, size - sent))) await once(upload, 'drain');
  }
  upload.end('\r\n--x--\r\n');
  const [answer] = await reply;
  return { status: answer.statusCode, body: await json(answer) };
}

function resultOf(event: ProgressEvent | undefined): UploadResult {
  // A run that failed shows its own message in the test's output, where reading a missing result
  // would only say that it is undefined.
  if (!event?.result) throw new Error(`The run ended with: ${event?.message}`);
  return event.result;
}

async function importsOf(id: number): Promise<number[]> {
  // Ordered by id, that is by creation, so expectations can list the imports as they were
  // uploaded.
  const rows = await db.all<{ id: number }>('SELECT id FROM imports WHERE user_id = ? ORDER BY id', [id]);
  return rows.map((row) => row.id);
}

/** Journal lines and accounts whose import has gone. */
async function rowsOfOtherImports(kept: number): Promise<number> {
  // Ids rise, so rows with a higher `import_id` than the kept one come from uploads made after it.
  // A missing count gives -1, which cannot be mistaken for the 0 that means nothing was left.
  const count = await db.get<{ n: number }>(
    `SELECT (SELECT COUNT(*) FROM conturi WHERE import_id > ?) +
            (SELECT COUNT(*) FROM transaction_lines WHERE import_id > ?) AS n`,
    [kept, kept],
  );
  return count?.n ?? -1;
}

function storedUploads(): string[] {
  // Files with `efactura` in their name share the folder but are left out of the count.
  return readdirSync(settings.uploadsDir).filter((name) => !name.includes('efactura'));
}
