import { expect, it } from 'vitest';
import { matchInTurns, type BookedInvoice, type EInvoice } from './invoiceMatching.ts';

type Sent = [number: string, partner: string, total: number, more?: Partial<EInvoice>];
type Booked = [number: string, partner: string, total: number, more?: Partial<BookedInvoice>];

/** "sent=booked" for pairs, with the difference of their amounts; then what is left on each side. */
async function matched(sent: Sent[], booked: Booked[], ownNumbers = false): Promise<string[]> {
  const eInvoices = sent.map(([invoice_number, partner_cif, total, more]) => ({
    invoice_number,
    partner_cif,
    total,
    total_fara_tva: round(total / 1.21),
    currency: 'RON',
    issue_date: '2026-01-15',
    ...more,
  }));
  const invoices = booked.map(([invoice_no, partner_cif, total, more]) => ({
    invoice_no,
    partner_cif,
    total,
    tax: 0,
    invoice_date: '2026-01-15',
    isRomanian: true,
    ...more,
  }));
  const { missingInSaft, differences, missingInEfactura } = await matchInTurns(eInvoices, invoices, {
    ownNumbers,
  });
  return [
    ...differences.map(
      ({ eInvoice, booked, difference, basis }) =>
        `${eInvoice.invoice_number}=${booked.invoice_no}: ${difference} ${basis}`,
    ),
    ...missingInSaft.map(({ invoice_number }) => `not booked: ${invoice_number}`),
    ...missingInEfactura.map(({ invoice_no }) => `not sent: ${invoice_no}`),
  ];
}

const round = (amount: number) => Math.round(amount * 100) / 100;

it.each<[string, Sent[], Booked[], string[]]>([
  [
    'one partner and number, whatever the amounts',
    [['ab-1', '12', 121]],
    [['AB 1', '12', 500]],
    ['ab-1=AB 1: -379 gross'],
  ],
  ['a number alone, if the amounts agree', [['AB1', '12', 121]], [['AB1', '', 121]], []],
  [
    'no number alone with other amounts',
    [['AB1', '12', 121]],
    [['AB1', '34', 500]],
    ['not booked: AB1', 'not sent: AB1'],
  ],
  ['the digits of series and number', [['AB12 3456', '12', 121]], [['123456', '12', 121]], []],
  [
    'the end of the number with amounts up to a leu apart',
    [['A-00045', '12', 121]],
    [['45', '34', 120.6]],
    ['A-00045=45: 0.4 gross'],
  ],
  [
    'not beyond that leu',
    [['A-00045', '12', 121]],
    [['45', '34', 119.99]],
    ['not booked: A-00045', 'not sent: 45'],
  ],
  [
    'amounts without VAT, with and beside it',
    [
      ['A1', '12', 121],
      ['A2', '12', 121],
      ['A3', '12', 121],
    ],
    [
      ['A1', '12', 100],
      ['A2', '12', 121],
      ['A3', '12', 100, { tax: 21 }],
    ],
    [],
  ],
  [
    'equal bases with other VAT, which is told, unless it is rounding or one side has none',
    [
      ['A1', '12', 121],
      ['A2', '12', 121],
      ['A3', '12', 100, { total_fara_tva: 100 }],
    ],
    [
      ['A1', '12', 100, { tax: 5 }],
      ['A2', '12', 100, { tax: 20.6 }],
      ['A3', '12', 100, { tax: 21 }],
    ],
    ['A1=A1: 16 gross'],
  ],
  [
    'lines that hold the VAT, too, but not VAT on top of it',
    [
      ['A1', '12', 121],
      ['A2', '12', 121],
    ],
    [
      ['A1', '12', 121, { tax: 21 }],
      ['A2', '12', 121, { tax: 25.41 }],
    ],
    ['A2=A2: -21 net'],
  ],
  ['five bani apart', [['A1', '12', 8.05]], [['A1', '12', 8]], []],
  [
    'other currencies, whose amounts say nothing',
    [['A1', '12', 121, { currency: 'EUR' }]],
    [['A1', '12', 600]],
    [],
  ],
  [
    'each supplier with his own invoice',
    [
      ['7', '12', 121],
      ['7', '34', 242],
    ],
    [
      ['7', '34', 242],
      ['7', '12', 121],
    ],
    [],
  ],
])('pairs %s', async (_what, sent, booked, left) => {
  expect(await matched(sent, booked)).toEqual(left);
});

