/*
 * Uploads partner lists to the comparison route of a running test server and checks the
 * differences, counts and sentences that come back. One fixture import is loaded first and its
 * supplier balances are kept in partners; the lists that should match are built from those same
 * rows, so a reported difference points to the reading or the comparing. compare sends the
 * requests, while workbook and the number formats shape the files. Later tests send altered, wrong
 * and oversized lists, and the last one measures how long the event loop is held up.
 */
import { readdirSync } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { utils, write, type BookType } from '@e965/xlsx';
import { beforeAll, expect, it } from 'vitest';
import type { BalanceComparison } from '../../../contract/balanceComparison.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { zipArchive } from '../../base/documents/zip.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';

const db = getDatabase();
/**
 * These stay unset until beforeAll has run, so nothing that runs while the tests are being
 * collected may read them.
 */
let base: string;
let token: string;
let importId: number;
/** The suppliers on account 401, as the import has them. */
let partners: { code: string; name: string; opening: number; closing: number }[];

beforeAll(async () => {
  ({ base } = await startTestServer());
  const imported = await importFixture(db, soundFile('trading', '2025-08'));
  importId = imported.importId;
  token = generateToken({ id: imported.userId, email: 'ana@exemplu.ro', role: 'user' });
  // Balances are taken as credit less debit, so an amount owed to a supplier is positive. The
  // order by id keeps the first three partners the same from run to run, which the exact sums
  // further down depend on.
  partners = await db.all(
    `SELECT supplier_id AS code, name, opening_credit_balance - opening_debit_balance AS opening,
       closing_credit_balance - closing_debit_balance AS closing
     FROM suppliers WHERE import_id = ? AND account_id = '401' ORDER BY id`,
    [importId],
  );
});

/**
 * Defaults are worked out at each call, so token is read after beforeAll has set it. A fields
 * object that is passed in replaces the default whole: giving type alone sends no accountId.
 */
