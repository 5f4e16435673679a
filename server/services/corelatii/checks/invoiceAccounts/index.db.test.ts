/*
 * Feeds made-up audit files to the whole family of invoice account checks and compares the rows
 * that come back, texts and amounts included. A case starts from empty or sound books, adds or
 * spoils entries, and hands the file to rowsOf. Most cases go through errorsIn, so the expected
 * list must hold what any rule of the family objects to, and entries that must pass stand beside
 * those that must fail. Rows follow the order of the rules, and within a rule the order in which
 * lines are read. Expected texts are written out in full, so a changed wording, number format or
 * escape shows up here.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import {
  auditFile,
  credit,
  debit,
  emptyBooks,
  type AuditFile,
} from '../../../../../test/fixtures/auditFile.ts';
import { rowsOf } from '../../../../../test/fixtures/checkResults.ts';
import { migrate } from '../../../../migrate/index.ts';
import { fmtNum } from '../../../../utils/money.ts';
import { verifyConturiEronateInFacturi } from './index.ts';

// The cases share one migrated database: its tables must stand before the first file is checked.
beforeAll(migrate);

const family = { check: verifyConturiEronateInFacturi };

/** The errors of the whole family, so a case also shows that the other rules keep silent. */
async function errorsIn(file: AuditFile) {
  // The all-clears are dropped here, so a rule that gives no row at all goes unnoticed; cases
  // where that matters ask rowsOf itself.
  return (await rowsOf(family, file)).filter(([, status]) => status !== 'ok');
}

// The list follows the order in which the rules report, not their numbers: CNT-017 to CNT-019 come
// between CNT-014 and CNT-015. A row has four fields here; a finding with an amount adds a null
// and that amount.
describe('the rows of a file', () => {
  const allClear = [
    [
      'CNT-001',
      'Toate conturile din facturi există în planul de conturi',
      'Verificat conturile din facturile de cumpărare și vânzare, fără liniile de 0 lei',
    ],
    [
      'CNT-002',
      'Conturile liniilor diferă de contul partenerului',
      'Nicio linie de factură nu are contul identic cu cel al furnizorului/clientului',
    ],
    [
      'CNT-003',
      'Niciun cont de venit pe facturi cumpărare (debit)',
      'Nicio linie de factură cumpărare nu are un leu sau mai mult pe debitul unui cont de venit (cls 7)',
    ],
    [
      'CNT-004',
      'Sume în lei conform cursului pe facturi cumpărare',
      'Liniile de factură cumpărare în valută cu curs declarat au suma în lei corectă (diferențele sub 10 lei sunt considerate rotunjiri; cursul lipsă este opțional și nu se semnalează).',
    ],
    [
      'CNT-005',
      'Fără curs valutar pe facturi cumpărare RON',
      'Toate liniile de factură cumpărare în RON au cursul valutar 0 sau 1',
    ],
    [
      'CNT-006',
      'Valoare = cantitate × preț pe facturi',
      'Liniile de factură (cumpărare și vânzare) cu valoare peste 0, cantitate și preț au valoarea consistentă cu cantitate × preț unitar, în limita toleranței de rotunjire (max(10 RON, cantitate × pasul ultimei zecimale a prețului)).',
    ],
    [
      'CNT-007',
      'Niciun ID de furnizor cu prefix de client în jurnal',
      'Niciun SupplierID din jurnal nu începe cu prefixul 08 (prefix clienți)',
    ],
    [
      'CNT-008',
      'ID furnizor sau client completat în jurnal',
      'Nicio linie din jurnal nu are simultan SupplierID și CustomerID = 0',
    ],
    [
      'CNT-009',
      'Fără ID propriu la plăți către furnizori (cont 40x)',
      'Niciun debit din jurnal pe cont 40x nu folosește ID-ul propriu ca SupplierID',
    ],
    [
      'CNT-010',
      'Fără ID propriu la încasări de la clienți (cont 41x)',
      'Niciun credit din jurnal pe cont 41x nu folosește ID-ul propriu ca CustomerID',
    ],
    [
      'CNT-011',
      'TaxType completat pe conturi de venit',
      'Toate liniile de jurnal pe conturi de venit (cls 7) au TaxType completat',
    ],
    [
      'CNT-012',
      'TaxCode completat pe conturi de venit',
      'Toate liniile de jurnal pe conturi de venit (cls 7) au TaxCode completat',
    ],
    [
      'CNT-013',
      'Sume în lei conform cursului pe debit în jurnal',
      'Liniile de jurnal cu debit în valută și curs declarat, în afara conturilor de TVA (442), au valoarea în lei dată de curs, singure sau cu diferența de curs din aceeași notă (diferențele sub 10 lei sunt considerate rotunjiri; pe 5121, 5125 și 5311, unde valuta devine lei, cursul poate diferi cu până la 10%; cursul lipsă este opțional și nu se semnalează).',
    ],
    [
      'CNT-014',
      'TaxCode corect pe conturi 401/4111',
      'Liniile de jurnal pe conturi 401/4111 au TaxCode = 000000 sau repetă codul pe care îl are și linia de bază a notei (codurile 6xx, ale altor taxe, nu se verifică aici)',
    ],
    [
      'CNT-017',
      'TaxCode completat pe conturi venituri/cheltuieli (jurnal)',
      'Facturile înregistrate în jurnal au cod de taxă pe conturile de venituri (cls 7) și cheltuieli (cls 6) care cer unul.',
    ],
    [
      'CNT-018',
      'TaxCode completat pe conturi venituri/cheltuieli (facturi)',
      'Liniile de factură de cel puțin un leu pe conturi de venituri și cheltuieli au cod de taxă la operațiunile cu TVA.',
    ],
    [
      'CNT-019',
      'Fără venituri pe achiziții și fără cheltuieli pe vânzări',
      'În afara reducerilor și a rotunjirilor sub un leu, nicio factură de achiziție nu folosește conturi de venituri și nicio factură de vânzare nu folosește conturi de cheltuieli.',
    ],
    [
      'CNT-015',
      'TaxCode consistent cu TaxType 3xx',
      'Liniile de jurnal cu TaxType 3xx și TaxCode completat au un cod care începe cu 0 sau 3',
    ],
    [
      'CNT-016',
      'TaxType 301/302 corect asociat la 4423/4424',
      'Toate liniile de jurnal cu TaxType 301/302 sunt pe conturi 4423/4424',
    ],
  ].map(([code, ...texts]) => [code, 'ok', ...texts]);

  // Empty books must give the same rows as sound ones: a rule without lines to read has no errors,
  // and applyRules then reports its all-clear. A new rule needs its row in the list above, at its
  // own place.
  test('sound books and empty ones give the all-clear of every rule, in order', async () => {
    expect(await rowsOf(family, auditFile().next())).toEqual(allClear);
    expect(await rowsOf(family, emptyBooks())).toEqual(allClear);
  });

  // Compares codes and states in one sequence, which shows that errors replace the all-clear of
  // their rule and leave its neighbours where they were.
  test('errors stand in the place of their rule, purchases before sales', async () => {
    const file = emptyBooks();
    // The sale is made before the purchase, so the order of the rows can't come from the order of
    // making: applyRules reads purchases first.
    const sale = file.sale({ customer: 'A SRL', lines: [{ account_id: '704', amount: 9 }] });
    const purchase = file.purchase({ supplier: 'B SRL', lines: [{ account_id: '628', amount: 9 }] });
    // Changed after the invoices are made, the two accounts are missing from the chart. That gives
    // two errors of CNT-001.
    sale.lines[0]!.account_id = '7041';
    purchase.lines[0]!.account_id = '6281';
    // An emptied code on the revenue line of the journal is for CNT-012 alone; CNT-011 asks for
    // the type, which stays filled in.
    file.journalLine('704').tax_code = '';
    const rows = await rowsOf(family, file);
    expect(rows.map(([code, status]) => `${code} ${status}`)).toEqual(
      allClear.flatMap(([code]) =>
        code === 'CNT-001'
          ? [`${code} eroare`, `${code} eroare`]
          : [`${code} ${code === 'CNT-012' ? 'eroare' : 'ok'}`],
      ),
    );
    // 6281 is the account of the purchase, though the sale with 7041 was made first.
    expect(rows[0]?.[2]).toBe('Cont 6281 lipsă din planul de conturi');
  });
});

