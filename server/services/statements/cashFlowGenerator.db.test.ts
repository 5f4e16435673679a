/*
 * Checks the cash flow statement against small ledgers whose figures can be followed by hand, and
 * against the sound books of the fixtures. Each ledger is built in memory, stored through
 * importFixture and read back by generateCashFlow under the import id it got, so the tests share
 * one database but not their data. The last test needs no import: it gives account codes straight
 * to classifyAccount.
 */
import { beforeAll, expect, test } from 'vitest';
import { credit, debit, emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundCompanies, soundMonths, soundXml } from '../../../test/fixtures/soundBooks/index.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { classifyAccount, generateCashFlow } from './cashFlowGenerator.ts';

beforeAll(migrate);

const db = getDatabase();

test('money by what it was for', async () => {
  const file = emptyBooks();
  file.account('5121', { opening_debit_balance: 1000 });
  file.account('519', { opening_credit_balance: 50 });
  const post = (journal_id: string, ...lines: Parameters<typeof file.post>[0]) =>
    file.post(lines, { journal_id, transaction_id: '1' });
  // The id recurs: a stranger's entry of another journal says nothing of this money.
  post('CUMP', debit('607', 99_999), credit('408', 99_999));
  // The tax comes in with the sale: all 1190 are expected under 704, and 4427 gets no row.
  post('BANCA', debit('5121', 1190), credit('4427', 190), credit('704', 1000));
  post('BANCA', debit('401', 300.1), credit('5121', 300.1));
  post('BANCA', debit('401.02', 0.2), credit('5121', 0.2));
  post('BANCA', debit('404', 700), credit('5121', 700));
  post('BANCA', debit('5121', 5000), credit('1621', 5000));
  // Money that only changes its place, here from bank to cash, is neither a receipt nor a payment.
  post('BANCA', debit('5311', 100), credit('5121', 100));
  post('BANCA', debit('4821.07', 20), credit('5311', 20));
  // Of the 1000 taken from cash, 500 go to the bank and 500 to the supplier, so only 500 are a
  // payment. With the 300.1 above they make the 800.1 expected for 401.
  post('BANCA', debit('5121', 500), debit('401', 500), credit('5311', 1000));
  // Account 519 is itself a treasury account with a credit balance, so this entry is a transfer as
  // well and shows in no activity.
  post('NOTE', debit('5121', 50), credit('519', 50));
  const { importId } = await importFixture(db, file);

  const statement = await generateCashFlow(importId);
  // 4821.07 is grouped by its first four signs but labelled by its whole code, while 401.02
  // becomes the key "401." and stays apart from 401. Payments are 800.1 + 20 + 0.2 = 820.3, and
  // 1190 - 820.3 = 369.7.
  expect(statement.operating).toEqual({
    incasari: [{ key: '704', label: 'Vânzări încasate direct', amount: 1190, count: 1 }],
    plati: [
      { key: '401', label: 'Furnizori', amount: 800.1, count: 2 },
      { key: '4821', label: 'Cont 4821.07', amount: 20, count: 1 },
      { key: '401.', label: 'Furnizori', amount: 0.2, count: 1 },
    ],
    totalIncasari: 1190,
    totalPlati: 820.3,
    flux: 369.7,
  });
  expect(statement.investing.plati).toEqual([
    { key: '404', label: 'Furnizori de imobilizări', amount: 700, count: 1 },
  ]);
  expect(statement.financing.flux).toBe(5000);
  expect(statement.totals).toEqual({ totalIncasari: 6190, totalPlati: 1520.3, fluxNet: 4669.7 });
  // The opening is 1000 in the bank less 50 owed on 519. With the net flow, 950 + 4669.7 = 5619.7,
  // which is what the closing balances give too.
  expect(statement.summary).toMatchObject({ soldInitial: 950, soldFinal: 5619.7, diferenta: 0 });
  expect(statement.treasury).toMatchObject({ banca: 6639.7, casa: -920, alte: -100, total: 5619.7 });
  expect(statement.treasury.detail.map(({ account_id, variatie }) => [account_id, variatie])).toEqual([
    ['5121', 5639.7],
    ['519', -50],
    ['5311', -920],
  ]);

  // An import stored before its flows were kept.
  await db.run('DELETE FROM fluxuri_trezorerie WHERE import_id = ?', [importId]);
  // With both the stored flows and the totals gone, the statement must still come out equal, down
  // to the order of its groups.
  await db.run('UPDATE imports SET journal_totals = NULL WHERE id = ?', [importId]);
  expect(await generateCashFlow(importId)).toEqual(statement);
});