async function compare(
  name: string,
  content: string | Uint8Array,
  { fields = { type: 'suppliers', accountId: '401' } as Record<string, string>, as = token } = {},
) {
  const form = new FormData();
  for (const [field, value] of Object.entries(fields)) form.append(field, value);
  // An empty name leaves the file part out, which is how the refusal of a form without a file is
  // reached.
  if (name) form.append('file', new Blob([Buffer.from(content)]), name);
  // No content type is set, because fetch writes it itself together with the boundary of the
  // multipart form.
  const reply = await fetch(`${base}/api/imports/${importId}/compare-balanta`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${as}` },
    body: form,
  });
  return { status: reply.status, body: (await reply.json()) as BalanceComparison & { error?: string } };
}

type Row = (string | number | null)[];

/**
 * The rows become the one sheet of the book, with null leaving a cell empty. The bookType decides
 * the format of the bytes: 'xlsx' gives a zip archive, 'biff8' the older binary workbook.
 */
function workbook(bookType: BookType, rows: Row[]): Uint8Array {
  const book = utils.book_new();
  utils.book_append_sheet(book, utils.aoa_to_sheet(rows), 'Balanta');
  return write(book, { bookType, type: 'buffer' }) as Uint8Array;
}

/**
 * Writes 1234.5 as 1.234,50. Grouping is forced so that four-digit amounts get their dot as well.
 */
const romanian = (amount: number) =>
  new Intl.NumberFormat('ro-RO', { minimumFractionDigits: 2, useGrouping: 'always' }).format(amount);
/**
 * Writes 1234.5 as 1,234.50; the comma inside is why the list with commas puts its amounts in
 * quotes.
 */
const english = (amount: number) =>
  new Intl.NumberFormat('en-US', { minimumFractionDigits: 2 }).format(amount);
/**
 * Drops leading zeros, as a program does that stores the code as a number: 00123 becomes 123. The
 * import may hold the longer form, and both must be taken for the same partner.
 */
const plainCode = (code: string) => code.replace(/^0+/, '');

/** Letters of Romanian Windows, which has ş and ţ with cedillas. */
function windows1250(text: string): Uint8Array {
  // The import writes ș and ț with a comma below, which this code page lacks, so they get the
  // bytes of the cedilla letters. The reader has to treat both spellings as one name.
  const letters: Record<string, number> = {
    ă: 0xe3,
    â: 0xe2,
    î: 0xee,
    ș: 0xba,
    ț: 0xfe,
    Ș: 0xaa,
    Ț: 0xde,
    Î: 0xce,
  };
  // Letters without an entry keep their own code, which is right for ASCII. Uint8Array keeps just
  // the low eight bits, so a letter such as ă (0x103) would turn into 3 without its entry.
  return Uint8Array.from([...text], (letter) => letters[letter] ?? letter.charCodeAt(0));
}

/** The same balances as six accounting programs export them. */
const lists: [program: string, file: string, content: () => string | Uint8Array][] = [
  [
    'a plain workbook',
    'balanta.xlsx',
    () =>
      workbook('xlsx', [
        ['Cod Fiscal', 'Denumire', 'Sold inițial', 'Sold final'],
        ...partners.map(({ code, name, opening, closing }) => [
          `RO ${plainCode(code)}`,
          name,
          opening,
          closing,
        ]),
      ]),
  ],
  [
    'an old workbook with titles, two rows of header, an account per partner and a total',
    'BALANTA.XLS',
    () =>
      workbook('biff8', [
        ['Băcănia Dealul Verde SRL'],
        ['Balanță analitică 401 la 31.08.2025'],
        [],
        ['Cont', 'Denumire partener', 'Cod fiscal', 'Sold inițial', null, 'Rulaj', null, 'Sold final', null],
        [null, null, null, 'Debit', 'Credit', 'Debit', 'Credit', 'Debit', 'Credit'],
        ...partners.map(({ code, name, opening, closing }, i) => [
          `401.0000${i}`,
          name,
          Number(plainCode(code)) || code,
          0,
          opening,
          7,
          7,
          0,
          closing,
        ]),
        [null, 'TOTAL', null, 0, 99, 7, 7, 0, 99],
      ]),
  ],
  [
    'text of Romanian Windows with semicolons',
    'balanta.csv',
    () =>
      windows1250(
        ['Cod partener;Denumire;Sold initial D;Sold initial C;Sold final D;Sold final C']
          .concat(
            partners.map(({ name, opening, closing }, i) =>
              [`P${i}`, name, '0,00', romanian(opening), '0,00', romanian(closing)].join(';'),
            ),
          )
          .join('\r\n'),
      ),
  ],
  [
    'text with tabs and a byte-order mark',
    'balanta.csv',
    () =>
      `\uFEFFPartener\tCUI\tSI\tSF\n${partners
        .map(({ code, name, opening, closing }) =>
          [name, code, romanian(opening), romanian(closing)].join('\t'),
        )
        .join('\n')}\n`,
  ],
  [
    'text with commas, amounts in quotes',
    'balanta.csv',
    () =>
      `"CIF","Nume","Cont","Sold initial","Sold final"\n${partners
        .map(
          ({ code, name, opening, closing }) =>
            `"${plainCode(code)}","${name}",401,"${english(opening)}","${english(closing)}"`,
        )
        .join('\n')}\n"1","Altul",4111,5,5\n`,
  ],
  [
    'a page that is called a workbook',
    'balanta.xls',
    () =>
      `<html><body><table><tr><th>CUI</th><th>Denumire</th><th>Solduri inițiale</th><th>Solduri finale</th></tr>${partners
        .map(
          ({ code, name, opening, closing }) =>
            `<tr><td>${code}</td><td>${name}</td><td>${romanian(opening)}</td><td>${romanian(closing)}</td></tr>`,
        )
        .join('')}</table></body></html>`,
  ],
];

// The content is a function called inside the test, because the table is read before beforeAll has
// filled partners. The list of Romanian Windows has made-up codes such as P0, so its partners can
// be matched by name alone.
it.each(lists)('reads the balances of %s', async (_program, file, content) => {
  const { status, body } = await compare(file, content());
  // Checked before the status, so that a failing run shows the words of the refusal and not just a
  // number.
  expect(body.error).toBeUndefined();
  expect(status).toBe(200);
  expect(body.differences).toEqual([]);
  // Equal counts prove that titles, the second header row, the TOTAL row and the row of account
  // 4111 were not taken for partners of account 401.
  expect([body.excelCount, body.saftCount]).toEqual([partners.length, partners.length]);
  expect(body.analysis).toEqual([
    { type: 'ok', text: 'Balanța analitică din Excel se potrivește perfect cu datele din SAF-T.' },
  ]);
});

it('tells what differs, what is missing on either side, and which side the ledger confirms', async () => {
  const [first, second, third, ...others] = partners;
  if (!first || !second || !third) throw new Error('Too few partners');
  // Four cases in one list: the first partner is off by 250.50, the second by a single ban, which
  // must not be reported, the third is replaced by a stranger, and the others stay as they are.
  // The replaced one shows up twice, once for each side.
  const changed = [
    { ...first, closing: first.closing + 250.5 },
    { ...second, closing: second.closing + 0.01 },
    { ...third, name: 'Altcineva SRL', code: '123', closing: 5, opening: 0 },
    ...others,
  ];
  const rows = changed.map(({ code, name, opening, closing }) => [code, name, opening, closing]);
  const { body } = await compare('b.xlsx', workbook('xlsx', [['CIF', 'Denumire', 'SI', 'SF'], ...rows]));
  expect(body.differences.map(({ denumire, diff_sf, _type }) => [denumire, diff_sf, _type])).toEqual([
    [first.name, 250.5, 'diff'],
    ['Altcineva SRL', 5, 'only_excel'],
    [third.name, -third.closing, 'only_saft'],
  ]);
  // The ledger's closing balance equals the sum of the import's partners, which is what lets the
  // analysis say that the uploaded list is the one that is off.
  expect(body.totals.balSF).toBe(body.totals.saftTotalSF);
  // Each text is cut at its first full stop followed by a space, so amounts such as 74.364,94 stay
  // whole. The closing total is 250.50 + 0.01 + 5 less the third partner's 3,112.88, which gives
  // -2,857.37; the opening one is the third partner's 6,153.50, replaced by 0.
  expect(body.analysis.map(({ type, text }) => [type, text.split('. ')[0]])).toEqual([
    ['warning', '3 diferențe între balanța Excel și SAF-T.'],
    ['info', '1 partener există în Excel dar NU în SAF-T (Altcineva SRL)'],
    ['info', `1 partener există în SAF-T dar NU în Excel (${third.name})`],
    ['warning', '1 partener are diferențe semnificative de sold final (>100 lei)'],
    [
      'important',
      'SAF-T analitic (74.364,94) se potrivește cu soldul sintetic GL (74.364,94), dar balanța Excel (71.507,57) ' +
        'diferă cu -2.857,37 lei',
    ],
    ['summary', 'Diferența totală sold final: Excel − SAF-T = -2.857,37 lei'],
    ['summary', 'Diferența totală sold inițial: Excel − SAF-T = -6.153,50 lei.'],
  ]);
});

it('refuses in words what is no such list, keeps no file, and shows nothing to strangers', async () => {
  const header = 'CUI;Denumire\n';
  const stranger = generateToken({ id: await createUser(db), email: 'x@exemplu.ro', role: 'user' });
  // Each entry holds the status, the beginning of the message and a request already under way.
  // Only the beginning is compared, so the advice that follows it may be reworded. The row limit
  // is passed by the header plus 100,000 lines, the cell limit by 20,001 cells in one row.
  const refusals: [number, string, ReturnType<typeof compare>][] = [
    [404, 'Import negăsit', compare('b.csv', header, { as: stranger })],
    [400, 'Fișier lipsă', compare('', '')],
    [400, 'Format neacceptat. ', compare('b.pdf', header)],
    [400, 'Parametri lipsă (type, accountId)', compare('b.csv', header, { fields: { type: 'suppliers' } })],
    [400, 'Nu am detectat coloanele. ', compare('b.csv', 'a;b\n1;2')],
    [400, 'Nu am detectat coloanele. ', compare('b.csv', '')],
    [400, 'Nu am găsit date valide în fișier. ', compare('b.csv', `${header};;\n`)],
    [400, 'Fișierul nu poate fi citit. ', compare('b.xlsx', 'PK\x03\x04 nothing')],
    [413, 'Fișierul despachetat depășește 100 MB. ', compare('b.xlsx', await hugeWorkbook())],
    [413, 'Lista are mai mult de 20 de milioane de litere.', compare('b.xlsx', repeatedText())],
    [413, 'Lista are mai mult de 100.000 de rânduri.', compare('b.csv', header + '1;A\n'.repeat(100_000))],
    [413, 'Lista are un rând cu mai mult de 16.384 de celule.', compare('b.csv', 'a;'.repeat(20_000))],
  ];
  for (const [status, error, reply] of refusals) {
    const { status: answered, body } = await reply;
    expect([answered, body.error?.slice(0, error.length)]).toEqual([status, error]);
  }
  // The import's own file alone.
  expect(readdirSync(settings.uploadsDir)).toHaveLength(1);
});

/** Some 100 KB that unpack to 102 MB; half of them call themselves a folder. */
async function hugeWorkbook() {
  // Each entry of 51 MB stays below the limit of 100 MB; they pass it only when their sizes are
  // added up.
  const blanks = Buffer.alloc(51 * 1024 ** 2, ' ');
  const archive = await buffer(zipArchive(['a.xml', 'b.xml'].map((name) => ({ name, content: blanks }))));
  // The new name is as long as the old one, so the offsets inside the archive still hold. Latin-1
  // turns each byte into one character and back, which leaves the compressed data unchanged. The
  // slash at the end marks a folder, whose size must be counted all the same.
  return Buffer.from(archive.toString('latin1').replaceAll('b.xml', 'b.xm/'), 'latin1');
}

/** The one text that it stores stands in each of its cells. */
function repeatedText() {
  const book = utils.book_new();
  // 101 rows of 400 cells with 30,000 letters each make 1,212,000,000 letters, far over the limit
  // of 20 million.
  const rows = Array.from({ length: 101 }, () => Array<string>(400).fill('A'.repeat(30_000)));
  utils.book_append_sheet(book, utils.aoa_to_sheet(rows), 'Balanta');
  // bookSST stores equal texts once in a shared table, so the file is small and the limit must be
  // kept while cells are read, not by the size of the upload.
  return write(book, { bookType: 'xlsx', type: 'buffer', bookSST: true }) as Uint8Array;
}

it('reads no more than 500 letters of a name, and 500 columns', async () => {
  // The name has 400,000 letters and the code is empty, so the row is listed by its name alone.
  const { body } = await compare('b.csv', `CUI;Denumire;SI;SF\n;${'Alfa'.repeat(100_000)};1;2\n`);
  const [listed] = body.differences.filter(({ _type }) => _type === 'only_excel');
  expect(listed?.denumire).toHaveLength(500);
  // The two headings stand in columns 501 and 502, just past what is read, so the columns count as
  // not found.
  const wide = [[...Array<null>(500).fill(null), 'CUI', 'Denumire']];
  // The outer array has a single row, so join adds no separator and the inner row becomes text
  // with commas. It is uploaded under a workbook's name as well, and the answer is still about the
  // columns.
  for (const file of [workbook('xlsx', wide), wide.join(';')]) {
    expect((await compare('b.xlsx', file)).body.error).toMatch(/^Nu am detectat coloanele/);
  }
});

it('reads a workbook of 20,000 partners while others are answered', async () => {
  const rows = Array.from({ length: 20_000 }, (_, i) => [
    String(i),
    `Partener ${i}`,
    1,
    2,
    'Cluj-Napoca',
    'RON',
  ]);
  // Built once and outside longestWait, because building it holds the event loop and the
  // measurement may be repeated.
  const large = workbook('xlsx', [['CIF', 'Denumire', 'SI', 'SF', 'Oraș', 'Monedă'], ...rows]);
  // A timer notes the time about every 10 ms while the upload is answered; a stretch of work that
  // does not give way appears as one long gap between two notes.
  async function longestWait(): Promise<number> {
    const turns: number[] = [];
    const watch = setInterval(() => turns.push(performance.now()), 10);
    const { body } = await compare('b.xlsx', large);
    clearInterval(watch);
    expect(body.excelCount).toBe(20_000);
    // The first turn has none before it and counts as 0. Turns at 10, 20 and 90 give waits of 0,
    // 10 and 70.
    const waits = turns.map((at, i) => at - (turns[i - 1] ?? at));
    const whole = waits.reduce((sum, wait) => sum + wait, 0);
    // A share of the whole time and not milliseconds, so that a slow machine is judged like a fast
    // one: waits of 10 and 70 give 0.875, which is too much.
    return Math.max(...waits) / whole;
  }
  // On a busy machine everybody waits now and then.
  await expect.poll(longestWait).toBeLessThan(1 / 2);
});
