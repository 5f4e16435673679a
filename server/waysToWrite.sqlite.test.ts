/*
 * Imports the books of each sound company in every one of the `waysToWrite` and compares what the
 * system says about them with what it says about the plain file. `repliesOf` gathers the replies
 * of pages, declarations and tools, `plain` strips what may differ by writing, and `differences`
 * names what is left. `untold` and `unseen` list what a way cannot tell. Two more tests do the
 * same for books with planted faults and for a month cut into segments.
 */
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { d300 } from '../test/fixtures/declarations.ts';
import type { AuditFile } from '../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../test/fixtures/importFixture.ts';
import { soundCompanies, soundFile } from '../test/fixtures/soundBooks/index.ts';
import { inSegments, waysToWrite } from '../test/fixtures/waysToWrite.ts';
import { testFolder } from '../test/setup/environment.ts';
import { callTool, connectClients } from '../test/setup/mcpClients.ts';
import { startTestServer } from '../test/setup/server.ts';
import { generateToken } from './base/tokens.ts';
import { getDatabase } from './config/database.ts';
import { makeApiKey } from './services/accounts/apiKeys.ts';
import { correlateD394Saft } from './services/declarations/compared/d394Correlation.ts';
import { parseD394 } from './services/declarations/uploaded/d394Parser.ts';
import { compareDeclarationWithSaft } from './services/declarations/compared/declarationComparison.ts';
import { checkImport } from './services/intake/importChecks.ts';
import { round2 } from './utils/money.ts';

/*
 * Whatever program wrote the books, they say the same: every reply about them is that of the plain file. A new reader is
 * covered by one more line of these lists.
 */
const pages = [
  'summary',
  'verificari?limit=500',
  'tax-breakdown',
  'facturi?limit=200',
  'facturi?tip=sales&limit=200',
  'plati/incasari?limit=200',
  'plati/plati?limit=200',
  'furnizori-raport',
  'clienti-raport',
  'd390/preview',
  'd394/preview',
  'bilant',
  'cash-flow',
  'ratiouri',
  'break-even',
  'predictie-anaf',
  'heatmap',
  'optimizare-fiscala',
  'raport-narativ',
  'risk-score',
  'audit-simulation',
  'timeline',
  'sankey',
  'facturi-fictive',
];
/**
 * A page that ends with "=" gets the fiscal code of the company appended.
 */
const ofFirm = ['sinteza-firme', 'portofoliu', 'statistica-ue?trim=3&an=2025&cui='];
/**
 * A tool may stand here twice with different input, so its replies are kept under name and input
 * together.
 */
const tools: [name: string, input?: object][] = [
  ['sumar_firma'],
  ['tva_sumar'],
  ['plati_incasari'],
  ['vechime_creante', { tip: 'clienti' }],
  ['vechime_creante', { tip: 'furnizori' }],
  ['solduri_parteneri', { tip: 'furnizori' }],
  ['analiza_produse'],
];

const db = getDatabase();
/**
 * The `luna: 8` given to `d300` and the day of the planted cash payments belong to this month;
 * they have to change together.
 */
const month = '2025-08';
let server: Awaited<ReturnType<typeof startTestServer>>;

beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  server = await startTestServer();
});

type Company = keyof typeof soundCompanies;
type Replies = Record<string, unknown>;

