/*
 * Compares the balances of suppliers and customers, summed by account, with those of the accounts
 * themselves, and checks the rows that result. The cases plant partners and an account in empty
 * books, import them and run one of the two checks. A difference is the account's balance less the
 * partners' sum, so it is negative where the partners have more. Supplier rows are warnings,
 * customer rows are errors, and an all-clear tells how many accounts were compared.
 */
import { beforeAll, expect, test } from 'vitest';
import { auditFile, emptyBooks, type AuditFile } from '../../../../test/fixtures/auditFile.ts';
import { asRow, resultsOf, rowsOf } from '../../../../test/fixtures/checkResults.ts';
import { importFixture } from '../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { fmtNum } from '../../../utils/money.ts';
import { verifyCustomerBalances, verifySupplierBalances } from './partnerBalances.ts';

beforeAll(migrate);

const suppliers = { check: verifySupplierBalances };
const customers = { check: verifyCustomerBalances };

const suppliersClear = (count: number) => [
  'FRN-001',
  'ok',
  'Solduri finale analitice furnizori concordă cu soldurile sintetice',
  `Verificat pe ${count === 1 ? '1 cont' : `${count} conturi`}`,
];
const customersClear = (count: number) => [
  'CLI-001',
  'ok',
  'Solduri analitice clienți concordă cu soldurile sintetice',
  `Verificat pe ${count === 1 ? '1 cont' : `${count} conturi`}`,
];
/**
 * The row ends with the two bare amounts, the account's first, although the sentence names the
 * partners' total first. The remark in the details carries the account code and must match to the
 * letter.
 */
const supplierRow = (account: string, synthetic: number, analytic: number, difference: number) => [
  'FRN-001',
  'avertisment',
  `Sold analitic furnizori ≠ sold sintetic cont ${account}`,
  `Cont ${account}: Total furnizori analitic=${fmtNum(analytic)}, Sold sintetic=${fmtNum(synthetic)} ` +
    `(diferență: ${fmtNum(difference)}).\n<!--COMPARE:suppliers:${account}-->`,
  synthetic,
  analytic,
];

/** Two suppliers of an account with those closing balances, and the account with its own. */
function closing(account: string, [first, second]: [number, number], stated: number, side = 'credit') {
  // Returns a function that plants, so that the table can hold cases before any file exists.
  // `stated` is what the account claims: [600, 400] against 1000.02 is a difference of 0.02.
  return (file: AuditFile) => {
    const balance = (amount: number) => ({
      account_id: account,
      closing_debit_balance: side === 'debit' ? amount : 0,
      closing_credit_balance: side === 'credit' ? amount : 0,
    });
    file.supplier('Papetărie SRL', balance(first));
    file.supplier('Servicii Contabile SRL', balance(second));
    file.account(account, balance(stated));
  };
}

// Up to one cent is tolerated: 1000.01 against 1000 is clear, 1000.02 is reported.
test.each<{ name: string; plant: (file: AuditFile) => void; gives: unknown[][] }>([
  { name: 'no suppliers', plant: () => undefined, gives: [] },
  {
    name: 'one cent is rounding',
    plant: closing('401', [600, 400], 1000.01),
    gives: [suppliersClear(1)],
  },
  {
    name: 'two cents are not',
    plant: closing('401', [600, 400], 1000.02),
    gives: [supplierRow('401', 1000.02, 1000, 0.02)],
  },
  {
    name: 'an advance stands on the debit side, an analytic account like its synthetic one',
    // 4091 is compared on its debit side, 40 - 50 = -10. The suppliers of 401.01 are held against
    // 401.01 itself, 4 - 10 = -6.
    plant(file) {
      closing('4091', [30, 20], 40, 'debit')(file);
      closing('401.01', [5, 5], 4)(file);
    },
    gives: [supplierRow('4091', 40, 50, -10), supplierRow('401.01', 4, 10, -6)],
  },
  {
    name: 'a supplier who was paid too much counts against the others',
    plant(file) {
      // The first supplier closes with 30 on the debit side, the second with 100 on the credit
      // side: 100 - 30 = 70, just what the account states.
      closing('401', [0, 100], 70)(file);
      file.supplier('Papetărie SRL').closing_debit_balance = 30;
    },
    gives: [suppliersClear(1)],
  },
  {
    name: 'opening balances and suppliers without an account do not count',
    plant(file) {
      closing('401', [600, 400], 1000)(file);
      // Either amount would upset the sum of 1000 if it counted: the 77 is an opening balance, and
      // the 9 belongs to no account.
      file.supplier('Papetărie SRL').opening_credit_balance = 77;
      file.supplier('Fără cont SRL', { account_id: '', closing_credit_balance: 9 });
    },
    gives: [suppliersClear(1)],
  },
])('FRN-001: $name', async ({ plant, gives }) => {
  const file = emptyBooks();
  plant(file);
  expect(await rowsOf(suppliers, file)).toEqual(gives);
});

