/*
 * Fills the database with what 10,000 accounts leave behind and times how long the administrators'
 * pages take. storeManyUsers writes the tables and hands the imports with their results to
 * storeImports; both go through `store`, which works out each row from its number, so only the
 * dates, counted back from now, differ between runs. measureAdministration gets a Stored as the
 * answer to its question and learns from it whose token to send and whose account page to open.
 * Rows of different tables fit together because the ids of rows stored in sequence are taken to
 * follow one another without gaps.
 */
import { getDatabase, type Value } from '../server/config/database.ts';
import { storeFindings } from '../server/migrate/imports.ts';
import { ruleBook } from '../server/services/corelatii/rules/index.ts';
import { databaseTime } from '../server/utils/clock.ts';
import { companyCode } from '../test/fixtures/auditFile.ts';
import type { Application } from './application.ts';
import type { User } from './questions.ts';

/** What the administrators' pages ask for when 10,000 people use the system. */
export const administrationPages = [
  ...['users', 'users?page=150', 'users?search=popescu', 'stats'],
  ...['vizite?zile=30', 'vizite?zile=365', 'widget-installs', 'usage?period=month', 'usage?period=year'],
  ...['tickets', 'tickets/17'],
  ...['neconcordante?period=month', 'neconcordante?period=year', 'neconcordante?period=all'],
  ...['CNT-017', 'CNT-014', 'ONRC-001', 'BAL-001'].map(
    (code) => `neconcordante-detaliu?tip=${code}&cod=${code}`,
  ),
  'neconcordante-detaliu?cod=ONRC-001&software=Programul+1',
  ...[
    'sf/istoric?cui=1000700',
    'sf/cauta?an=2024&judet=Cluj&order=profit_net',
    'sf/cauta?an=2024&q=transport',
  ],
  ...['erori-aplicatii?period=month', 'erori-aplicatii?period=all'],
  ...['month', 'all'].map((period) => `erori-aplicatii-detaliu?software=Programul+1&period=${period}`),
];

export interface AdministrationFigures {
  administration: number;
  administrationHold: number;
}

/** Milliseconds until the slowest of these pages answers, the first request counts, and how long each holds others up. */
export async function measureAdministration(application: Application): Promise<AdministrationFigures> {
  // Asked before longestHoldDuring takes its first report, so the work behind this answer counts
  // neither as a page's time nor as a hold.
  const { administrator, busiest } = await application.ask<Stored>('administration');
  let longest = 0;
  const hold = await application.longestHoldDuring(async () => {
    for (const path of [...administrationPages, `users/${busiest}`]) {
      const start = performance.now();
      // Reading the body to its end puts the transfer into the time as well. `call` throws when a
      // reply is not ok, so a failing page ends the measurement instead of passing for a fast one.
      await (await application.call(administrator, `admin/${path}`)).arrayBuffer();
      longest = Math.max(longest, performance.now() - start);
    }
  });
  await application.stop();
  return { administration: longest, administrationHold: hold };
}

/**
 * The two numbers are of different kinds: `administrator` is a position in the list of known
 * users, with which `call` picks a token, while `busiest` is a database id that goes into a page's
 * path.
 */
export interface Stored {
  /** Which of the users known to the measurements is one now. */
  administrator: number;
  /** The id of the account with the most imports. */
  busiest: number;
}

const users = 10_000;
const imports = 20_000;
const day = 86_400_000;
/**
 * Takes fractions of a day, so dividing a row's number spreads rows evenly: with n / 20, twenty
 * rows fall on each day and 10,000 reach back 500 days.
 */
const ago = (days: number) => databaseTime(new Date(Date.now() - days * day));

