/*
 * Runs the checks of the file header and of legal form on imported fixture books and compares the
 * rows that they report. Most cases change a fixture, import it and pick one rule's row; where the
 * row is undefined, the rule stayed silent, which differs from an all-clear. Two tests edit the
 * XML text and import it themselves, and one of these goes on to change the stored import. The
 * tables must exist before the first import, so the migration runs ahead of the tests.
 */
import { beforeAll, expect, test } from 'vitest';
import { auditFile, credit, debit, emptyBooks, type AuditFile } from '../../../../test/fixtures/auditFile.ts';
import { asRow, resultsOf, rowsOf } from '../../../../test/fixtures/checkResults.ts';
import { importFixture } from '../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { verifyLegislative } from './legal.ts';

beforeAll(migrate);

const family = { check: verifyLegislative };

/**
 * Gives the first row with the code. LEG-007 can report twice in one run, missing sections before
 * missing sales, and then only the former is seen here.
 */
async function rowOf(code: string, file: AuditFile) {
  return (await rowsOf(family, file)).find(([ofRow]) => ofRow === code);
}

test('sound books give the all-clear rows', async () => {
  const file = auditFile();
  // LEG-002 and LEG-005 have no all-clear, so sound books show no row for them.
  expect(await rowsOf(family, file)).toEqual([
    ['LEG-001', 'ok', 'CUI cu format valid', `CUI: ${file.header.cui}`],
    ['LEG-003', 'ok', 'Perioadă fiscală definită corect', 'Perioada: 3/2025'],
    [
      'LEG-004',
      'ok',
      'Conturile încep cu cifra unei clase',
      'Toate conturile încep cu cifra unei clase din planul de conturi',
    ],
    ['LEG-006', 'ok', 'Facturile de achiziție au număr și dată', '2 facturi verificate'],
  ]);
});

// The prefix RO may be missing or in small letters, and 2 to 10 digits must follow at once. So the
// space in "RO 12345678" and the zero in place of the O in "R012345678" fail, as do 1 digit and 11
// digits. An empty code gives no row at all.
test.each([
  ['RO12345678', 'ok'],
  ['ro12345678', 'ok'],
  ['12', 'ok'],
  ['RO 12345678', 'eroare'],
  ['R012345678', 'eroare'],
  ['1', 'eroare'],
  ['12345678901', 'eroare'],
  ['', undefined],
])('LEG-001: company code "%s"', async (cui, status) => {
  const gives = {
    ok: ['LEG-001', 'ok', 'CUI cu format valid', `CUI: ${cui}`],
    eroare: ['LEG-001', 'eroare', 'CUI invalid', `CUI: ${cui} - format nevalid`],
  };
  expect(await rowOf('LEG-001', emptyBooks({ cui }))).toEqual(status && gives[status as 'ok']);
});

test('LEG-002 and LEG-003: the header names company and period', async () => {
  const header = emptyBooks({ company_name: '' }).xml();
  const xml = header.replace(/<SelectionCriteria>[\s\S]*<\/SelectionCriteria>/, '');
  const { importId } = await importFixture(getDatabase(), xml);
  // The checks run anew at each call, so a changed import row shows up. The slice skips the row of
  // LEG-001, which is reported first.
  const rows = async () => (await resultsOf(family, importId)).map(asRow).slice(1, 3);
  const missing = [
    ['LEG-002', 'eroare', 'Lipsă denumire firmă', 'Denumirea firmei lipsește din header'],
    [
      'LEG-003',
      'eroare',
      'Perioadă fiscală nedefinită',
      'Perioada fiscală nu este specificată corect în header',
    ],
  ];
  expect(await rows()).toEqual(missing);
  // None of these texts has a digit from 1 to 9, so the message must not quote them in brackets.
  for (const perioada of ['0/0 - 0/0', '', null]) {
    await getDatabase().run('UPDATE imports SET perioada = ? WHERE id = ?', [perioada, importId]);
    expect(await rows()).toEqual(missing);
  }
});

