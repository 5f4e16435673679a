/*
 * Holds the public API documentation against a running server, in two ways. The examples are taken
 * out of the served page and run as programs of their own, with good files, bad files and a peer
 * that refuses. The stored replies are compared, field by field, with those that the routes give
 * now. The tests share one server and one user, whose first example expects no imports yet, so the
 * order of the tests counts.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { apiRoutes } from '../contract/apiReference.ts';
import { decodeXmlReferences } from '../contract/xmlReferences.ts';
import { auditFile } from '../test/fixtures/auditFile.ts';
import { d300, d394 } from '../test/fixtures/declarations.ts';
import { firmNamed } from '../test/fixtures/firms.ts';
import { createUser } from '../test/fixtures/importFixture.ts';
import { startAnaf } from '../test/peers/anaf.ts';
import { startPeer } from '../test/peers/peer.ts';
import { testFolder } from '../test/setup/environment.ts';
import { programOf } from '../test/setup/program.ts';
import { startTestServer } from '../test/setup/server.ts';
import { startTradeRegister } from '../test/setup/tradeRegister.ts';
import { nameOf, repliesFile } from './apiDocumentation.ts';
import { closeDatabase, getDatabase } from './config/database.ts';
import { folders } from './config/folders.ts';
import { settings } from './config/settings.ts';
import { watchPartner } from './services/monitoring/watchlist.ts';

const { name: den, code: cui } = firmNamed('Băcănia Dealul Verde SRL');
/**
 * All three are of one firm, so that a batch can bring them together in one result. The keys serve
 * as names of the files on disk and in uploads.
 */
const files = {
  'saft.xml': auditFile({ cui, company_name: den }).xml(),
  'd300.xml': d300({ cui, den }),
  'd394.xml': d394({ cui, den }),
};
let base: string;
let program: Awaited<ReturnType<typeof programOf>>;
let userId: number;
let register: Awaited<ReturnType<typeof startTradeRegister>>;
let anaf: Awaited<ReturnType<typeof startAnaf>>;

// The order matters: the server's address is known only once it listens, and the program needs a
// user who exists.
beforeAll(async () => {
  [register, anaf] = [await startTradeRegister(), await startAnaf()];
  settings.outside.anaf = anaf.url;
  ({ base } = await startTestServer());
  Object.assign(settings, { publicBaseUrl: base, appUrl: base });
  userId = await createUser(getDatabase());
  program = await programOf(userId, () => base);
});
afterAll(() => Promise.all([anaf.close(), register.close(), closeDatabase()]));