it('pairs own numbers, which mean one invoice, whoever the customer is', async () => {
  expect(await matched([['F1', '12', 121]], [['F1', '', 500]], true)).toEqual(['F1=F1: -379 gross']);
  const twice: Booked[] = [
    ['F1', '', 500],
    ['F-1', '', 600],
  ];
  expect(await matched([['F1', '12', 121]], twice, true)).toEqual([
    'not booked: F1',
    'not sent: F1',
    'not sent: F-1',
  ]);
});

it('leaves the invoice of this year to this year, though numbers begin anew', async () => {
  const years: Sent[] = [
    ['F-1', '12', 50, { issue_date: '2025-01-08', daysOutside: 358 }],
    ['F-1', '12', 121, { issue_date: '2026-01-08' }],
  ];
  const january = { invoice_date: '2026-01-08' };
  expect(await matched(years, [['F-1', '12', 121, january]], true)).toEqual(['not booked: F-1']);
  expect(await matched(years.slice(0, 1), [['F-1', '12', 121, january]], true)).toEqual([
    'not booked: F-1',
    'not sent: F-1',
  ]);
  const december: Sent = ['F-1', '12', 50, { issue_date: '2025-12-20', daysOutside: 12 }];
  expect(await matched([december, years[1]!], [['F-1', '12', 121, january]])).toEqual(['not booked: F-1']);
  // Without a date nothing speaks against it.
  expect(await matched(years.slice(1), [['F-1', '12', 121, { invoice_date: '' }]])).toEqual([]);
});

it('takes no pair from an invoice that fits better', async () => {
  // 1/23 and 12/3 share all digits; the first e-invoice was never booked.
  expect(
    await matched(
      [
        ['12/3', '12', 500],
        ['1/23', '12', 121],
      ],
      [['1/23', '12', 121]],
      true,
    ),
  ).toEqual(['not booked: 12/3']);
  const rent = { issue_date: '2026-01-01' };
  expect(
    await matched(
      [
        ['X-45', '12', 50, rent],
        ['45', '34', 50],
      ],
      [['45', '34', 50]],
    ),
  ).toEqual(['not booked: X-45']);
});

it('looks at a thousand invoices of one number and amount, and does not count those that are taken', async () => {
  const booked = (count: number, invoice_date: string) =>
    Array.from({ length: count }, (): Booked => ['A-1', '34', 121, { invoice_date }]);
  const many = booked(2002, '2026-01-15');
  const sent = many.map((_, i): Sent => [`${i}B/1`, '12', 121]);
  expect(await matched(sent, many)).toEqual([]);
  const lost = await matched(sent.slice(0, 1), [...booked(1000, '2020-01-15'), ...many]);
  expect(lost[0]).toBe('not booked: 0B/1');
});

it('asks only Romanian partners for e-invoices', async () => {
  expect(
    await matched(
      [],
      [
        ['1', '12', 10],
        ['2', 'DE1', 10, { isRomanian: false }],
      ],
    ),
  ).toEqual(['not sent: 1']);
});

it('pairs fifty thousand invoices that end alike in a moment', async () => {
  const sent = Array.from({ length: 50_000 }, (_, i): Sent => [`S${i}/1`, '12', i + 0.5]);
  const booked = Array.from({ length: 50_000 }, (_, i): Booked => [`${i}T-1`, '34', 49_999.5 - i]);
  const start = performance.now();
  expect(await matched(sent, booked)).toEqual([]);
  expect(performance.now() - start).toBeLessThan(20_000);
});