test('LEG-004: accounts begin with their class', async () => {
  const file = emptyBooks();
  // Six of the seven accounts are wrong, as only 401 begins with a digit from 1 to 9. The text
  // counts all six but names the first five, so E is left out, and the angle brackets must arrive
  // escaped.
  for (const account of ['0100', '<A12>', '401', 'B', 'C', 'D', 'E']) file.account(account);
  expect(await rowOf('LEG-004', file)).toEqual([
    'LEG-004',
    'avertisment',
    'Conturi cu codificare neconformă',
    '6 conturi nu respectă planul de conturi: 0100, &lt;A12&gt;, B, C, D',
  ]);
});

// Account 1211 is no part of 121, while 121.01 is. A 121 that closes at 0 counts as absent, and a
// 604 that closes at 0 asks for no result.
test.each([
  { accounts: { '604': 5, '1211': 5 }, reported: true },
  { accounts: { '704': 5, '121': 0 }, reported: true },
  { accounts: { '604': 5, '121': 5 }, reported: false },
  { accounts: { '604': 5, '121.01': 5 }, reported: false },
  { accounts: { '604': 0, '401': 5 }, reported: false },
])('LEG-005: closing balances $accounts', async ({ accounts, reported }) => {
  const file = emptyBooks();
  for (const [account, closing_debit_balance] of Object.entries(accounts))
    file.account(account, { closing_debit_balance });
  const gives = [
    'LEG-005',
    'avertisment',
    'Lipsă cont 121 Profit/Pierdere cu cheltuieli/venituri active',
    'Există conturi clasa 6/7 cu solduri dar contul 121 nu are sold',
  ];
  expect(await rowOf('LEG-005', file)).toEqual(reported ? gives : undefined);
});

test('LEG-006: purchase invoices have a number and a date', async () => {
  const file = auditFile();
  // One invoice loses its number and the other its date: either gap makes an invoice incomplete,
  // so both are counted.
  file.purchases[0]!.invoice_no = '';
  file.purchases[1]!.invoice_date = '';
  expect(await rowOf('LEG-006', file)).toEqual([
    'LEG-006',
    'eroare',
    'Facturi de achiziție cu câmpuri obligatorii lipsă',
    '2 facturi fără număr sau dată',
  ]);
  // Without purchase invoices there is neither a finding nor an all-clear.
  expect(await rowOf('LEG-006', emptyBooks())).toBeUndefined();
});

test('LEG-003: a period ends after it begins, and has months', async () => {
  const period = (start_date: string, end_date: string) =>
    rowOf('LEG-003', emptyBooks({ start_date, end_date }));
  const wrong = 'Perioada fiscală nu este specificată corect în header';
  // Both months can be read here, but the end lies before the start. The period has digits to
  // show, so the message quotes it.
  expect(await period('2025-09-01', '2025-08-31')).toMatchObject([
    ...['LEG-003', 'eroare', 'Perioadă fiscală nedefinită', `${wrong} (9/2025 - 8/2025)`],
  ]);
  expect((await period('1-0-1', '30-0-30'))?.[1]).toBe('eroare');
});

test('LEG-009: one finding names the amounts that cannot be read', async () => {
  const file = auditFile();
  file.post([debit('628', 2400), credit('401', 2400)]);
  // A letter O now stands before the digits. Only the first match is replaced, so one amount is
  // unreadable and its credit side stays as it was.
  const xml = file.xml().replace('<Amount>2400.00<', '<Amount>O2400<');
  const { importId } = await importFixture(getDatabase(), xml);
  expect((await resultsOf(family, importId)).map(asRow)).toContainEqual([
    ...['LEG-009', 'eroare', '1 sumă din fișier nu poate fi citită'],
    expect.stringContaining('„O2400” (TransactionLine/DebitAmount/Amount)'),
  ]);
});

test('LEG-007: sales to firms have invoices; what the till sells has none', async () => {
  const file = auditFile();
  file.sales = [];
  const row = await rowOf('LEG-007', file);
  // The title also shows that no finding about missing sections came before this one.
  expect(row?.slice(1, 3)).toEqual(['avertisment', 'Lipsesc facturile emise']);
  expect(row?.[3]).toContain('Jurnalul are vânzări către firme, de pildă în nota ');

  // Neither entry names a firm as customer, not even the one through 4111, so no invoice is
  // expected.
  const till = emptyBooks();
  till.post([debit('5311', 119), credit('707', 100), credit('4427', 19)]);
  till.post([debit('4111', 119), credit('707', 100), credit('4427', 19)]);
  expect(await rowOf('LEG-007', till)).toBeUndefined();
});