// Must come before the test that uploads for the same user, or the first example would no longer
// print an empty list.
it('has examples that run as they stand', { timeout: 180_000 }, async () => {
  const outputs = await runExamples(base, program.key);
  expect(outputs.map(({ stdout }) => stdout)).toEqual([
    '{"total":0,"imports":[]}',
    expect.stringMatching(/^\{"job_id".*"rapoarte":.*"sursa":"D300 ↔ SAF-T"/) as string,
    expect.stringMatching(/^.* SRL: \d+ erori, http.*\/raport\n$/) as string,
    expect.stringMatching(/^.* SRL: \d+ erori, http.*\/raport\n$/) as string,
    expect.stringMatching(/^\d+ erori: http.*\/pdf\?token=/) as string,
  ]);
  expect(outputs.map(({ code }) => code)).toEqual([0, 0, 0, 0, 0]);
});

// The first file loses its last 400 characters, so its XML never closes; the second is whole XML
// of an unknown kind. Each `said` has two forms, since some examples print a line and another
// prints the raw JSON.
it.each([
  {
    fault: 'breaks off',
    saft: files['saft.xml'].slice(0, -400),
    reason: /saft\.xml.*incomplet/,
    said: /: verificare incompletă|"finalizat_cu_erori"/,
  },
  {
    fault: 'is something else',
    saft: '<factura/>',
    reason: /saft\.xml.*Fișier nerecunoscut/,
    said: /: \d+ erori|"finalizat"/,
  },
])(
  'has examples that name a file that $fault, and end with a failure',
  { timeout: 180_000 },
  async ({ saft, reason, said }) => {
    // A user of its own keeps these uploads out of the shared user's list.
    const other = await programOf(await createUser(getDatabase()), () => base);
    const [, ...outputs] = await runExamples(base, other.key, { ...files, 'saft.xml': saft });
    // The last example checks one file alone and prints nothing on failure, so it is taken off and
    // the three batches remain.
    const verified = outputs.pop();
    expect(outputs).toHaveLength(3);
    for (const { code, stdout, stderr } of outputs) {
      // Compared as one triple, so that a failure shows the code and both outputs together.
      expect([code, stdout, stderr]).toEqual([1, expect.stringMatching(said), expect.stringMatching(reason)]);
    }
    expect(verified).toMatchObject({ code: 1, stdout: '', stderr: expect.stringMatching(/ /) as string });
  },
);

it('has examples that tell of a refusal, and wait after too many requests', { timeout: 60_000 }, async () => {
  // As the limit of all requests is told.
  const tooMany = { status: 429, text: 'Prea devreme' };
  const refusal = { status: 403, json: { error: 'Contul este dezactivat' } };
  let asked = 0;
  // Both routes share the counter: requests 0, 2, 4 and 6 get 429, and 1, 3, 5 and 7 get 403. An
  // example that asked once or three times would shift the answers of those after it.
  const answer = () => (asked++ % 2 === 0 ? tooMany : refusal);
  const peer = await startPeer({
    'POST /api/v1/upload/declaratii': answer,
    'POST /api/public/verify-saft': answer,
  });
  const [, ...batches] = await runExamples(peer.url, 'X');
  await peer.close();
  for (const { stdout, stderr } of batches) {
    // Without the `m` flag, `^.*` keeps the first message to the first line, while `[^]*` crosses
    // line breaks. The refusal must stand on the last line.
    expect(stdout + stderr).toMatch(/^.*Prea devreme[^]*Contul este dezactivat[^\n]*\n?$/);
  }
  // Four examples with two requests each: one told to wait, one refused.
  expect([batches.length, asked]).toEqual([4, 8]);
});

/**
 * Also fits the error with which `execFile` rejects when a program ends with a failure: it carries
 * the same three fields.
 */
interface Ended {
  code: number;
  stdout: string;
  stderr: string;
}

/** One after the other, beside the files that they send; a minute takes a second. */
async function runExamples(address: string, key: string, sent: Record<string, string> = files) {
  const cwd = mkdtempSync(join(testFolder, 'exemple-'));
  for (const [name, content] of Object.entries(sent)) writeFileSync(join(cwd, name), content);
  // The page comes from the real server even where `address` is that of a peer.
  const page = await (await fetch(`${base}/documentatie-api`)).text();
  // `[^]*?` takes line breaks too and stops at the first closing tag, so that each example stays
  // apart.
  const examples = [...page.matchAll(/<pre data-example="(\w+)"[^>]*>([^]*?)<\/pre>/g)];
  const outputs: Ended[] = [];
  for (const [, language = '', html = ''] of examples) {
    // The references are decoded first, since the page holds the code escaped. Then `sleep 60`
    // becomes `sleep 1`, and `setTimeout(60_000` becomes `setTimeout(1_000`; only the first such
    // wait in an example is shortened.
    const code = decodeXmlReferences(html)
      .replaceAll('https://corvanta.ro', address)
      .replaceAll('CHEIA_DVS', key)
      .replace(/(?<=sleep[ (])60|(?<=setTimeout\()60(?=_000)/, '1');
    // A language without an entry here gives undefined, and the destructuring throws: a new kind
    // of example needs its command.
    const [command, file] = {
      curl: ['bash', 'example.sh'],
      js: [process.execPath, 'example.mjs'],
      python: ['python3', 'example.py'],
      php: ['php', 'example.php'],
    }[language]!;
    writeFileSync(join(cwd, file!), code);
    // Whoever was refused ends with a code of its own, and has said why.
    const ended = promisify(execFile)(command!, [file!], { cwd }).then((output) => ({ code: 0, ...output }));
    // A failed program is a result here, not an error, so the examples after it still run.
    outputs.push(await ended.catch((failed: Ended) => failed));
  }
  return outputs;
}

/** Its replies are real ones, cut short. Where the file holds nothing but `{}`, this test writes it anew. */
it('shows every route as it answers', { timeout: 180_000 }, async () => {
  await watchPartner(userId, firmNamed('Morile Arieșului SRL').code, 'Furnizor');
  const path = join(folders.landing, repliesFile);
  const replies = await realReplies();
  // A route added to `apiRoutes` fails here until `realReplies` asks for it.
  expect(apiRoutes.map(nameOf).filter((name) => !(name in replies))).toEqual([]);
  if (readFileSync(path, 'utf8').trim() === '{}') {
    // The test server's address gives way to the public one, so that the file does not change with
    // the port.
    const text = JSON.stringify(cutShort(replies), null, 2).replaceAll(base, 'https://corvanta.ro');
    writeFileSync(path, `${text}\n`);
  }
  const shown = JSON.parse(readFileSync(path, 'utf8')) as Record<string, unknown>;
  // Compares the order of the names as well, so the calls in `realReplies` also fix the order
  // within the file.
  expect(Object.keys(shown)).toEqual(Object.keys(replies));
  for (const [name, reply] of Object.entries(replies))
    expect(differences(shown[name], reply, name)).toEqual([]);
});

/**
 * Uploads first, since later routes need the ids that they return. Their replies are recorded
 * further down, because the order of the `answer` calls is the order of the names.
 */
async function realReplies(): Promise<Record<string, unknown>> {
  const replies: Record<string, unknown> = {};
  const answer = (name: string, { status, body }: Awaited<ReturnType<typeof program.ask>>) => {
    // The name stands beside the status only so that a failure tells which route it was.
    expect([name, status]).toEqual([name, 200]);
    replies[name] = body;
    return body;
  };
  // `route` is the name as documented, with `:id` and without a query; `path` is what is really
  // asked.
  const get = async (route: string, path = route) => answer(`GET ${route}`, await program.ask(path));
  const sent = (...names: (keyof typeof files)[]) => names.map((name) => ({ name, content: files[name] }));
  const v1 = '/api/v1';

  const saft = await program.send(`${v1}/upload/saft`, 'file', ...sent('saft.xml'));
  const batch = await program.send(
    `${v1}/upload/declaratii`,
    'files',
    ...sent('saft.xml', 'd300.xml', 'd394.xml'),
  );
  const { rezultate } = await program.follow(batch.body.job_id);
  // The three files belong to one firm, so the first result holds them all.
  const { saft: stored, d300: compared, d394: declaration } = rezultate[0]!.documente;
  const id = stored!.import_id;

  await get(`${v1}/firma/:cui`, `${v1}/firma/${cui}`);
  await get(`${v1}/imports`);
  for (const part of ['', '/verificari', '/balanta', '/report-links']) {
    await get(`${v1}/imports/:id${part}`, `${v1}/imports/${id}${part}`);
  }
  await get(`${v1}/raport-firma`, `${v1}/raport-firma?cui=${cui}&an=2025&luna=3`);
  await get(`${v1}/d394`);
  await get(`${v1}/d394/:id/verificari`, `${v1}/d394/${declaration!.d394_import_id}/verificari`);
  await get(`${v1}/firme`);
  await get(`${v1}/portofoliu`);
  await get(`${v1}/sinteza-firme`, `${v1}/sinteza-firme?an=2025&luna=3`);
  await get(`${v1}/monitorizare-parteneri`);
  answer(`POST ${v1}/upload/saft`, saft);
  answer(`POST ${v1}/upload/d394`, await program.send(`${v1}/upload/d394`, 'file', ...sent('d394.xml')));
  answer(`POST ${v1}/upload/declaratii`, batch);
  await get(`${v1}/job/:id`, `${v1}/job/${String(batch.body.job_id)}`);
  await get(`${v1}/job/:id/raport`, `${v1}/job/${String(batch.body.job_id)}/raport`);
  await get(`${v1}/comparatii/:id`, `${v1}/comparatii/${compared!.comparison_id}`);
  const asJson = { method: 'POST', headers: { 'Content-Type': 'application/json' } };
  answer(
    `POST ${v1}/onrc/verify-cuis`,
    await program.ask(`${v1}/onrc/verify-cuis`, { ...asJson, body: JSON.stringify({ cuis: [cui] }) }),
  );
  const asXml = { method: 'POST', headers: { 'Content-Type': 'application/xml' }, body: files['saft.xml'] };
  answer('POST /api/public/verify-saft', await program.ask('/api/public/verify-saft', asXml));
  return replies;
}

/** Of a list one entry of each kind, two at most where all are alike; the beginning of a long text. */
function cutShort(value: unknown): unknown {
  if (typeof value === 'string') return value.length > 160 ? `${value.slice(0, 160)}…` : value;
  if (Array.isArray(value)) {
    // Only `sursa` tells the kinds apart. Of entries with A, A and B there, the first and the
    // third stay; entries without it stay only at index 0 or 1.
    const kinds = value.map((one: unknown) => (one as { sursa?: string } | null)?.sursa);
    const kept = value.filter((_, i) => (kinds[i] ? kinds.indexOf(kinds[i]) === i : i < 2));
    return kept.map(cutShort);
  }
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, cutShort(one)]));
}