/** `d394` is the declaration made of the plain file. */
async function repliesOf(
  company: Company,
  file: Parameters<typeof importFixture>[1],
  d394?: string,
): Promise<{ replies: Replies; d394: string }> {
  // A user for each call: the pages of `ofFirm` name no import, so the books of another way must
  // not lie under the same user.
  const userId = await createUser(db);
  const { importId } = await importFixture(db, file, { userId });
  await checkImport(importId);
  const token = generateToken({ id: userId, email: 'ana@exemplu.ro', role: 'user' });
  const replies: Replies = {};
  const { code: cui } = soundCompanies[company];
  for (const path of [
    ...pages.map((page) => `imports/${importId}/${page}`),
    ...ofFirm.map((page) => (page.endsWith('=') ? page + cui : page)),
  ]) {
    const { status, body } = await server.ask('GET', `/api/${path}`, { token });
    expect(status, path).toBe(200);
    // The number of the import is cut out: "imports/12/summary" is kept as "/summary", and the
    // replies about two imports meet under one key.
    replies[path.replace(/imports\/\d+/, '')] = plain(body);
  }

  // A way is measured against the declaration of the plain file. One made of its own books would
  // share their mistakes and agree with them.
  const declared = d394 ?? (await declarationOf(importId, token));
  replies.d300 = plain(await compareDeclarationWithSaft(d300({ luna: 8, cui }), importId));
  replies.d394 = plain(await compareDeclarationWithSaft(declared, importId));
  replies.correlation = plain(await correlateD394Saft(await storedDeclaration(userId, declared), importId));

  const { current: client } = await connectClients(server.base, await makeApiKey(userId));
  for (const [name, input] of tools) {
    const { text, value, isError } = await callTool(client, name, { cui, ...input });
    expect(isError, text).toBe(false);
    replies[`${name} ${JSON.stringify(input ?? {})}`] = plain(value);
  }
  await client.close();
  return { replies, d394: declared };
}

async function declarationOf(importId: number, token: string): Promise<string> {
  const body = {
    caen: '4711',
    adresa: 'Str. Lungă 1, Cluj',
    telefon: '0264123456',
    denR: 'Ana Pop',
    sistemTVA: 0,
  };
  const made = await server.ask('POST', `/api/imports/${importId}/d394gen/xml`, { token, body });
  return String(made.body);
}

async function storedDeclaration(userId: number, xml: string): Promise<number> {
  const { lastInsertRowid: id } = await db.run(
    "INSERT INTO d394_imports (user_id, filename, data_import, tip_declaratie) VALUES (?, 'd.xml', '', 'D394')",
    [userId],
  );
  // The row comes first, as the parser is given its id. A random name keeps the files of several
  // declarations apart.
  const path = join(testFolder, `${randomUUID()}.xml`);
  writeFileSync(path, xml);
  await parseD394(path, id);
  return id;
}

/** How the file writes something, and when and under which row it is stored. */
const ofWriting =
  /^(id|.*_id|importId|denP|filename|file_path|data_import|data_verificare|data_generare|.*_at|.*registration_number|\w+_type)$/;

/** Operations stand by the names of their partners, which some files don't tell. */
const inOrder = (list: unknown[]) =>
  (list[0] as { cuiP?: string } | undefined)?.cuiP === undefined
    ? list
    : list.map((one) => JSON.stringify(one)).sort();

/**
 * Letters with a cedilla, and those with a comma below that replace them.
 */
const newer: Record<string, string> = { ş: 'ș', ţ: 'ț', Ş: 'Ș', Ţ: 'Ț' };

/**
 * Brings a reply into a form that can be compared, at every depth: { id: 7, cont: '707.01', baza:
 * 10.004 } becomes { cont: '707', baza: 10 }.
 */
function plain(value: unknown): unknown {
  // The items are made plain before they are put in order; otherwise ids and old letters would
  // decide their places.
  if (Array.isArray(value)) return inOrder(value.map(plain));
  if (typeof value === 'number') return round2(value);
  // Old programs have no ș and ț of their own, and some accounts have a number behind that of the chart.
  if (typeof value === 'string')
    return value.replace(/(?<=\d)\.01\b/g, '').replace(/[şţŞŢ]/g, (letter) => newer[letter] ?? letter);
  if (typeof value !== 'object' || value === null) return value;
  const entries = Object.entries(value).filter(([key]) => !ofWriting.test(key));
  return Object.fromEntries(entries.map(([key, one]) => [key, plain(one)]));
}