/** 10,000 users with 5 million results, and what they leave in the journal, among the visits and the tickets. */
export async function storeManyUsers(known: User[]): Promise<Stored> {
  const db = getDatabase();
  const administrator = known.length - 1;
  await db.run("UPDATE users SET role = 'admin' WHERE id = ?", [known[administrator]?.id ?? 0]);
  // One user in fifty, 200 in all, has the surname that the search in administrationPages asks
  // for.
  await store(
    'users',
    ['email', 'password_hash', 'name', 'company_name', 'cui', 'created_at'],
    users,
    (n) => [
      `contabil${n}@exemplu.ro`,
      'fără parolă',
      `${n % 50 ? 'Ionescu' : 'Popescu'} ${n}`,
      `Contabilitate ${n} SRL`,
      companyCode(2_000_000 + n),
      ago(n / 20),
    ],
  );
  // The owners below are worked out from this id. 7919 shares no factor with 10,000, so the
  // product runs through all accounts before it repeats: thing 1 belongs to first + 7919, thing 2
  // to first + 5838, thing 50 to the first account again.
  const first = (await idOf("SELECT id FROM users WHERE email = 'contabil0@exemplu.ro'")) ?? 0;
  /** One in fifty things is the first one's. */
  const owner = (n: number) => first + (n % 50 ? (n * 7919) % users : 0);
  // The remainder deals the companies out in turn, so each of the new accounts gets three.
  await store('firme', ['user_id', 'cui', 'denumire'], users * 3, (n) => [
    first + (n % users),
    companyCode(3_000_000 + n),
    `Clientul ${n} SRL`,
  ]);
  await store('d394_imports', ['user_id', 'filename', 'cui', 'luna', 'an', 'data_import'], users, (n) => [
    ...[owner(n), 'd394.xml', companyCode(3_000_000 + n), 1 + (n % 12), 2025, ago(n / 25)],
  ]);
  const actions = ['upload_saft', 'view_import', 'export_pdf', 'login', 'update_profile'];
  await store('audit_log', ['user_id', 'action', 'details', 'created_at'], 1_000_000, (n) => [
    ...[owner(n), actions[n % 5] ?? '', `Detaliul ${n}`, ago(n / 2500)],
  ]);
  const origins = ['https://www.google.com/', 'https://exemplu.ro/articol/', '', 'https://facebook.com/'];
  // At 800 visits a day these reach back 375 days, just past the longest period that the visits
  // page is asked for. Only every fourth visit has a numbered article as its referrer, which makes
  // 750 different ones. Both changing parts of the address follow from n % 250, so there are 250
  // addresses.
  await store('site_visits', ['ts', 'path', 'referrer', 'utm', 'ip'], 300_000, (n) => [
    ...[ago(n / 800), `/pagina-${n % 40}`, `${origins[n % 4]}${n % 4 === 1 ? n % 3000 : ''}` || null],
    ...[n % 9 ? null : `utm_source=campania${n % 30}`, `10.1.${n % 250}.${(n * 7) % 250}`],
  ]);
  await store('widget_installs', ['domain', 'hits', 'last_url'], 1000, (n) => [
    ...[`firma${n}.ro`, n, `https://firma${n}.ro/contact`],
  ]);
  await store('support_tickets', ['user_id', 'subject', 'updated_at'], 5000, (n) => [
    ...[owner(n), `Întrebarea ${n}`, ago(n / 15)],
  ]);
  const ticket = (await idOf('SELECT MIN(id) AS id FROM support_tickets')) ?? 0;
  // Counting on from the lowest ticket id, 15,000 messages over 5000 tickets give three to each.
  await store('ticket_messages', ['ticket_id', 'user_id', 'message'], 15_000, (n) => [
    ...[ticket + (n % 5000), owner(n), `Mesajul ${n} al unei discuții despre o declarație.`],
  ]);
  const trades = ['Transport', 'Construct', 'Impex', 'Service'];
  // The codes here are plain numbers without companyCode, so the history page's 1000700 is row
  // 700. A third of the rows lie in Cluj and a quarter have Transport in their name, which the two
  // searches ask for.
  await store(
    'sf_situatii',
    ['cui', 'an', 'tip', 'denumire', 'judet', 'cifra_afaceri', 'profit_net'],
    300_000,
    (n) => [
      ...[
        1_000_000 + n,
        2024,
        'comercial',
        `Firma ${n} ${trades[n % 4]} SRL`,
        ['Cluj', 'Iași', 'Dolj'][n % 3] ?? '',
      ],
      ...[(n * 7919) % 9_000_000, (n * 31) % 300_000],
    ],
  );
  await storeImports(owner);
  return { administrator, busiest: first };
}

