/*
 * Tests when documents with the same number, partner and date are reported as one invoice entered
 * twice, and when merely as sharing a number. The cases go through equal sums, differing sums,
 * reversals, exchange rates, and documents without lines or date. The first test keeps adding to
 * one file, so each expectation there rests on the purchases entered before it.
 */
import { beforeAll, expect, test } from 'vitest';
import { auditFile, emptyBooks } from '../../../../test/fixtures/auditFile.ts';
import { rowsOf } from '../../../../test/fixtures/checkResults.ts';
import { migrate } from '../../../migrate/index.ts';
import { verifyFacturiDublate } from './duplicateInvoices.ts';

beforeAll(migrate);

const family = { check: verifyFacturiDublate };

test('an invoice is recorded once', async () => {
  const file = auditFile();
  // The purchases share one number and by default one date, so supplier, amount and date decide
  // what is a copy. The ampersand shows that the title stays plain text while the details are
  // escaped.
  const buy = (supplier: string, amount: number, invoice_date = '2025-03-05') =>
    file.purchase({ supplier, invoice_no: 'A&1', invoice_date, lines: [{ account_id: '628', amount }] });
  const { supplier_id } = buy('Unu SRL', 100.1);
  // Another supplier numbers his invoices too, and the same one may begin anew.
  buy('Doi SRL', 5000);
  // One day later is enough to make it another invoice.
  buy('Unu SRL', 700, '2025-03-06');
  expect(await rowsOf(family, file)).toEqual([
    [
      'DUB-001',
      'ok',
      'Nicio factură dublată la aceeași dată',
      'Nicio factură de cumpărare sau vânzare nu apare de mai multe ori cu același număr, partener și dată',
    ],
  ]);

  // An invoice may be entered in parts.
  buy('Unu SRL', 100.2);
  // 100.10 and 100.20 lie further apart than the five bani allowed for rounding, and their lines
  // differ too, so this is a notice and not an error.
  expect(await rowsOf(family, file)).toEqual([
    [
      'DUB-001',
      'info',
      'Factura cumpărare A&1 - același număr la 2 documente diferite',
      `Numărul A&amp;1 de la furnizor Unu SRL (${supplier_id}) din data 05.03.2025 stă pe 2 documente cu linii și sume ` +
        'diferite. Poate fi o factură înregistrată pe părți; dacă e aceeași factură, introdusă încă o dată cu altă ' +
        'valoare, ștergeți copia.',
    ],
  ]);

  // Entered once more, it may be rounded differently.
  buy('Unu SRL', 100.05);
  // 100.05 is within five bani of 100.10 but not of 100.20. Two documents count as copies, and
  // 100.05 + 100.10 gives the 200.15.
  expect(await rowsOf(family, file)).toEqual([
    [
      'DUB-001',
      'eroare',
      'Factura cumpărare A&1 - 2 apariții',
      `Factura A&amp;1 de la furnizor Unu SRL (${supplier_id}) din data 05.03.2025 apare de 2 ori ` +
        '(același număr, furnizor și dată). Risc de deducere dublă TVA și cheltuieli. ' +
        'Valoare estimată: 200,15 RON.',
      null,
      200.15,
    ],
  ]);

  // What is taken back is no copy.
  buy('Unu SRL', -100.1);
  // The two reversals use up two of the three purchases, and a single one left is no repetition.
  buy('Unu SRL', -100.2);
  expect((await rowsOf(family, file)).map(([, status]) => status)).toEqual(['ok']);
});

test('the reports of two tills may share a number', async () => {
  const file = emptyBooks();
  for (const amount of [900, 1200]) {
    file.sale({
      customer: 'Vânzări cu amănuntul',
      invoice_no: 'Z 12',
      lines: [{ account_id: '707', amount }],
    });
  }
  // No DUB-001 row appears although there are no purchases: the all-clear speaks for both kinds
  // and is held back when sales repeat.
  expect(await rowsOf(family, file)).toEqual([
    [
      'DUB-002',
      'info',
      'Factura vânzare Z 12 - același număr la 2 documente diferite',
      expect.stringContaining('Pot fi rapoarte de la case de marcat diferite'),
    ],
  ]);
});

test('an invoice in euro is the same at another rate, and with its lines in another order', async () => {
  const file = emptyBooks();
  const enter = (exchange_rate: number, prices: number[]) => {
    const lines = prices.map((price) => {
      const euro = { currency_code: 'EUR', currency_amount: price, exchange_rate };
      return { account_id: '628', amount: price * exchange_rate, unit_price: price, ...euro };
    });
    file.purchase({ supplier: 'Unu SRL', invoice_no: '7', lines });
  };
  // 1,500 euro comes to 7,455 lei at one rate and 7,470 at the other, so the sums do not match and
  // the lines have to decide.
  enter(4.97, [1000, 500]);
  enter(4.98, [500, 1000]);
  expect((await rowsOf(family, file)).map(([code, status]) => `${code} ${status}`)).toEqual([
    'DUB-001 eroare',
  ]);
});

test('sales too; an invoice without lines or date counts as any other', async () => {
  const file = emptyBooks();
  const sell = () =>
    file.sale({ customer: 'Unu SRL', invoice_no: '7', lines: [{ account_id: '704', amount: 9 }] });
  const { customer_id } = sell();
  sell();
  sell();
  for (const supplier of ['Doi SRL', 'Doi SRL']) {
    // The date is blanked on the finished record, and the message then shows a question mark. With
    // no lines both documents come to 0, which counts as an equal sum.
    Object.assign(file.purchase({ supplier, invoice_no: '7', lines: [] }), { invoice_date: '' });
  }
  // Purchases are reported first, although the sales were entered before them.
  expect(await rowsOf(family, file)).toEqual([
    [
      'DUB-001',
      'eroare',
      'Factura cumpărare 7 - 2 apariții',
      expect.stringMatching(/din data \? apare de 2 ori .* Valoare estimată: 0,00 RON\.$/),
      null,
      0,
    ],
    [
      'DUB-002',
      'eroare',
      'Factura vânzare 7 - 3 apariții',
      `Factura 7 de la client Unu SRL (${customer_id}) din data 01.03.2025 apare de 3 ori ` +
        '(același număr, client și dată). Risc de declarare dublă a veniturilor și TVA colectată.',
    ],
  ]);
});