/** "ratiouri.roa.value: 3 → 4": names who forgot something. */
function differences(expected: unknown, found: unknown, place = ''): string[] {
  // Null is an "object" too and has no keys to walk through, so it is compared as a value.
  if (typeof expected !== 'object' || typeof found !== 'object' || expected === null || found === null) {
    return expected === found ? [] : [`${place}: ${JSON.stringify(expected)} → ${JSON.stringify(found)}`];
  }
  // Keys of both sides, so that a field which only one of them has is reported, with undefined for
  // the other. Lists go by place: { a: [1, 2] } against { a: [1, 3] } gives ".a.1: 2 → 3".
  const keys = new Set([...Object.keys(expected), ...Object.keys(found)]);
  return [...keys].flatMap((key) =>
    differences(expected[key as never], found[key as never], `${place}.${key}`),
  );
}

/**
 * Numbers of entries, which change when a way joins or splits them. A sum that changes is still
 * reported.
 */
const ofWholeDays = /tranzacții - toate echilibrate|total_journal_entries|nr_note_contabile|heatmap.*count/;

/** What such a file does not tell at all, or counts by the ids that it gives. */
const untold: Record<string, RegExp> = {
  'partners under codes of the program’s own': /subject\.code/,
  // Groups go by the first four signs of the account.
  'accounts of the firm’s own below those of the chart': /cash-flow\..*\.key/,
  // Without a record nobody knows their names.
  'partners without a balance left out':
    /-raport\.|Verificat pe|(name|regula|detalii|denP|denO|nume|partener|furnizor|client)"?: /,
  'entries numbered by day': /tranzacții - toate echilibrate/,
  'each line by itself under the id of its day': /tranzacții - toate echilibrate/,
  'entries reversed in red and written again':
    /total_journal_entries|nr_note_contabile|toate echilibrate|heatmap.*count|cash-flow.*count/,
  // With a line off the balance sheet a piece may be even by chance: it is an entry by itself then.
  'entries in two pieces': ofWholeDays,
  'each pair an entry of its own under one id': ofWholeDays,
  'the notes of a day as one entry': ofWholeDays,
  'all notes of a day as one entry, whatever their journal': ofWholeDays,
  'the notes of a day as one entry, which no invoice names': ofWholeDays,
};

describe.each(Object.keys(soundCompanies) as Company[])('the books of %s', (company) => {
  let expected: Awaited<ReturnType<typeof repliesOf>>;
  beforeAll(async () => {
    // Asked once for each company; the ways and the segments are both measured against it.
    expected = await repliesOf(company, soundFile(company, month));
  });

  test.each(Object.keys(waysToWrite))('%s', async (way) => {
    const file = soundFile(company, month);
    const written = waysToWrite[way]?.(file) ?? file;
    const { replies } = await repliesOf(company, written, expected.d394);
    const found = differences(expected.replies, replies);
    // A way without a line in `untold` is excused nothing: each of its differences fails the test.
    expect(found.filter((one) => !untold[way]?.test(one))).toEqual([]);
  });

  test('what is wrong is found however the file says it', async () => {
    // Gives the rule of every error or warning, as often as it was found, so that a fault found
    // twice instead of once is noticed as well.
    const accused = async (way?: string) => {
      const file = withFaults(soundFile(company, month));
      const written = way === undefined ? file : (waysToWrite[way]?.(file) ?? file);
      const { importId } = await importFixture(db, written);
      const found = [...(await checkImport(importId))].flatMap(({ cod_regula, status }) =>
        ['eroare', 'avertisment'].includes(status) ? [cod_regula ?? ''] : [],
      );
      return found.sort();
    };
    const known = await accused();
    // Makes sure that the planted faults are found in the plain file; otherwise two empty lists
    // could agree.
    for (const rule of planted) expect(known).toContain(rule);
    for (const way of Object.keys(waysToWrite)) {
      // An exception holds for a way with every company, or with one when its name follows: "…,
      // whatever their journal: trading" counts for `trading` alone.
      const untoldHere = [...(unseen[way] ?? []), ...(unseen[`${way}: ${company}`] ?? [])];
      const rules = known.filter((rule) => !untoldHere.includes(rule));
      // What is wrong with a line is wrong with each copy of it.
      const [found, expected] = way.includes('in red')
        ? [new Set(await accused(way)), new Set(rules)]
        : [await accused(way), rules];
      expect(found, way).toEqual(expected);
    }
  });

  test('a month in segments is judged as one, whichever of them is asked about', async () => {
    const userId = await createUser(db);
    const token = generateToken({ id: userId, email: 'ana@exemplu.ro', role: 'user' });
    const ids: number[] = [];
    // All segments are imported under one user before the first is checked, since each is to be
    // judged together with the others.
    for (const file of inSegments(() => soundFile(company, month))) {
      ids.push((await importFixture(db, file, { userId })).importId);
    }
    const accusing = async (importId: number) =>
      [...(await checkImport(importId))].flatMap(({ cod_regula, status, regula }) =>
        ['eroare', 'avertisment'].includes(status) ? [`${cod_regula} ${regula}`] : [],
      );
    const { importId: whole } = await importFixture(db, soundFile(company, month));
    const known = await accusing(whole);
    for (const importId of ids) {
      // Goes one way only: a segment may show less than the whole month, but nothing that the
      // whole month does not show.
      expect((await accusing(importId)).filter((one) => !known.includes(one))).toEqual([]);
      for (const page of ofWholePeriod) {
        const { body } = await server.ask('GET', `/api/imports/${importId}/${page}`, { token });
        // The replies about the plain file in one piece are the measure here too.
        const found = differences(expected.replies[`/${page}`], plain(body), page);
        expect(found.filter((one) => !aboutChecks.test(one))).toEqual([]);
      }
    }
  });
});