test('FRN-001: an account that the chart lacks is not compared', async () => {
  const file = emptyBooks();
  closing('401', [600, 400], 1000)(file);
  file.supplier('Papetărie SRL', { account_id: '462', closing_credit_balance: 5 });
  const { importId } = await importFixture(getDatabase(), file);
  // The account is deleted after the import, so the supplier's 5 on 462 has nothing to be compared
  // with. It gives no finding and is not counted in the all-clear either, which still says 1
  // account.
  await getDatabase().run('DELETE FROM conturi WHERE import_id = ? AND account_id = ?', [importId, '462']);
  expect((await resultsOf(suppliers, importId)).map(asRow)).toEqual([suppliersClear(1)]);
});

test('CLI-001 and CLI-002: customers open and close with their account', async () => {
  const file = emptyBooks();
  // On 4111 the customers open with 100 + 20 = 120 against 125, a difference of 5. They close with
  // 300.5 - 0.5 = 300 against 290, a difference of -10.
  file.customer('Atelier Nord SRL', { opening_debit_balance: 100, closing_debit_balance: 300.5 });
  file.customer('Librăria Veche SRL', {
    opening_debit_balance: 20,
    closing_debit_balance: 0,
    closing_credit_balance: 0.5,
  });
  file.account('4111', { opening_debit_balance: 125, closing_debit_balance: 290 });
  // The same customer again, now on an account with credit balances. The opening 50 agrees and
  // gives no row; the closing 10 against 12 is a difference of 2, positive as on the debit side.
  file.customer('Atelier Nord SRL', {
    account_id: '419',
    opening_credit_balance: 50,
    closing_credit_balance: 10,
  });
  file.account('419', { opening_credit_balance: 50, closing_credit_balance: 12 });
  expect(await rowsOf(customers, file)).toEqual([
    [
      'CLI-001',
      'eroare',
      'SI clienți ≠ SI balanță cont 4111',
      'Sold inițial analitic clienți: 120,00, sold inițial sintetic: 125,00 (diferență: 5,00).\n' +
        '<!--COMPARE:customers:4111:si-->',
      125,
      120,
    ],
    [
      'CLI-002',
      'eroare',
      'SF clienți ≠ SF balanță cont 4111',
      'Sold final analitic clienți: 300,00, sold final sintetic: 290,00 (diferență: -10,00).\n' +
        '<!--COMPARE:customers:4111:sf-->',
      290,
      300,
    ],
    [
      'CLI-002',
      'eroare',
      'SF clienți ≠ SF balanță cont 419',
      'Sold final analitic clienți: 10,00, sold final sintetic: 12,00 (diferență: 2,00).\n' +
        '<!--COMPARE:customers:419:sf-->',
      12,
      10,
    ],
  ]);
});

test('sound books give the all-clear rows', async () => {
  expect(await rowsOf(suppliers, auditFile())).toEqual([suppliersClear(1)]);
  expect(await rowsOf(customers, auditFile())).toEqual([customersClear(1)]);
  // Without customers nothing was compared, so there is no all-clear.
  expect(await rowsOf(customers, emptyBooks())).toEqual([]);
});