/** Each has 250 results: half of them say that all is well. */
async function storeImports(owner: (n: number) => number): Promise<void> {
  const db = getDatabase();
  // Imports may exist already. The new ones are taken to have the ids from before + 1 to before +
  // 20,000, and everything below addresses them by that range.
  const before = (await idOf('SELECT MAX(id) AS id FROM imports')) ?? 0;
  // Squaring makes the programs uneven: the remainder runs from 0 to 96, so the names go from 1 to
  // 24, and the remainders 0 to 19, about a fifth of the imports, all give program 1.
  await store(
    'imports',
    ['user_id', 'filename', 'cui', 'company_name', 'software', 'data_import', 'status'],
    imports,
    (n) => [
      ...[owner(n), 'd406.xml', companyCode(3_000_000 + (n % 12_000)), `Clientul ${n % 12_000} SRL`],
      ...[`Programul ${1 + Math.floor(((n * 31) % 97) ** 2 / 400)}`, ago(n / 45), 'verified'],
    ],
  );
  // Ten imports' results, which all others repeat.
  const columns = 'categorie, cod_regula, regula, status, detalii, referinta_legala';
  // The condition that never holds copies the columns of `verificari` without any rows.
  await db.exec(
    `CREATE TABLE sample_results AS SELECT import_id AS sample, ${columns} FROM verificari WHERE 1 = 0`,
  );
  await db.bulkInsert(
    'sample_results',
    ['sample', ...columns.split(', ')],
    Array.from({ length: 10 }, (_, n) => resultsOf(n)).flat(),
  );
  // A thousand imports at a time, joined with the 250 results of the sample that their id's last
  // digit names, make 250,000 rows a statement and 5 million in all. `status` needs its prefix
  // because `imports` has a column of that name too.
  for (let from = before + 1; from <= before + imports; from += 1000) {
    const ofThese = `FROM imports file JOIN sample_results result ON result.sample = file.id % 10
      WHERE file.id BETWEEN ${from} AND ${from + 999}`;
    await db.run(`INSERT INTO verificari (import_id, ${columns}, created_at)
      SELECT file.id, ${columns.replace('status', 'result.status')}, file.data_import ${ofThese}`);
    // Counted from the same join as the insert above, so the counts agree with the results stored
    // for these imports.
    await db.run(`INSERT INTO result_counts (import_id, categorie, cod_regula, status, results, created_at)
      SELECT file.id, categorie, cod_regula, result.status, COUNT(*), file.data_import ${ofThese}
      GROUP BY file.id, categorie, cod_regula, result.status, file.data_import`);
  }
  await db.exec('DROP TABLE sample_results');
  // Every one has partners that the trade register does not know.
  const missing = `'Verificare ONRC', 'ONRC-001', 'avertisment'`;
  // Five rows for each import: n from 0 to 4 goes to before + 1, and 99,999 to before + 20,000.
  // There are 40,000 different partners, so each comes up two or three times. `missing` is written
  // as SQL for the counts below; here its quotes are cut away to give the three values in the
  // order of the columns.
  await store(
    'verificari',
    ['import_id', 'categorie', 'cod_regula', 'status', 'regula', 'detalii', 'referinta_legala'],
    imports * 5,
    (n) => {
      const partner = (n * 7919) % 40_000;
      const details = `CUI ${companyCode(4_000_000 + partner)} (Partenerul ${partner} SRL, furnizor) nu a fost găsit în baza locală ONRC.`;
      return [
        before + 1 + Math.floor(n / 5),
        ...missing.slice(1, -1).split("', '"),
        'Partener',
        details,
        'Legea',
      ];
    },
  );
  const all = `FROM imports file WHERE file.id > ${before}`;
  await db.run(`INSERT INTO result_counts (import_id, categorie, cod_regula, status, results, created_at)
    SELECT file.id, ${missing}, 5, file.data_import ${all}`);
  // Only the first ten imports have their findings worked out, one for each sample; the statement
  // below copies them to the rest.
  for (let sample = 1; sample <= 10; sample += 1) await storeFindings(db, before + sample);
  // Counting in tens from before + 1 keeps the last digit of the id, and so the sample: with
  // `before` at 0, import 27 copies from import 7. The copied text gets the import's own date in
  // place of the first one's.
  await db.run(`INSERT INTO import_findings (import_id, latest, found)
    SELECT file.id, file.data_import, REPLACE(first.found, first.latest, file.data_import)
    FROM imports file JOIN import_findings first ON first.import_id = ${before + 1} + (file.id - ${before + 1}) % 10
    WHERE file.id > ${before + 10}`);
}

function resultsOf(sample: number): Value[][] {
  // Takes about every fifth rule, shifted by the sample. ONRC-001 stays out because storeImports
  // adds those warnings itself and writes their count as exactly 5. A rule's place in this list
  // also settles its status, so within a sample it is either an error or a warning throughout.
  const found = ruleBook.filter(({ code }, n) => (n + sample) % 5 === 0 && code !== 'ONRC-001');
  const wrong = Array.from({ length: 125 }, (_, n) => {
    const { code = '', category = '' } = found[n % found.length] ?? {};
    const details = `Linia ${n}: Contul de ${n % 2 ? 'venituri' : 'cheltuieli'} 607 nu are un cod de taxă (4${n % 2}1).`;
    return [
      sample,
      category,
      code,
      'Ceva greșit',
      (n % found.length) % 3 ? 'avertisment' : 'eroare',
      details,
      'Legea 227/2015',
    ];
  });
  // A rule may stand here and among the wrong ones; the status keeps the two apart when they are
  // counted.
  const fine = Array.from({ length: 125 }, (_, n) => {
    const { code = '', category = '' } = ruleBook[(n + sample) % ruleBook.length] ?? {};
    return [sample, category, code, 'Totul este în regulă', 'ok', 'Fără observații', null];
  });
  return [...wrong, ...fine];
}

async function store(table: string, columns: string[], count: number, row: (n: number) => Value[]) {
  // Only one batch of rows is in memory at a time. The last may be shorter: 15,000 rows go in as
  // 10,000 and 5000.
  for (let first = 0; first < count; first += 10_000) {
    const length = Math.min(10_000, count - first);
    await getDatabase().bulkInsert(
      table,
      columns,
      Array.from({ length }, (_, n) => row(first + n)),
    );
  }
}

async function idOf(statement: string): Promise<number | null> {
  // The statement must name its column `id`. No row and the MAX of an empty table both come out as
  // null, for which the callers put 0.
  return (await getDatabase().get<{ id: number | null }>(statement))?.id ?? null;
}