/**
 * Rules that `withFaults` must break in the books of each company; whatever else is found there
 * does not matter.
 */
const planted = ['ANAF-021', 'CSZ-001', 'PAY-002', 'PCL-001', 'PCL-002', 'TVA-002'];

/** Too much cash, a payment and a sale that nobody booked, and VAT that is none. */
function withFaults(file: AuditFile): AuditFile {
  // The set drops repeated names, so that `other` is a supplier different from the first. The file
  // handed in is itself changed and given back.
  const [supplier = '', other = ''] = new Set(file.suppliers.map(({ name }) => name));
  const [customer = ''] = file.customers.map(({ name }) => name);
  const [paid, received] = [{ debit_credit_indicator: 'D' }, { debit_credit_indicator: 'C' }];
  const cash = { payment_method: '10', transaction_date: `${month}-20` };
  file.pay({ supplier, amount: 90_000, from: '5311', line: paid, ...cash });
  file.receive({ customer, amount: 14_000, into: '5311', line: received, ...cash });
  // An empty `entry` stands for the missing booking, here and in the sale below.
  file.pay({ supplier: other, amount: 4_000, line: paid, entry: [] });
  // A tax of 12 on 5,000 would be a rate of 0.24 %.
  const wrong = { account_id: '628', amount: 5_000, tax_code: '301104', tax_amount: 12 };
  file.purchase({ supplier: other, lines: [wrong] });
  const unbooked = { account_id: '704', amount: 12_000, tax_code: '310344' };
  file.sale({ customer, lines: [unbooked], entry: [] });
  return file;
}

/** What such a file does not tell: the VAT of a single line, or what the till sold. */
const unseen: Record<string, string[]> = {
  'VAT as a line of its own': ['ANAF-021'],
  'VAT as a line of its own, which repeats it as its tax': ['ANAF-021'],
  'VAT that the buyer owes on both its accounts': ['ANAF-021'],
  'all notes of a day as one entry, whatever their journal: trading': ['TVA-002'],
};

/**
 * Each of these must also stand in `pages`; otherwise there is no expected reply to compare with.
 */
const ofWholePeriod = [
  'ratiouri',
  'break-even',
  'predictie-anaf',
  'optimizare-fiscala',
  'raport-narativ',
  'sankey',
];
/** Each segment has results of its own, and they are three imports. */
const aboutChecks = /verific|erori|avertis|scor|perioada|nr_importuri|\d+\/\d+ \(/i;
