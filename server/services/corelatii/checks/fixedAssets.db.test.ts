/*
 * Imports small made-up books into a database and compares what the fixed-asset threshold check
 * reports with the expected rows. Each test builds its own file with purchase lines on inventory
 * and asset accounts, has it imported, and reads the results by the shared `family`. Between them
 * the tests cover prices right at the threshold, prices in foreign currency and the choice of the
 * threshold by the period's end. The migration has to run before the first import, since the tests
 * work on the one database handle.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { auditFile, emptyBooks, type AuditFile } from '../../../../test/fixtures/auditFile.ts';
import { resultsOf, rowsOf } from '../../../../test/fixtures/checkResults.ts';
import { importFixture } from '../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { verifyPlafonObiectInventarMijlocFix } from './fixedAssets.ts';

beforeAll(migrate);

const db = getDatabase();
const family = { check: verifyPlafonObiectInventarMijlocFix };

/**
 * Puts every price on one invoice, which matters for PLF-002: it looks at what else stands on the
 * same invoice and account. With a quantity of 2 the amount is twice the price, so a check that
 * compared amounts would take 2499.99 for 4999.98. The `<` in the number shows where texts are
 * escaped.
 */
function bought(file: AuditFile, prices: [account_id: string, unit_price: number, description?: string][]) {
  const lines = prices.map(([account_id, unit_price, description = 'Birou']) => ({
    account_id,
    description,
    quantity: 2,
    unit_price,
    amount: 2 * unit_price,
  }));
  return file.purchase({ supplier: 'Mobila SRL', invoice_no: 'F<1', lines });
}

test('the threshold of 2025: inventory items below it, fixed assets from it up', async () => {
  const file = emptyBooks();
  // Only two findings come of these eight lines. The equal lines on 303.1 count once, 214 is a
  // cent below, and 303 and the first 2131 are on the right side. A price of 0 is passed over, and
  // 231 and 3021 begin with neither 21 nor 303.
  bought(file, [
    ['214', 2499.99, ''],
    ['303.1', 2500, 'Laptop <15">'],
    ['303.1', 2500, 'Laptop <15">'],
    ['303', 2499.99],
    ['2131', 2500],
    ['2131', 0],
    ['231', 100],
    ['3021', 9000],
  ]);
  // Neither a second account of the supplier nor another's invoice of that number repeats a row.
  file.supplier('Mobila SRL', { account_id: '404' });
  file.purchase({ supplier: 'Alt SRL', invoice_no: 'F<1', lines: [{ account_id: '628', amount: 1 }] });
  const law = 'OMFP 1802/2014 - Definiție imobilizări corporale';
  const { importId } = await importFixture(db, file);
  const subject = { kind: 'purchase', code: 'F&lt;1', id: expect.any(Number), line: expect.any(Number) };
  expect(await resultsOf(family, importId)).toEqual([
    {
      categorie: 'Erori contabile',
      cod_regula: 'PLF-001',
      status: 'avertisment',
      regula: 'Obiect inventar peste plafonul MF: Laptop <15">',
      detalii:
        'Fact. F&lt;1/01.03.2025: Laptop &lt;15&quot;&gt;, preț 2.500,00 RON pe cont 303.1. ' +
        'Peste plafonul de 2.500 RON => ar trebui încadrat ca mijloc fix (cls 21)',
      valoare_asteptata: 2500,
      valoare_gasita: 2500,
      diferenta: 0,
      referinta_legala: law,
      subject,
    },
    {
      categorie: 'Erori contabile',
      cod_regula: 'PLF-002',
      status: 'avertisment',
      regula: 'Mijloc fix sub plafonul OI: F<1',
      detalii:
        'Fact. F&lt;1/01.03.2025: preț 2.499,99 RON pe cont 214. ' +
        'Sub plafonul de 2.500 RON => ar trebui încadrat ca obiect de inventar (303)',
      valoare_asteptata: 2500,
      valoare_gasita: 2499.99,
      diferenta: 0.01,
      referinta_legala: law,
      subject,
    },
  ]);
  expect(await rowsOf(family, auditFile())).toEqual([]);
});

test('a price in another currency counts in lei', async () => {
  const file = emptyBooks();
  const euro = { currency_code: 'EUR', exchange_rate: 5 };
  // The amount is quantity times price times the rate of 5, in lei. A price of 600 EUR gives 6000
  // / 2 = 3000 lei and passes 2500, though 600 alone would not; 400 EUR gives 2000 and stays
  // below.
  const bought = (account_id: string, unit_price: number) => ({
    account_id,
    unit_price,
    quantity: 2,
    amount: 10 * unit_price,
    currency_amount: 2 * unit_price,
    description: 'Laptop',
    ...euro,
  });
  file.purchase({ supplier: 'Mobila SRL', lines: [bought('303', 600), bought('2131', 400)] });
  expect((await rowsOf(family, file)).map(([code, , , , , found]) => [code, found])).toEqual([
    ['PLF-001', 3000],
    ['PLF-002', 2000],
  ]);
});

test('the end of the period decides on the threshold, and today where the file names none', async () => {
  const reported = async (start_date: string, end_date: string) => {
    const file = emptyBooks({ start_date, end_date });
    bought(file, [
      ['303', 3000],
      ['2131', 4000],
    ]);
    const { importId } = await importFixture(db, file);
    // Without a year in the import `periodOf` falls back to today's date in Romania.
    if (end_date === '') await db.run('UPDATE imports SET period_end_year = 0 WHERE id = ?', [importId]);
    return (await resultsOf(family, importId)).map((row) => [row.cod_regula, row.valoare_asteptata]);
  };
  // The two prices are chosen so that each threshold trips one rule: at 2500 the 3000 on 303 is
  // too much, at 5000 the 4000 on 2131 is too little.
  const [until2025, from2026] = [[['PLF-001', 2500]], [['PLF-002', 5000]]];
  expect(await reported('2025-12-01', '2025-12-31')).toEqual(until2025);
  expect(await reported('2025-12-01', '2026-01-31')).toEqual(from2026);

  // Midnight has passed in Romania, not yet on a server that runs on UTC.
  vi.useFakeTimers({ now: new Date('2025-12-31T22:30:00Z'), toFake: ['Date'] });
  try {
    expect(await reported('', '')).toEqual(from2026);
  } finally {
    // Restored even when the expectation fails, or later code would go on with the faked date.
    vi.useRealTimers();
  }
});