describe('accounts of invoice lines', () => {
  // Two partners share each invoice number, and one invoice bears the unknown account twice.
  // Expected is one row per invoice, dated by the right one of the two.
  test('CNT-001: an account is missing from the chart', async () => {
    const file = emptyBooks();
    // Every seller has an invoice 1: only one of them bears the unknown account.
    const [line] = file.purchase({
      supplier: 'A SRL',
      invoice_no: '1',
      invoice_date: '2025-03-04',
      lines: [{ account_id: '628', amount: 100 }],
    }).lines;
    // Its account is in the chart. If lines were tied to invoices by number alone, this invoice
    // would get an error too, or lend the other its date.
    file.purchase({ supplier: 'B SRL', invoice_no: '1', lines: [{ account_id: '628', amount: 5 }] });
    const sale = file.sale({
      customer: 'C SRL',
      invoice_no: 'V<1>',
      lines: [{ account_id: '704', amount: 10 }],
    });
    // Dated the 20th, while the row must show 01.03.2025, the date of the other invoice with this
    // number.
    file.sale({
      customer: 'D SRL',
      invoice_no: 'V<1>',
      invoice_date: '2025-03-20',
      lines: [{ account_id: '704', amount: 5 }],
    });
    // The account must change before the next step copies the line: otherwise the copy would keep
    // 628, and nothing would show that a repeated account is reported once.
    line!.account_id = '6289';
    file.purchases[0]!.lines.push({ ...line!, line_number: 2 });
    sale.lines[0]!.account_id = '7049';

    // The end of both texts is the same, whichever side the invoice is on. The number V<1> must
    // come out escaped, since details are expected as markup.
    const text =
      'nu există în secțiunea GLA (planul de conturi). Nu veți putea corela facturile cu jurnalul.';
    expect(await errorsIn(file)).toEqual([
      [
        'CNT-001',
        'eroare',
        'Cont 6289 lipsă din planul de conturi',
        `Factura cumpărare 1/04.03.2025: contul 6289 ${text}`,
      ],
      [
        'CNT-001',
        'eroare',
        'Cont 7049 lipsă din planul de conturi',
        `Factura vânzare V&lt;1&gt;/01.03.2025: contul 7049 ${text}`,
      ],
    ]);
  });

  // The rule must compare a line with the account of its own invoice's partner, whatever other
  // invoices with the same number hold.
  test('CNT-002: a line stands on the account of its own partner', async () => {
    const file = emptyBooks();
    // Line number 0 is shown as "-" in the text. The code 000000 is what CNT-014 accepts on 401
    // and 4111, so these accounts call up no second rule.
    const invoice = (supplier: string, partnerAccount: string, account_id: string) =>
      file.purchase({
        supplier,
        invoice_no: '1',
        account_id: partnerAccount,
        lines: [{ account_id, amount: 100, line_number: 0, tax_code: '000000' }],
      });
    file.supplier('Fiii & <Fiii> SRL');
    // The partner stands once more on another account, under another name.
    file.supplier('Fiii & <Fiii> SRL', { account_id: '408' }).name = 'Fiii SRL';
    // The line and the partner both stand on 401, which is the error. One row is expected although
    // the supplier is in the list twice, and it bears the name that belongs to 401, not the one
    // beside 408.
    invoice('Fiii & <Fiii> SRL', '401', '401');
    // Each line's account is the partner's of the other invoice 1.
    invoice('B SRL', '404', '462');
    // With the invoice before it this makes a cross: 404 with a line on 462, and 462 with a line
    // on 404. Matched by number alone, both would be errors; matched by partner, neither is.
    invoice('C SRL', '462', '404');
    file.sale({
      customer: 'D SRL',
      invoice_no: 'V1',
      lines: [{ account_id: '4111', amount: 100, tax_code: '000000' }],
    });
    // Without customers in the file the error on 4111 must still be found; its text merely leaves
    // out the name in brackets.
    file.customers.length = 0;

    expect(await errorsIn(file)).toEqual([
      [
        'CNT-002',
        'eroare',
        'Cont linie = cont furnizor: 1',
        'Factura cumpărare 1/01.03.2025 linia -: contul liniei (401) este identic cu contul furnizorului ' +
          '(Fiii &amp; &lt;Fiii&gt; SRL). Conturile trebuie să fie de natură diferită.',
      ],
      [
        'CNT-002',
        'eroare',
        'Cont linie = cont client: V1',
        'Factura vânzare V1/01.03.2025 linia 1: contul liniei (4111) este identic cu contul clientului. ' +
          'Conturile trebuie să fie de natură diferită.',
      ],
    ]);
  });

  // The two rules overlap without being the same. CNT-003 looks at a leu or more on the debit of
  // class 7, CNT-019 at the kind of account on either side, apart from discounts.
  test('CNT-003 and CNT-019: revenues on purchases, expenses on sales', async () => {
    const file = emptyBooks();
    file.purchase({
      supplier: 'A SRL',
      invoice_no: 'F1',
      lines: [
        { account_id: '707', amount: 10.5, description: 'Marfă & ambalaj' },
        { account_id: '709', amount: 20 },
        { account_id: '707', amount: 30, debit_credit_indicator: 'C', description: '' },
        { account_id: '707', amount: -40, description: 'Storno' },
        { account_id: '767', amount: -5 },
      ],
    });
    // Of the expenses on the sale, 628 is an error, while 609 and 667 pass as discounts.
    file.sale({
      customer: 'B SRL',
      invoice_no: 'V1',
      lines: [
        { account_id: '628', amount: 10, description: 'Transport' },
        { account_id: '609', amount: 20 },
        { account_id: '667', amount: -5 },
      ],
    });

    // Findings of CNT-003 carry the amount as a number besides the text, hence the null and the
    // amount at the end.
    const debited = (line: number, account: string, amount: number) => [
      'CNT-003',
      'eroare',
      'Cont venit pe fact. cumpărare: F1',
      `Factura cumpărare F1/01.03.2025 linia ${line}: contul ${account} este un cont de venit (cls 7) folosit ` +
        `pe debit cu suma ${fmtNum(amount)} RON (furnizor: A SRL). Pe facturile de achiziție se folosesc conturi de ` +
        'cheltuieli (cls 6).',
      null,
      amount,
    ];
    // An empty description must take its brackets along, so the text ends its first sentence right
    // after 707.
    const bought = (description: string) => [
      'CNT-019',
      'eroare',
      'Cont venituri pe factură achiziție: F1/01.03.2025',
      `Factura de achiziție F1 (A SRL) — linia folosește contul de venituri 707${description && ` (${description})`}. Pe facturile ` +
        'de achiziție se folosesc conturi de cheltuieli (cls 6), iar reducerile stau pe 609 sau 767. Verificați ' +
        'dacă s-a folosit contul corect.',
    ];
    expect(await errorsIn(file)).toEqual([
      debited(1, '707', 10.5),
      debited(2, '709', 20),
      bought('Marfă &amp; ambalaj'),
      bought(''),
      bought('Storno'),
      [
        'CNT-019',
        'eroare',
        'Cont cheltuieli pe factură vânzare: V1/01.03.2025',
        'Factura de vânzare V1 (B SRL) — linia folosește contul de cheltuieli 628 (Transport). Pe facturile de ' +
          'vânzare se folosesc conturi de venituri (cls 7), iar reducerile stau pe 709 sau 667. Verificați dacă ' +
          's-a folosit contul corect.',
      ],
    ]);
  });
});