/** Where the shown reply has other fields, or values of another type, than the real one. */
function differences(shown: unknown, real: unknown, place: string): string[] {
  // Null on either side fits anything, as a field may be empty in one reply and filled in the
  // other.
  if (shown === null || real === null) return [];
  if (Array.isArray(shown) && Array.isArray(real)) {
    const isLike = (one: unknown) => real.some((other) => differences(one, other, '').length === 0);
    // Each shown entry needs one like it among the real ones, at any index. Real entries without a
    // match are not reported, since the shown list was cut short; an empty shown list passes.
    return shown.flatMap((one, i) => (isLike(one) ? [] : [`${place}[${i}]`]));
  }
  if (typeof shown !== 'object' || typeof real !== 'object') {
    return typeof shown === typeof real ? [] : [place];
  }
  const [ofShown, ofReal] = [shown as Record<string, unknown>, real as Record<string, unknown>];
  const names = new Set([...Object.keys(ofShown), ...Object.keys(ofReal)]);
  // A field on one side only is reported by its path: `{a: 1}` shown against a real `{a: 2, b: 3}`
  // at `x` gives `x.b`, while the differing values of `a` pass.
  return [...names].flatMap((name) =>
    name in ofShown && name in ofReal
      ? differences(ofShown[name], ofReal[name], `${place}.${name}`)
      : [`${place}.${name}`],
  );
}
