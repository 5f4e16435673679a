/*
 * Checks what JournalSums leaves on expenses and revenues once a month's closing is taken out of
 * an entry that holds other notes too. Each note becomes a debit line and a credit line of the
 * same amount, so the closing has to be told from the amounts alone.
 */
import { expect, test } from 'vitest';
import { JournalSums } from './journalSums.ts';

type Note = [debit: string, credit: string, amount: number];

const closed: Note[] = [
  ['121', '607', 600],
  ['121', '641', 300],
  ['707', '121', 1000],
];

// With production, 121 and the lines that close come to 1100 instead of 0. The debit of 900 and
// the closing credit of 200 explain it, so 711 keeps 900 and 700.
test.each<{ name: string; notes: Note[]; left: Record<string, [debit: number, credit: number]> }>([
  { name: 'nothing else', notes: closed, left: {} },
  {
    name: 'depreciation, and an expense that is carried forward',
    notes: [['6811', '2813', 50], ['471', '613', 420], ...closed, ['121', '6811', 50]],
    left: { '6811': [50, 0], '613': [0, 420] },
  },
  {
    name: 'production of which more was sold than made',
    notes: [['711', '345', 900], ['345', '711', 700], ...closed, ['121', '711', 200]],
    left: { '711': [900, 700] },
  },
  {
    name: 'the result of last year',
    notes: [['121', '1171', 5000], ['471', '613', 420], ...closed],
    left: { '613': [0, 420] },
  },
  { name: 'an expense line by line', notes: Array<Note>(100_000).fill(['121', '607', 1]), left: {} },
])('the closing of a month is told from the notes in the same entry: $name', ({ notes, left }) => {
  const sums = new JournalSums();
  const entry = notes.flatMap(([debit, credit, amount]) => [
    { account: debit, debit: amount, credit: 0 },
    { account: credit, debit: 0, credit: amount },
  ]);
  // The two lines of 1 keep the entry mixed. Without them the first case would count as closing as
  // a whole, and no amounts would be matched.
  sums.add(
    [...entry, { account: '5121', debit: 1, credit: 0 }, { account: '5311', debit: 0, credit: 1 }],
    '2025-08-31',
  );
  // Accounts that were only closed are named too, without turnover.
  const found = [...sums.turnovers().withoutClosing].filter(
    ([account, { debit, credit }]) => /^[67]/.test(account) && (debit !== 0 || credit !== 0),
  );
  expect(Object.fromEntries(found.map(([account, { debit, credit }]) => [account, [debit, credit]]))).toEqual(
    left,
  );
});

test.each([
  ['each by itself', false],
  ['all as one entry', true],
])('a day that is reversed in red and written again is closed once, %s', (_how, isOne) => {
  const sums = new JournalSums();
  const notes: Note[] = [['4111', '707', 1000], ['607', '371', 600], ['641', '421', 300], ...closed];
  const entries = [1, -1, 1].map((sign) =>
    notes.flatMap(([debit, credit, amount]) => [
      { account: debit, debit: sign * amount, credit: 0 },
      { account: credit, debit: 0, credit: sign * amount },
    ]),
  );
  // By itself, the red entry is turned round to find its closing lines; in one entry, red lines
  // first cancel equal black ones.
  for (const entry of isOne ? [entries.flat()] : entries) sums.add(entry, '2025-08-31');
  const { withoutClosing } = sums.turnovers();
  expect(withoutClosing.get('707')).toEqual({ debit: 0, credit: 1000 });
  expect(withoutClosing.get('607')).toEqual({ debit: 600, credit: 0 });
});