describe('rates and values', () => {
  // The price equals the amount in currency, so the value fits in euro and CNT-006 keeps silent
  // while the lei vary. A null rate stands for one that isn't declared.
  const inEuro = (amount: number, currency_amount: number, exchange_rate: number | null) => ({
    account_id: '628',
    currency_code: 'EUR',
    unit_price: currency_amount,
    amount,
    currency_amount,
    exchange_rate,
  });

  // CNT-004 is about lines in foreign currency, CNT-005 about lines in RON that bear a rate; both
  // look at purchases alone.
  test('CNT-004 and CNT-005: rates of purchases', async () => {
    const file = emptyBooks();
    // At 4.97, 100 EUR are 497 lei: 520 is 23 too much and an error, 500 is 3 too much and
    // rounding. The 900 lei without a rate can't be judged. In RON the rate 4.97 is an error and 1
    // is not.
    file.purchase({
      supplier: 'A SRL',
      invoice_no: 'F1',
      lines: [
        inEuro(520, 100, 4.97),
        inEuro(500, 100, 4.97),
        // Exactly 10 lei, though 100 × 5.1 is less than 510 in doubles.
        inEuro(520, 100, 5.1),
        inEuro(900, 100, null),
        { account_id: '628', amount: 100, exchange_rate: 4.97 },
        { account_id: '628', amount: 100, exchange_rate: 1 },
      ],
    });
    // These two sales repeat the faults of the purchase, 900 lei for 497 and a rate of 4.97 in
    // RON, and must give no row.
    file.sale({ customer: 'B SRL', lines: [{ ...inEuro(900, 100, 4.97), account_id: '704' }] });
    file.sale({ customer: 'B SRL', lines: [{ account_id: '704', amount: 100, exchange_rate: 4.97 }] });

    expect(await errorsIn(file)).toEqual([
      [
        'CNT-004',
        'eroare',
        'Curs valutar eronat: F1/01.03.2025 linia 1',
        'Suma în lei 520,00 diferită de SumaValută × curs (100,00 EUR × 4,97). Diferență: 23,00 RON. Furnizor: A SRL.',
        null,
        23,
      ],
      [
        'CNT-005',
        'eroare',
        'Curs eronat RON: F1/01.03.2025 linia 5',
        'Moneda = RON dar curs de schimb valutar 4,97 diferit de 1 sau 0. Furnizor: A SRL. Cursul de schimb ' +
          'pentru RON trebuie să fie 1 sau 0.',
        null,
        4.97,
      ],
    ]);
  });

  // The tolerance is the larger of 10 lei and the quantity times the last decimal step of the
  // price. A difference that equals the tolerance still passes.
  test('CNT-006: a value is not quantity times price', async () => {
    const file = emptyBooks();
    const item = (quantity: number, unit_price: number, amount: number) => ({ quantity, unit_price, amount });
    // 3 × 9 is 27, so 40 is 13 too much. 5705 × 8.61 is 49120.05: the difference of 40 passes,
    // because 5705 × 0.01 allows 57.05. 3 × 9.1 is 27.3, and 37.3 is off by exactly 10. A value
    // below 0 is not checked.
    file.purchase({
      supplier: 'A SRL',
      invoice_no: 'F1',
      lines: [
        { account_id: '628', ...item(3, 9, 40) },
        // The rounding of a price grows with the quantity; up to 10 lei pass in any case.
        { account_id: '628', ...item(5705, 8.61, 49160.05) },
        { account_id: '628', ...item(3, 9.1, 37.3) },
        { account_id: '628', ...item(3, 9, -40) },
      ],
    });
    // Taken back, with the sign at the quantity; and from a program that keeps no quantities or no prices.
    file.sale({
      customer: 'B SRL',
      invoice_no: 'V0',
      invoice_type: '381',
      lines: [item(-2, 100, 200), item(0, 0, 90), item(1, 0, 90), item(0, 90, 90), item(-2, 100, 250)].map(
        (line) => ({ account_id: '707', debit_credit_indicator: 'D', ...line }),
      ),
    });
    // The price may be in the currency: 10 × 100 gives the 1000 EUR of the first line, so its
    // 4973.5 lei are no error. 1000 × 0.125 gives 125, which is neither 50 EUR nor 250.5 lei; the
    // row states the difference in lei, 125.5.
    file.sale({
      customer: 'B SRL',
      invoice_no: 'V1',
      lines: [
        { account_id: '704', ...item(10, 100, 4973.5), currency_code: 'EUR', currency_amount: 1000 },
        { account_id: '704', ...item(1000, 0.125, 250.5), currency_code: 'EUR', currency_amount: 50 },
      ],
    });

    // The second row shows the quantity -2 as 2, since a return is compared without its sign. The
    // price 0,125 keeps its three decimals, while lei are shown with two.
    expect(await errorsIn(file)).toEqual([
      [
        'CNT-006',
        'eroare',
        'Valoare eronată: F1/01.03.2025 linia 1',
        'Valoarea fără TVA (40,00) diferită de Cantitate × Preț unitar (3 × 9 = 27,00). Diferență: 13,00 RON ' +
          '(toleranța de rotunjire: 10,00 RON). Furnizor: A SRL.',
        null,
        13,
      ],
      [
        'CNT-006',
        'eroare',
        'Valoare eronată: V0/01.03.2025 linia 5',
        'Valoarea fără TVA (250,00) diferită de Cantitate × Preț unitar (2 × 100 = 200,00). Diferență: 50,00 RON ' +
          '(toleranța de rotunjire: 10,00 RON). Client: B SRL.',
        null,
        50,
      ],
      [
        'CNT-006',
        'eroare',
        'Valoare eronată: V1/01.03.2025 linia 2',
        'Valoarea fără TVA (250,50) diferită de Cantitate × Preț unitar (1.000 × 0,125 = 125,00). Diferență: ' +
          '125,50 RON (toleranța de rotunjire: 10,00 RON). Client: B SRL.',
        null,
        125.5,
      ],
    ]);
  });

  // Lines with the same account and currency share one row with their number, the sum of their
  // differences and the first of them as example. USD on the same account gets a row of its own.
  test('CNT-013: wrong debits in foreign currency are summed by account and currency', async () => {
    const file = emptyBooks();
    // The credit bears no currency, so nothing in the entry makes up for the debit.
    // fittingTogether sums an account within one entry: were all these posts on 5124 one entry,
    // 12.3 − 12.3 − 19.5 + 10 would leave −9.5, which is within rounding.
    const received = (account: string, lei: number, currency_code: string, exchange_rate: number | null) =>
      file.post(
        [debit(account, lei, { currency_code, currency_amount: 100, exchange_rate }), credit('4111', lei)],
        {
          transaction_id: '7',
          transaction_date: '2025-03-08',
        },
      );
    // 12.3 lei more and 12.3 less: in doubles the sum is just below zero.
    received('5124', 509.4, 'EUR', 4.971);
    // Differences must be weighed line by line: these two cancel out, yet both are errors. Their
    // sum has to read 0,00 and be 0, without a minus left over from the doubles.
    received('5124', 484.8, 'EUR', 4.971);
    // 100 × 4.5 is 450, so 430.5 is 19.5 too little: a difference keeps its sign in the row, and
    // too little counts as much as too much.
    received('5124', 430.5, 'USD', 4.5);
    // Exactly 10 lei; no declared rate; VAT; a credit.
    received('5124', 520, 'EUR', 5.1);
    // 900 lei for 100 EUR would be far off at a usual rate, but with none declared there is
    // nothing to compare with.
    received('5125', 900, 'EUR', null);
    // Off by 403 lei, and passed over because accounts under 442 are outside this rule.
    received('4426', 900, 'EUR', 4.97);
    // The currency stands on the credit, and the rule reads debits: the 403 lei between 900 and
    // 497 give no row.
    file.post([
      debit('665', 900, { tax_code: '310309' }),
      credit('5124', 900, { currency_code: 'EUR', currency_amount: 100, exchange_rate: 4.97 }),
    ]);

    const advice =
      'Când tiparul se repetă pe multe linii, de regulă programul de contabilitate calculează leii la cursul ' +
      'documentului dar declară în SAF-T alt curs (ex. al plății sau al reevaluării) — verificați convenția de ' +
      'export a cursului, nu fiecare linie în parte.';
    expect(await errorsIn(file)).toEqual([
      [
        'CNT-013',
        'eroare',
        'Valoare lei eronată debit: cont 5124, EUR — 2 linii',
        '2 linii de jurnal au valoarea în lei diferită de valută × cursul declarat pe linie (cont 5124, EUR; ' +
          'diferență cumulată 0,00 RON). Exemplu: 7/08.03.2025 — 100,00 EUR × curs declarat 4,971 ≠ 509,40 lei ' +
          `(curs implicit din lei: 5,094). ${advice}`,
        null,
        0,
      ],
      [
        'CNT-013',
        'eroare',
        'Valoare lei eronată debit: cont 5124, USD — 1 linie',
        '1 linie de jurnal are valoarea în lei diferită de valută × cursul declarat pe linie (cont 5124, USD; ' +
          'diferență cumulată -19,50 RON). Exemplu: 7/08.03.2025 — 100,00 USD × curs declarat 4,5 ≠ 430,50 lei ' +
          `(curs implicit din lei: 4,305). ${advice}`,
        null,
        -19.5,
      ],
    ]);
  });
});

