/*
 * Tests the upload of declarations in batches through the external API, from sending the files to
 * the finished job and its reports. Most tests send generated files over HTTP, check the verdict
 * given for each file at once, then follow the job to its end and compare results or report. Each
 * test gets a new user, so firms and periods uploaded by one do not count in the next. The last
 * test gives up the shared server and database connection and runs server processes of its own, so
 * it has to stay last.
 */
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { JobReport, JobResult } from '../../../contract/externalApi.ts';
import { auditFile, companyCode } from '../../../test/fixtures/auditFile.ts';
import { d300, d390, d394, pdfForm } from '../../../test/fixtures/declarations.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { programOf } from '../../../test/setup/program.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { closeDatabase, getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { startBatch } from '../../services/intake/apiBatches/index.ts';

let base: string;
let program: Awaited<ReturnType<typeof programOf>>;

// The address is known only once the server runs. It goes into publicBaseUrl because the answers
// carry whole links, such as rezultat_la, which the first test compares and fetches.
beforeAll(async () => {
  ({ base } = await startTestServer());
  settings.publicBaseUrl = base;
});
// The address is passed as a function, so it is read when needed and not fixed here.
beforeEach(async () => {
  program = await programOf(await createUser(getDatabase()), () => base);
});
afterAll(closeDatabase);

const [alfa, beta] = [companyCode(1234567), companyCode(7654321)];
const saftOf = (cui: string) => auditFile({ cui, company_name: `Firma ${cui} SRL` }).xml();
const batch = '/api/v1/upload/declaratii';

it('checks a month of two firms, tells which file was broken, and hands out links that need no key', async () => {
  // Keeps errors logged during this test, which has a broken file in it, out of the output.
  vi.spyOn(console, 'error').mockReturnValue(undefined);
  // beta-d394.xml loses its last 60 characters. It still shows what it is, so the upload accepts
  // it, and it fails only when it is read to the end.
  const { status, body } = await program.send(
    batch,
    'files',
    { name: 'alfa-d394.xml', content: d394({ cui: alfa }) },
    { name: 'alfa-saft.xml', content: saftOf(alfa) },
    { name: 'alfa-d300.pdf', content: pdfForm(d300({ cui: alfa })) },
    { name: 'beta-saft.xml', content: saftOf(beta) },
    { name: 'beta-d300.xml', content: d300({ cui: beta }) },
    { name: 'beta-d394.xml', content: d394({ cui: beta }).slice(0, -60) },
  );
  expect(status).toBe(200);
  expect(body).toMatchObject({
    status: 'in_lucru',
    rezultat_la: `${base}/api/v1/job/${String(body.job_id)}`,
  });
  // Acceptance speaks only of recognising and matching the files; the cut one is accepted too.
  expect((body.fisiere as JobResult['fisiere']).map((file) => file.status)).toEqual(
    Array(6).fill('acceptat'),
  );

  const { rezultate } = await program.follow(body.job_id);
  const [ofAlfa, ofBeta] = rezultate;
  expect(rezultate).toHaveLength(2);
  expect(ofAlfa).toMatchObject({ cui: alfa, status: 'finalizat', perioada: '3/2025 - 3/2025' });
  // The id ties the firm's documents together: its D300 and D394 must both point at the SAF-T of
  // the same batch.
  const saft = ofAlfa?.documente.saft?.import_id;
  expect(ofAlfa?.documente).toMatchObject({
    saft: { fisier: 'alfa-saft.xml', status: 'finalizat', declaratie_inlocuita: false },
    d300: { saft_import_id: saft, comparison_id: expect.any(Number) as number },
    d394: { saft_import_id: saft, d394_import_id: expect.any(Number) as number },
  });
  // The broken D394 marks only its own firm; alfa, in the same batch, ends without errors.
  expect(ofBeta).toMatchObject({ cui: beta, status: 'finalizat_cu_erori' });
  expect(ofBeta?.documente.d394).toMatchObject({ fisier: 'beta-d394.xml', status: 'eroare' });
  expect(ofBeta?.documente.d394?.eroare).toBeTruthy();

  const report = (await program.ask(ofAlfa?.detalii_la ?? '')).body as unknown as JobReport;
  expect(report.rapoarte.map(({ cui }) => cui)).toEqual([alfa]);
  const checks = report.rapoarte[0]?.verificari ?? [];
  // A Set keeps the order of first appearance, so this checks the order of the sources too. D300
  // appears only in comparison with SAF-T.
  expect([...new Set(checks.map(({ sursa }) => sursa))]).toEqual([
    'SAF-T',
    'D394',
    'D300 ↔ SAF-T',
    'D394 ↔ SAF-T',
  ]);
  // The fallback of -1 can equal no length, so a missing summary fails the test instead of passing
  // as zero.
  expect(checks.filter((check) => check.status === 'eroare')).toHaveLength(ofAlfa?.verificari.erori ?? -1);
  const whole = await program.ask(`/api/v1/job/${String(body.job_id)}/raport`);
  // The report of the whole job holds both firms, and beta's carries a warning naming the file
  // left unchecked.
  expect((whole.body as unknown as JobReport).rapoarte).toMatchObject([
    { cui: alfa },
    { cui: beta, avertisment: expect.stringContaining('Neverificat: beta-d394.xml (') as string },
  ]);

  const links = (await program.ask(`/api/v1/imports/${saft}/report-links`)).body;
  // Plain fetch sends no API key, so a 200 shows that the link alone is enough.
  for (const name of ['raport_saft_pdf', 'verificari_pdf', 'raport_audit_pdf']) {
    const reply = await fetch(String(links[name]));
    expect([reply.status, reply.headers.get('content-type')]).toEqual([200, 'application/pdf']);
    expect((await reply.text()).slice(0, 5)).toBe('%PDF-');
  }
  // Nothing uploaded may stay on disk once the job has ended.
  expect(readdirSync(settings.uploadsDir)).toEqual([]);

  // PHP names the field so.
  const again = await program.send('/api/v1/upload/declaratii', 'files[]', {
    name: 's.xml',
    content: saftOf(alfa),
  });
  await program.follow(again.body.job_id);
  // The second upload covers the same firm and month as alfa-saft.xml, so the first job's report
  // must now warn about that file.
  const { body: later } = await program.ask(`/api/v1/job/${String(body.job_id)}/raport?cui=${alfa}`);
  expect((later as unknown as JobReport).rapoarte[0]?.avertisment).toContain('alfa-saft.xml');

  const stranger = await programOf(await createUser(getDatabase()), () => base);
  // Another account gets 404, the same as for a job that does not exist.
  expect((await stranger.ask(`/api/v1/job/${String(body.job_id)}`)).status).toBe(404);
});

it('takes what belongs together and says of every other file why not', async () => {
  // Two SAF-T files of one firm and month that differ in header comment, C and L. They belong
  // together and are stored as saft and saft_2, while a second L file counts as a duplicate.
  const stocks = auditFile({ cui: alfa, header_comment: 'C', segment_index: 1, total_segments: 1 });
  const books = auditFile({ cui: alfa, header_comment: 'L', segment_index: 1, total_segments: 1 });
  const { body } = await program.send(
    batch,
    'files',
    { name: 'stocuri.xml', content: stocks.xml() },
    { name: 'saft.xml', content: books.xml() },
    { name: 'saft-din-nou.xml', content: books.xml() },
    { name: 'd394-strain.xml', content: d394({ cui: beta }) },
    { name: 'd300-aprilie.xml', content: d300({ cui: alfa, luna: 4 }) },
    { name: 'altceva.xml', content: '<factura/>' },
    { name: 'd390.xml', content: d390({ cui: alfa }) },
  );
  // Every file gets an entry in the order sent, and no motiv means accepted. The April D300 is
  // refused because the SAF-T beside it covers March.
  expect((body.fisiere as JobResult['fisiere']).map(({ fisier, motiv }) => [fisier, motiv])).toEqual([
    ['stocuri.xml', undefined],
    ['saft.xml', undefined],
    ['saft-din-nou.xml', 'Duplicat în lot — același tip, firmă și perioadă apare de două ori.'],
    ['d394-strain.xml', `Declarația nu aparține firmei din SAF-T (CIF în lot: ${alfa}).`],
    [
      'd300-aprilie.xml',
      'D300 se verifică prin corelare cu SAF-T, dar nu există un SAF-T pentru 4/2025 — încărcați-l în același lot sau în prealabil.',
    ],
    ['altceva.xml', 'Fișier nerecunoscut — nu este o declarație SAF-T/D300/D394/D390 validă.'],
    ['d390.xml', undefined],
  ]);
  const { rezultate } = await program.follow(body.job_id);
  expect(Object.keys(rezultate[0]?.documente ?? {})).toEqual(['saft', 'saft_2', 'd390']);

  // This user has no SAF-T for beta, so the only file is refused and the job is finished at once,
  // with nothing to follow.
  const onlyD300 = await program.send(batch, 'files', { name: 'd300.xml', content: d300({ cui: beta }) });
  expect(onlyD300.body).toMatchObject({
    status: 'finalizat',
    mesaj: 'Niciun fișier acceptat — nimic de procesat.',
  });
  // A wrong file type refuses the whole request with 400, unlike altceva.xml above, which is an
  // XML file and gets its reason in the list.
  const sheet = await program.send(batch, 'files', { name: 'balanta.xlsx', content: 'x' });
  expect(sheet).toEqual({ status: 400, body: { error: 'Doar fișiere XML sau PDF sunt acceptate' } });
});

// Two months of SAF-T stand beside declarations for April alone. March may therefore appear only
// under SAF-T, and each comparison must have picked the April books.
it('tells of each check which month it is about', async () => {
  const april = { cui: alfa, luna: 4 };
  const books = auditFile({ cui: alfa, start_date: '2025-04-01', end_date: '2025-04-30' });
  const { body } = await program.send(
    batch,
    'files',
    { name: 'martie.xml', content: saftOf(alfa) },
    { name: 'aprilie.xml', content: books.xml() },
    { name: 'd300.xml', content: d300(april) },
    { name: 'd394.xml', content: d394(april) },
    { name: 'd390.xml', content: d390(april) },
  );
  await program.follow(body.job_id);
  const report = (await program.ask(`/api/v1/job/${String(body.job_id)}/raport`))
    .body as unknown as JobReport;
  const checks = report.rapoarte.flatMap(({ verificari }) => verificari);
  expect([...new Set(checks.map(({ sursa, perioada }) => `${sursa} ${perioada}`))]).toEqual([
    'SAF-T 3/2025',
    'SAF-T 4/2025',
    'D394 4/2025',
    'D390 4/2025',
    'D300 ↔ SAF-T 4/2025',
    'D394 ↔ SAF-T 4/2025',
    'D390 ↔ SAF-T 4/2025',
  ]);
});

it('says what a file lacks beside which a declaration cannot be set', async () => {
  const segment = auditFile({ cui: beta, segment_index: 1, total_segments: 2 });
  // One matcher serves two places: the reason the D300 is refused at upload, and the note on the
  // D394 about the comparison left out. The D394 is still accepted, since it has checks of its
  // own.
  const lack = expect.stringMatching(/nu se poate face\. Fișierul este segmentul 1 din 2: .* în celălalt\./);
  const { body } = await program.send(
    batch,
    'files',
    { name: 'segment.xml', content: segment.xml() },
    { name: 'd300.xml', content: d300({ cui: beta }) },
    { name: 'd394.xml', content: d394({ cui: beta }) },
  );
  expect((body.fisiere as JobResult['fisiere']).map(({ motiv }) => motiv)).toEqual([
    undefined,
    lack,
    undefined,
  ]);
  const { rezultate } = await program.follow(body.job_id);
  expect(rezultate[0]?.documente.d394).toMatchObject({ status: 'finalizat', corelare_omisa: lack });
});

// Calls startBatch directly, as the account has to be inactive by the time the batch starts. The
// refusal must come before a row is written to api_jobs.
it('keeps nothing of an account that was deleted while its files were read', async () => {
  const userId = await createUser(getDatabase());
  await getDatabase().run('UPDATE users SET is_active = 0 WHERE id = ?', [userId]);
  await expect(startBatch(userId, [])).rejects.toThrow('Contul este dezactivat.');
  expect(await getDatabase().get('SELECT id FROM api_jobs WHERE user_id = ?', [userId])).toBeNull();
});

it(
  'killed in the middle of a batch, the server keeps what was done and names what was not',
  { timeout: 180_000 },
  async () => {
    // One server works on a database: this test's own makes room.
    await closeDatabase();
    const { startServerProcess } = await import('../../../test/setup/serverProcess.ts');
    // The server of the other tests gives the database up.
    await closeDatabase();
    const first = await startServerProcess();
    // Reassigned after the restart. The sender reads it through the function, so the same account
    // and key go on with the second server.
    let address = first.base;
    const sender = await programOf(await createUser(getDatabase()), () => address);
    // 60,000 operations make the D394 slow to check, which leaves time to kill the server while it
    // is at work.
    const operations = Array.from({ length: 60_000 }, () => ({}));
    const { body } = await sender.send(
      batch,
      'files',
      { name: 'saft.xml', content: saftOf(alfa) },
      { name: 'd394.xml', content: d394({ cui: alfa, operations }) },
      { name: 'd300.xml', content: d300({ cui: alfa }) },
    );
    const id = String(body.job_id);
    const stored = () =>
      getDatabase().get<{ rezultat: string }>('SELECT rezultat FROM api_jobs WHERE id = ?', [id]);
    // An empty list means no file has been finished yet. Polling every 10 ms catches the moment
    // after the SAF-T is stored and before the D394 is done.
    await expect
      .poll(async () => (await stored())?.rezultat, { interval: 10, timeout: 120_000 })
      .not.toBe('[]');
    // Listening starts before the kill, so the exit cannot be missed. SIGKILL gives the process no
    // chance to tidy up, and the wait ensures it has let go of the database before the next one
    // starts.
    const ended = once(first.server, 'exit');
    first.server.kill('SIGKILL');
    await ended;

    const second = await startServerProcess();
    address = second.base;
    try {
      const { rezultate } = await sender.follow(id);
      // Both the file being read and the one still waiting get this same answer.
      const cutOff = {
        status: 'eroare',
        eroare: 'Serverul s-a oprit înainte ca fișierul să fie verificat până la capăt. Trimiteți-l din nou.',
      };
      expect(rezultate).toMatchObject([
        {
          status: 'finalizat_cu_erori',
          documente: { saft: { status: 'finalizat' }, d394: cutOff, d300: cutOff },
        },
      ]);
      const { rapoarte } = (await sender.ask(`/api/v1/job/${id}/raport`)).body as unknown as JobReport;
      // The checks stored before the kill must agree with the total in the summary.
      expect(rapoarte[0]?.verificari.length).toBe(rezultate[0]?.verificari.total);
    } finally {
      // Runs after a failed expectation too, so no server process outlives the test.
      second.server.kill('SIGKILL');
    }
  },
);
