/*
 * Checks how much of a journal entry counts as settled in cash, however a program lays out its
 * lines. The postings of each case become debit and credit lines, which partsOf splits into parts
 * and settledInCash reads. That happens three times: in pairs, with all debits before the credits,
 * and with one sum for each account. The pairs are judged one by one; the other two layouts make
 * partsOf look for equal sums, where a way through the desk may become unsure.
 */
import { expect, test } from 'vitest';
import { partsOf, settledInCash, type Posted } from './cashInEntry.ts';

/** "401 A = 5121 7000": supplier A is paid by the bank. */
function pairsOf(postings: string[]): Posted[] {
  return postings.flatMap((posting) => {
    const [, debit = '', credit = '', amount] = /^(.+) = (.+) (-?[\d.]+)$/.exec(posting) ?? [];
    return (
      [
        ['debit', debit],
        ['credit', credit],
      ] as const
    ).map(([side, written]) => {
      const [account = '', partner = null] = written.split(' ');
      // The partner stands in both fields, as settledInCash reads the one that fits the account:
      // supplier for 40, customer for 41.
      return { side, account, amount: Number(amount), supplier: partner, customer: partner };
    });
  });
}

/** Many programs write a sum for each account. */
function byAccount(lines: Posted[]): Posted[] {
  const sums = new Map<string, Posted>();
  for (const line of lines) {
    const key = [line.side, line.account, line.supplier].join();
    const known = sums.get(key);
    // Setting a known key keeps its first place in the map, so the sums stay in the order of the
    // entry.
    sums.set(key, { ...line, amount: line.amount + (known?.amount ?? 0) });
  }
  return [...sums.values()];
}

const bySide = (lines: Posted[]) => [
  ...lines.filter(({ side }) => side === 'debit'),
  ...lines.filter(({ side }) => side === 'credit'),
];

/** "A 7000", or with a question mark what may as well have gone another way. */
const cashIn = (entry: Posted[]) =>
  partsOf(entry)
    .flatMap(settledInCash)
    .filter(({ fromDesk }) => fromDesk !== 0)
    .map(({ partner, fromDesk, unsure }) => `${partner} ${fromDesk}${unsure > 0 ? ` ?${unsure}` : ''}`)
    .sort();

// A list left out is the same as the one before it. With A paid from 5311 and B from 5121, 7000
// each, the pairs tell them apart. Side by side all four lines have one amount and the bank moved
// as much as the desk, so they stay one part: each may have had the 7000 in cash, and all of it is
// unsure.
test.each<[name: string, postings: string[], inPairs: string[], together?: string[], summed?: string[]]>([
  ['cash goes to the bank, which pays a supplier', ['5121 = 5311 7000', '401 A = 5121 7000'], []],
  ['it goes by way of 581', ['581 = 5311 7000', '5121 = 581 7000', '401 A = 5121 7000'], []],
  ['the bank pays several suppliers', ['5121 = 5311 10000', '401 A = 5121 7000', '401 B = 5121 3000'], []],
  ['the bank takes its fee', ['5121 = 5311 7000', '401 A = 5121 7000', '627 = 5121 5'], []],
  ['the bank pays, and wages are paid in cash', ['401 A = 5121 7000', '627 = 5121 5', '421 = 5311 6000'], []],
  ['cash comes from the bank, to which a customer pays', ['5311 = 5121 7000', '5121 = 4111 C 7000'], []],
  ['a supplier is paid in cash', ['401 A = 5311 7000', '5121 = 4111 C 9000'], ['A 7000']],
  [
    'a supplier is paid in cash beside a deposit and another, paid by the bank with its fee',
    ['401 A = 5311 6000', '5121 = 5311 7000', '401 B = 5121 7000', '627 = 5121 5'],
    ['A 6000'],
    ['A 6000 ?6000', 'B 6000 ?6000'],
  ],
  [
    'a customer brings cash, and the desk brings it to the bank',
    ['5311 = 4111 C 7000', '5121 = 5311 7000'],
    ['C 7000'],
  ],
  ['a debt is set off beside a deposit', ['401 A = 4111 C 7000', '5121 = 5311 7000'], [], ['A 7000 ?7000']],
  ['the same with other sums', ['401 A = 4111 C 7000', '5121 = 5311 6000'], []],
  [
    'one is paid by the bank, another in cash',
    ['401 A = 5311 7000', '401 B = 5121 7000'],
    ['A 7000'],
    ['A 7000 ?7000', 'B 7000 ?7000'],
  ],
  ['wages by the bank', ['401 A = 5311 7000', '421 = 5121 7000'], ['A 7000'], ['A 7000 ?7000']],
  ['paid twice, once in cash', ['401 A = 5311 7000', '401 A = 5121 7000'], ['A 7000']],
  [
    'a customer pays by the bank, another in cash',
    ['5311 = 4111 C 7000', '5121 = 4111 D 7000'],
    ['C 7000'],
    ['C 7000 ?7000', 'D 7000 ?7000'],
  ],
  [
    'beside card sales, money from elsewhere and between banks',
    [
      '401 A = 5311 6000',
      '5125 = 707 5000',
      '5125 = 4427 1050',
      '5121 = 7588 1500',
      '5121 = 5124 3000',
      '5121 = 5125 1480',
      '627 = 5125 20',
    ],
    ['A 6000'],
  ],
  [
    'the invoices of a supplier are paid together',
    ['401 A = 5311 4000', '401 A = 5311 4500', '401 B = 5121 9000', '627 = 5121 5'],
    ['A 4000', 'A 4500'],
    ['A 8500'],
  ],
])('%s', (_, postings, inPairs, together = inPairs, summed = together) => {
  const entry = pairsOf(postings);
  expect(cashIn(entry)).toEqual(inPairs);
  expect(cashIn(bySide(entry))).toEqual(together);
  expect(cashIn(bySide(byAccount(entry)))).toEqual(summed);
});