describe('partner codes in the journal', () => {
  // CNT-007 goes by how the supplier's code begins, CNT-008 by both codes being 0 or empty. One
  // filled code is enough for the latter, even if the former objects to it.
  test('CNT-007 and CNT-008: a code of a customer, and none at all', async () => {
    const file = emptyBooks();
    const note = (supplier_id: string, customer_id: string, more = {}) =>
      file.post([debit('5311', 5)], { supplier_id, customer_id, transaction_id: '7', ...more });
    // The description is cut to 60 characters and escaped afterwards: 59 letters and the "&"
    // remain, and "&" becomes a whole "&amp;". Escaping first would let the cut fall inside it.
    note('0812', '0', { description: `${'a'.repeat(59)}&bc` });
    // Contains 08, but not at the start, so it must pass.
    note('1081', '0');
    note('0', '', { description: '' });
    // The prefix 08 belongs to customers, so in the customer's field it is right, and the empty
    // supplier does no harm beside it.
    note('', '0812');
    // The id recurs in other journals: a line is dated by the earliest of them.
    note('1081', '0', { journal_id: 'BANCA', transaction_date: '2025-02-27' });
    note('1081', '0', { journal_id: 'VANZ', transaction_date: '2025-03-05' });

    // Both rows show 01.03.2025, though entries with the id 7 also stand in BANCA on 27.02 and in
    // VANZ on 05.03.
    expect(await errorsIn(file)).toEqual([
      [
        'CNT-007',
        'eroare',
        'ID furnizor eronat (prefix 08): 7/01.03.2025',
        'SupplierID 0812 începe cu prefixul 08 care se folosește numai la clienți, nu la furnizori. ' +
          `Descriere: ${'a'.repeat(59)}&amp;`,
      ],
      [
        'CNT-008',
        'eroare',
        'ID furnizor/client ambele 0: 7/01.03.2025',
        'Tranzacția 7/01.03.2025 are SupplierID și CustomerID ambele 0 sau goale. Cel puțin unul trebuie completat.',
      ],
    ]);
  });

  // The own code may be written with or without RO and in either case: the file says ro12345674,
  // the entries RO12345674 and 12345674, and the text names the bare number.
  test('CNT-009 and CNT-010: the own code for a partner', async () => {
    const file = emptyBooks({ cui: 'ro12345674' });
    // Debit and credit stand on the same account under the same code, so the one row for each
    // shows that CNT-009 takes the debit of 401 and CNT-010 the credit of 4111.
    const settle = (account: string, amount: number, code: string) =>
      file.post([debit(account, amount), credit(account, amount)], {
        supplier_id: code,
        customer_id: code,
        transaction_id: '9',
        description: 'Decontare',
      });
    // 10.005 must appear as 10,01 in the text and as 10.01 in the number beside it, both rounded
    // to two decimals.
    settle('401', 10.005, 'RO12345674');
    settle('4111', 20, '12345674');
    // Ends in the own code but is another one: codes must be equal as a whole.
    settle('401', 30, '112345674');
    // Has the own code, but 5121 is an account of neither suppliers nor customers.
    settle('5121', 40, '12345674');

    expect(await errorsIn(file)).toEqual([
      [
        'CNT-009',
        'eroare',
        'ID Supplier = ID propriu: 9/01.03.2025',
        'La plăți furnizor (cont 401) veți completa ID furnizor, nu ID-ul propriu (12345674). Veți avea erori de ' +
          'corelații în declarație. Debit: 10,01 RON. Comp. parteneri — Decontare',
        null,
        10.01,
      ],
      [
        'CNT-010',
        'eroare',
        'ID Customer = ID propriu: 9/01.03.2025',
        'La încasări clienți (cont 4111) veți completa ID client, nu ID-ul propriu (12345674). Veți avea erori de ' +
          'corelații în declarație. Credit: 20,00 RON. Comp. parteneri — Decontare',
        null,
        20,
      ],
    ]);
  });

  // "RO" without digits leaves no code to compare with. Both rules are then absent instead of
  // giving an all-clear for something they couldn't check: of 19 rows, 17 remain.
  test('a file without company code has neither rule', async () => {
    const codes = (await rowsOf(family, emptyBooks({ cui: 'RO' }))).map(([code]) => code);
    expect(codes).toHaveLength(17);
    expect(codes).not.toContain('CNT-009');
    expect(codes).not.toContain('CNT-010');
  });
});