test('the flows of sound books end at the balances of their treasury accounts', async () => {
  for (const company of Object.keys(soundCompanies) as (keyof typeof soundCompanies)[]) {
    for (const month of soundMonths) {
      const { importId } = await importFixture(db, soundXml(company, month));
      const { summary, totals } = await generateCashFlow(importId);
      expect(summary.diferenta, `${company} ${month}`).toBe(0);
      // Without this, an import that yielded no flows and no change of balance would pass the
      // check above.
      expect(totals.fluxNet).not.toBe(0);
    }
  }
});

test('an entry of many parts: takings beside the goods that left, all taxes together, cards paid out', async () => {
  const file = emptyBooks();
  const takings = [debit('5311', 300), credit('707', 300), debit('5125', 63), credit('4427', 63)];
  file.post([...takings, debit('607', 900), credit('371', 900)]);
  file.post([debit('4423', 80), credit('5121', 80), debit('4315', 30), credit('5121', 30)]);
  // Of the 63 taken by card, 61 reach the bank, which is a transfer, and 2 are kept as a fee: only
  // the fee is a payment.
  file.post([debit('5121', 61), credit('5125', 61), debit('627', 2), credit('5125', 2)]);
  const { importId } = await importFixture(db, file);
  const { operating } = await generateCashFlow(importId);
  const amounts = (side: 'incasari' | 'plati') => operating[side].map(({ key, amount }) => [key, amount]);
  expect([amounts('incasari'), amounts('plati')]).toEqual([
    [
      ['707', 300],
      ['4427', 63],
    ],
    [
      ['4423', 80],
      ['4315', 30],
      ['627', 2],
    ],
  ]);
});

test('a bank payment beside a withdrawal of the same sum is still a payment', async () => {
  const file = emptyBooks();
  const withdrawn = [debit('5311', 1000), credit('5121', 1000)];
  // Two debits, 600 and 400, share one credit of 1000 that equals the withdrawal. Matching by sum
  // alone could take the wrong credit for the transfer and lose the payment.
  file.post([...withdrawn, debit('401', 600), debit('401', 400), credit('5121', 1000)]);
  const { importId } = await importFixture(db, file);
  const { operating } = await generateCashFlow(importId);
  expect(operating.plati).toMatchObject([{ key: '401', amount: 1000 }]);
});

test('what is reversed in red never moved, and of an invoice paid in the same entry the partner was', async () => {
  const file = emptyBooks();
  const pay = (amount: number) => [debit('401', amount), credit('5121', amount)];
  // 500 - 500 + 450 leaves 450, and the 70 paid in the next entry make it 520. The reversal must
  // not turn up as a receipt either.
  for (const amount of [500, -500, 450]) file.post(pay(amount));
  file.post([debit('628', 70), credit('401', 70), ...pay(70)]);
  // The debt of 610 is settled with 600, the other 10 being income on 765. Only the 600 left the
  // bank.
  const atAnotherRate = [debit('404', 610), credit('5124', 600), credit('765', 10)];
  file.post([debit('371', 900), credit('401', 900), ...atAnotherRate]);
  // Money given back to a customer.
  file.post([debit('5121', -20), credit('4111', -20)]);
  const { importId } = await importFixture(db, file);
  const { operating, investing } = await generateCashFlow(importId);
  expect(investing.totalPlati).toBe(600);
  expect(operating.incasari).toEqual([]);
  expect(operating.plati.map(({ key, amount }) => [key, amount])).toEqual([
    ['401', 520],
    ['4111', 20],
  ]);
});

test('an import without money', async () => {
  const { importId } = await importFixture(db, emptyBooks());
  const { summary, treasury, operating } = await generateCashFlow(importId);
  expect(summary).toMatchObject({ soldInitial: 0, soldFinal: 0, diferenta: 0 });
  expect(treasury.detail).toEqual([]);
  expect(operating.incasari).toEqual([]);
});

// The cases cover how a code finds its label: 2612 takes 261 over 26 and 2, 2641 has only 26 and 2
// to choose from, and 2152 only 2. 4093 and 4091 part ways although both begin with 409, and 4821
// fits no entry at all.
test.each([
  ['2612', 'investing', 'Acțiuni deținute la filiale'],
  ['2641', 'investing', 'Imobilizări financiare'],
  ['4312', 'operating', 'CAS angajator'],
  ['4315', 'operating', 'CAS'],
  ['4418', 'operating', 'Impozit pe venit'],
  ['4091', 'operating', 'Furnizori – debitori'],
  ['4093', 'investing', 'Avansuri pt imobilizări corporale'],
  ['2152', 'investing', 'Alte imobilizări'],
  ['5081', 'investing', 'Investiții pe termen scurt'],
  ['4551', 'financing', 'Sume datorate asociaților/acționarilor'],
  ['4821', 'operating', 'Cont 4821'],
])('%s is %s: %s', (account, category, label) => {
  expect(classifyAccount(account)).toEqual({ category, label });
});