describe('tax fields', () => {
  // Type and code are missed separately, so a revenue without either gets a row from each rule.
  // 704 has both, and 462 is no revenue, so its empty fields are allowed.
  test('CNT-011 and CNT-012: a revenue without tax type or tax code', async () => {
    const file = emptyBooks();
    file.closesMonths = false;
    const sold = (account: string, tax_type: string, tax_code: string) =>
      file.post([credit(account, 50.5, { tax_type, tax_code }), debit('5311', 50.5)], {
        transaction_id: '7',
      });
    sold('758', '', '');
    sold('704', '300', '310309');
    sold('462', '', '');

    const text = (field: string, what: string) =>
      `Aveți un venit prin ct. 758 dar nu ați definit ${field}. Fără ${field}, ANAF nu poate identifica ${what}. ` +
      'Veți avea erori de corelații în declarație.';
    // Each row carries the credited 50.5 as its amount.
    expect(await errorsIn(file)).toEqual([
      [
        'CNT-011',
        'eroare',
        'Lipsește TaxType: 7/01.03.2025',
        text('TaxType', 'tipul de taxă aplicat'),
        null,
        50.5,
      ],
      [
        'CNT-012',
        'eroare',
        'Lipsește TaxCode: 7/01.03.2025',
        text('TaxCode', 'cota de TVA aplicată'),
        null,
        50.5,
      ],
    ]);
  });

  // Cases are kept apart by their transaction id, and id 1 alone must be reported. The others each
  // show a reason why a code on 401 or 4111 is let through, or an account or code the rule doesn't
  // concern.
  test('CNT-014: a tax code on what is owed, unless the transaction carries the tax', async () => {
    const file = emptyBooks();
    file.closesMonths = false;
    // Type 300 requires codes that begin with 0 or 3, or CNT-015 would join in. That is why the
    // code 600001 below comes with its own type 600.
    const code = (tax_code: string, tax_amount = 0) => ({ tax_type: '300', tax_code, tax_amount });
    const post = (transaction_id: string, lines: Parameters<AuditFile['post']>[0], journal_id = 'NOTE') =>
      file.post(lines, { transaction_id, journal_id, description: 'Factura <7>' });
    // Shared by several entries, and posted twice in the first one, where a single row is expected
    // for the repeated debt.
    const owed = debit('4111', 119, code('310309'));
    // The revenue bears the code but no tax; the debt stands there twice.
    post('1', [owed, owed, credit('707', 100, code('310309'))]);
    // Differs from the entry before in the tax of 19 on the revenue, and in the debt standing
    // once: the tax is what makes the code acceptable.
    post('2', [owed, credit('707', 100, code('310309', 19))]);
    // The tax stands under the same id in another journal.
    post('3', [credit('401', 119, code('310309'))]);
    // Shows that the tax is looked for across journals: the debt is in NOTE, the cost with its tax
    // in CUMP, and the id 3 ties them.
    post('3', [debit('628', 100, code('301104', 19))], 'CUMP');
    // Nothing is charged, or it stands on an asset or an advance.
    post('6', [debit('4111', 100, code('310307')), credit('704', 100, code('310307'))]);
    // The base line need not be a cost or a revenue: tax on the asset 2131 counts as well, and so
    // does tax on the advance 419 in the next entry.
    post('7', [credit('401', 119, code('301104')), debit('2131', 100, code('301104', 19))]);
    post('8', [debit('4111', 119, code('310309')), credit('419', 100, code('310309', 19))]);
    // Other codes, another account.
    post('4', [credit('401', 1, { tax_type: '600', tax_code: '600001' }), credit('401', 1, code('0'))]);
    // 4118 begins like the accounts of customers, but the rule covers 401 and 4111.
    post('5', [debit('4118', 1, code('310309'))]);

    expect(await errorsIn(file)).toEqual([
      [
        'CNT-014',
        'eroare',
        'TaxCode eronat: 1/01.03.2025',
        'Factura &lt;7&gt; - TaxCode trebuie să fie 000000 la conturile de clienți sau furnizori (4111), dar este ' +
          '310309. Dacă AccountID este 401/4111, atunci TaxCode = 000000.',
      ],
    ]);
  });

  // An entry counts as an invoice when it has a partner's account beside revenues or costs. Ids 1
  // and 2 must be reported, one for each side; the others are exceptions.
  test('CNT-017: an invoice posted without tax code', async () => {
    const file = emptyBooks();
    file.closesMonths = false;
    const post = (transaction_id: string, ...lines: Parameters<AuditFile['post']>[0]) =>
      file.post(lines, { transaction_id, description: 'Factura 7' });
    // 6022 stands here twice without a code, and one row is expected for both.
    post('1', debit('6022', 10), debit('6022', 10), credit('401', 20));
    // A code of "0" is as good as none, and the text quotes it as it stands. 4118 is enough to
    // make this a sale.
    post('2', debit('4118', 10), credit('707', 10, { tax_code: '0' }), credit('4426', 1));
    // VAT that may not be deducted; no invoice; accounts outside VAT.
    post('3', debit('6022', 10), credit('4426', 10), credit('401', 1), debit('4426', 1));
    // Has a cost and a revenue without a code, but no account of a supplier or customer, only
    // cash: no invoice.
    post('4', debit('6022', 10), credit('707', 10), debit('5311', 1));
    post(
      '5',
      debit('627', 10),
      debit('607', 10),
      debit('641', 10),
      credit('711', 10),
      credit('758', 10),
      credit('401', 5),
    );
    // A closing beside other notes: discounts leave on the other side than sales.
    post('6', debit('704', 30), credit('709', 4), credit('121', 26), debit('4111', 5), credit('5311', 5));

    const row = (id: string, kind: string, account: string, code: string) => [
      'CNT-017',
      'eroare',
      `TaxCode 000000 pe cont ${kind}: ${id}/01.03.2025`,
      `Factura 7 - Contul de ${kind} ${account} are TaxCode = ${code}. Conturile de venituri și cheltuieli legate ` +
        'de facturi trebuie să aibă un cod de taxă valid (diferit de 000000).',
    ];
    expect(await errorsIn(file)).toEqual([
      row('1', 'cheltuieli', '6022', '000000'),
      row('2', 'venituri', '707', '0'),
    ]);

    // The same entries, now of a company exempt from VAT: the two errors give way to one row that
    // is ok. Its details say that the check doesn't apply, so it differs from the usual all-clear.
    file.header.company_tax_type = '100020';
    expect((await rowsOf(family, file)).filter(([code]) => code === 'CNT-017')).toEqual([
      [
        'CNT-017',
        'ok',
        'TaxCode completat pe conturi venituri/cheltuieli (jurnal)',
        'Firma este scutită de TVA (TaxRegistration TaxType 100020) — codul de taxă 000000 pe conturile de ' +
          'venituri/cheltuieli este corect, verificarea nu se aplică.',
      ],
    ]);
  });

  // A supplier can be known as a person in three ways, and one is enough to keep the rule silent.
  // A company under the same transaction id must still be reported.
  test('CNT-017: private persons write no invoices', async () => {
    const file = emptyBooks();
    file.closesMonths = false;
    const rent = (supplier_id: string, lines: Parameters<AuditFile['post']>[0]) =>
      file.post(lines, { transaction_id: '1', supplier_id });
    // The personal number stands inside the supplier's code, after two leading digits.
    rent('031560312300147', [debit('612', 900), credit('401', 900)]);
    // The entry's own supplier is 0; the person is named on the line of 401 alone, and must count
    // for the cost beside it.
    rent('0', [debit('612', 700), { ...credit('401', 700), supplier_id: '2850614080037' }]);
    // Here the number comes from the supplier's registration in the file, so the rule has to look
    // the partner up.
    const { supplier_id } = file.supplier('Popa Ion', { registration_number: '1560312300147' });
    rent(supplier_id, [debit('612', 500), credit('401', 500)]);
    const said = async () => (await errorsIn(file)).filter(([code]) => code === 'CNT-017');
    expect(await said()).toEqual([]);

    // Of several entries with one id, each has its own date.
    file.post([debit('612', 40), credit('401', 40)], {
      transaction_id: '1',
      transaction_date: '2025-03-20',
      supplier_id: file.supplier('Imobiliare SRL').supplier_id,
    });
    // The earlier entries with the id 1 have the default date, so 20.03.2025 proves that the row
    // belongs to the company's entry.
    const titles = (await said()).map(([, , title]) => title);
    expect(titles).toEqual(['TaxCode 000000 pe cont cheltuieli: 1/20.03.2025']);
  });

  // Of the accounts without a code, 628 on the purchase and 704 on the sale need one. 607, 371,
  // 711 and 722 pass with the same 000000.
  test('CNT-018: an invoice line without tax code', async () => {
    const file = emptyBooks();
    file.closesMonths = false;
    const lines = (...accounts: string[]) =>
      accounts.map((account_id) => ({
        account_id,
        amount: 10,
        tax_code: '000000',
        debit_credit_indicator: '',
      }));
    const untaxed = lines('628', '607', '371');
    file.purchase({ supplier: 'A SRL', invoice_no: '1', lines: untaxed });
    // The same number from another supplier, with a code: it must neither be reported nor hide the
    // error of the first invoice.
    file.purchase({ supplier: 'B SRL', invoice_no: '1', lines: [{ account_id: '628', amount: 10 }] });
    // A tax of 1.1 on 10 is 11%, from which the text of the sale derives its example 310351. The
    // purchase has no tax, so its text gives none.
    const taxed = lines('704', '711', '722', '607').map((line) => ({ ...line, tax_amount: 1.1 }));
    file.sale({ customer: 'C SRL', invoice_no: 'V1', lines: taxed });

    // The tax tells the rate, and with the side the code.
    const text = (invoice: string, kind: string, account: string, example = '') =>
      `Factura ${invoice} — contul de ${kind} ${account} are TaxCode = 000000. Trebuie completat cu un cod de taxă ` +
      `valid${example}.`;
    const said = async () => (await errorsIn(file)).filter(([code]) => code === 'CNT-018');
    const sold = [
      'CNT-018',
      'eroare',
      'TaxCode 000000 pe factură vânzare: V1/01.03.2025',
      text('vânzare V1', 'venituri', '704', ' (ex: 310351 pentru TVA 11%)'),
    ];
    expect(await said()).toEqual([
      [
        'CNT-018',
        'eroare',
        'TaxCode 000000 pe factură cumpărare: 1/01.03.2025',
        text('cumpărare 1', 'cheltuieli', '628'),
      ],
      sold,
    ]);
    // Who is exempt from VAT has no other code, but no tax either.
    file.header.company_tax_type = '100020';
    // The purchase without tax is now in order, but the sale charges 1.1 and stays an error.
    // Unlike CNT-017, this rule goes on working for an exempt company.
    expect(await said()).toEqual([sold]);
  });

  // 5311 is neither a revenue nor a partner's account, so odd types and codes on it concern
  // CNT-015 alone.
  test('CNT-015 and CNT-016: tax type, tax code and account do not fit', async () => {
    const file = emptyBooks();
    const post = (account: string, tax_type: string, tax_code: string) =>
      file.post([debit(account, 10, { tax_type, tax_code, tax_amount: 1.9 })], {
        transaction_id: '7',
        description: 'Reglare',
      });
    post('5311', '300', '210309');
    post('5311', '300', '310309');
    // An empty code is not a wrong one: CNT-015 judges codes that are filled in.
    post('5311', '300', '');
    // The same code as in the first entry, but the type 000 is not among the 3xx.
    post('5311', '000', '210309');
    // 000000 begins with 0 and satisfies CNT-015; what is wrong is the account, as 301 belongs on
    // 4423 or 4424.
    post('4426', '301', '000000');
    // Accounts are matched by their beginning, so 44231 counts as 4423.
    post('44231', '302', '000000');

    // The row of CNT-015 carries the tax of 1.9, not the debit of 10; that of CNT-016 has no
    // amount.
    expect(await errorsIn(file)).toEqual([
      [
        'CNT-015',
        'eroare',
        'TaxCode eronat: 7/01.03.2025',
        'Reglare Dacă tipul taxei = 300, atunci codul taxei trebuie să înceapă cu 0 sau cu 3 (găsit: 210309). ' +
          'Veți avea erori de validare ANAF.',
        null,
        1.9,
      ],
      [
        'CNT-016',
        'eroare',
        'Tip taxă eronat: 7/01.03.2025',
        'Reglare Tipul taxei 301 se folosește numai pentru conturile 4423/4424 (TVA de plată/de recuperat). Îl ' +
          'aveți folosit la contul 4426. Veți avea erori de validare ANAF.',
      ],
    ]);
  });
});
