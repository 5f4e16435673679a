/*
 * Checks how EntryPieces puts the pieces of a journal together: which ones become one entry, in
 * what order entries come out, and how much is held back meanwhile. Pieces are written as short
 * texts, turned into objects by pieceOf and added in order; the callback collects what comes out.
 * The first two tables compare whole entries, after a final call of end. The last feeds many days
 * without that call and counts those still held.
 */
import { expect, test } from 'vitest';
import { EntryPieces } from './entryPieces.ts';

/**
 * A piece is "id description partner: net net", where a line may name its account and partner, too: "4111@ana=8". The letters of
 * an id are those of its journal.
 */
function entriesOf(...pieces: string[]): string[][] {
  const found: string[][] = [];
  const entries = new EntryPieces<ReturnType<typeof pieceOf>>((parts) =>
    found.push(parts.map(({ text }) => text)),
  );
  // The index serves as place, by which pieces that came out even at different times are put back
  // in order.
  for (const [place, piece] of pieces.entries()) entries.add(pieceOf(piece, place));
  // Without this, the last run and all that is still uneven would never reach the callback.
  entries.end();
  return found;
}

function pieceOf(text: string, place: number) {
  const [head = '', nets = ''] = text.split(': ');
  const [name = '', description = '', ...partners] = head.split(' ');
  // "B7" is of journal "B", while "1" and "2" are both of journal "". Two such ids on one day show
  // that this journal numbers its entries.
  const journal = name.replace(/\d+/, '');
  // "4111@ana=9" gives account 4111, partner ana and net 9; a bare "-4" is a credit of 4 on 401
  // without a partner.
  const written = [...nets.matchAll(/(?:(\d+)@?(\w*)=)?(-?[\d.]+)/g)];
  const lines = written.map(([, account = '401', , net]) => {
    return { account, debit: Math.max(Number(net), 0), credit: Math.max(-Number(net), 0) };
  });
  // Each line's partner is listed twice, as supplier and as customer, since partnersOwed reads
  // index 2i for accounts on 40 and 2i + 1 for those on 41.
  return {
    text,
    place,
    journal,
    name,
    date: '2025-03-01',
    description,
    partners,
    partnersOfLines: written.flatMap(([, , partner = '']) => [partner, partner]),
    lines,
  };
}

// Entries are listed as they come out, so uneven ones that wait for the end follow the even ones.
// In the case of the wrong entry the running nets are 0, 10, 1, 8, 3, 1, 5, 1: wherever a net
// returns, an entry closes. So 10 and -9 stand alone, then 7 -5 -2 and 4 -4 are whole.
test.each<[string, string[], string[][]]>([
  [
    'pieces are one entry once they are even together',
    ['1: 10', '2: 5', '1: -0.1 -4', '1: -5.9', '2: -5'],
    [
      ['1: 10', '1: -0.1 -4', '1: -5.9'],
      ['2: 5', '2: -5'],
    ],
  ],
  [
    'what is posted in pairs is one entry, though each of them is even',
    ['1 rent: 10 -10', '1 rent: 5', '1 rent: -5', '2 rent: 3 -3'],
    [['1 rent: 10 -10', '1 rent: 5', '1 rent: -5'], ['2 rent: 3 -3']],
  ],
  [
    'each line of a pair may have a description of its own',
    ['1 rent: 10', '1 bank: -10', '1 fee: 5', '1 bank: -5', '2 fuel: 3 -3'],
    [['1 rent: 10', '1 bank: -10', '1 fee: 5', '1 bank: -5'], ['2 fuel: 3 -3']],
  ],
  [
    'a piece that is even by itself keeps its place among the others',
    ['1: 10', '1: 3 -3', '1: -10'],
    [['1: 10', '1: 3 -3', '1: -10']],
  ],
  [
    'even ones that have the id of all others stay apart',
    ['1 sale: 10 -10', '1 sale: 5 -5', '1 fuel: 4', '1 fuel: -4', '1 sale: 7 -7', '1 sale: 6 -6'],
    [['1 sale: 10 -10'], ['1 sale: 5 -5'], ['1 fuel: 4', '1 fuel: -4'], ['1 sale: 7 -7'], ['1 sale: 6 -6']],
  ],
  [
    'all notes of a day may have one id',
    ['1 note: 10 -10', '1 note: 5 -5', '2 note: 3 -3', '2 note: 4 -4'],
    [['1 note: 10 -10'], ['1 note: 5 -5'], ['2 note: 3 -3'], ['2 note: 4 -4']],
  ],
  [
    'lines by themselves under the id of their day are notes by their descriptions',
    ['7 rent: 10', '7 rent: -10', '7 fuel: 5', '7 fuel: -5', '7 fuel: 1', '7 fuel: -1'],
    [
      ['7 rent: 10', '7 rent: -10'],
      ['7 fuel: 5', '7 fuel: -5', '7 fuel: 1', '7 fuel: -1'],
    ],
  ],
  [
    'a description that all notes have tells nothing',
    ['7 note: 10', '7 note: -10', '7 note: 5', '7 note: -5'],
    [
      ['7 note: 10', '7 note: -10'],
      ['7 note: 5', '7 note: -5'],
    ],
  ],
  [
    'a bank statement has one id, though other journals have one for each entry',
    ['B7 ana: 10', 'B7 ana: -10', 'B7 dan: 5', 'B7 dan: -5', '1 rent: 3 -3', '2 fuel: 4 -4'],
    [['B7 ana: 10', 'B7 ana: -10'], ['B7 dan: 5', 'B7 dan: -5'], ['1 rent: 3 -3'], ['2 fuel: 4 -4']],
  ],
  [
    'an entry that is alone on its day is known by the others, where each line has a description of its own',
    ['B7 rent: 10', 'B7 bank: -10', 'B7 fee: 5', 'B7 bank: -5', '1 rent: 3 -3', '2 fuel: 4 -4'],
    [['B7 rent: 10', 'B7 bank: -10', 'B7 fee: 5', 'B7 bank: -5'], ['1 rent: 3 -3'], ['2 fuel: 4 -4']],
  ],
  [
    'neither 0 nor the code of a partner is an id',
    [
      '0 rent: 10',
      '0 rent: -10',
      '0 fuel: 5',
      '0 fuel: -5',
      '8 sale 8: 2',
      '8 sale 8: -2',
      '8 paid 8: 1',
      '8 paid 8: -1',
    ],
    [
      ['0 rent: 10', '0 rent: -10'],
      ['0 fuel: 5', '0 fuel: -5'],
      ['8 sale 8: 2', '8 sale 8: -2'],
      ['8 paid 8: 1', '8 paid 8: -1'],
    ],
  ],
  ['even ones without an id stay apart', [': 3 -3', ': 2 -2'], [[': 3 -3'], [': 2 -2']]],
  [
    'what stays uneven is an entry by itself',
    ['1: 10', '1: -4', '2: 3 -3'],
    [['2: 3 -3'], ['1: 10'], ['1: -4']],
  ],
  [
    'a wrong entry takes nothing from those after it that have its id',
    ['1: 10', '1: -9', '1: 7', '1: -5', '1: -2', '1: 4', '1: -4'],
    [['1: 10'], ['1: -9'], ['1: 7', '1: -5', '1: -2'], ['1: 4', '1: -4']],
  ],
  [
    'invoices to one customer under the id of their day are told apart by their descriptions',
    [
      ...['B7 ex1: 4111@ana=9', 'B7 ex1: 707=-9', 'B7 ex1: 4111@ana=2', 'B7 ex1: 4427=-2'],
      ...['B7 ex2: 4111@ana=5', 'B7 ex2: 707=-5', 'B7 ex2: 4111@ana=1', 'B7 ex2: 4427=-1'],
      ...['1 rent: 3 -3', '2 fuel: 4 -4'],
    ],
    [
      ['B7 ex1: 4111@ana=9', 'B7 ex1: 707=-9', 'B7 ex1: 4111@ana=2', 'B7 ex1: 4427=-2'],
      ['B7 ex2: 4111@ana=5', 'B7 ex2: 707=-5', 'B7 ex2: 4111@ana=1', 'B7 ex2: 4427=-1'],
      ['1 rent: 3 -3'],
      ['2 fuel: 4 -4'],
    ],
  ],
  [
    'off the balance sheet there is no other side',
    ['1 in: 8033=10', '1 out: 8033=-10'],
    [['1 in: 8033=10'], ['1 out: 8033=-10']],
  ],
])('%s', (_name, pieces, entries) => {
  expect(entriesOf(...pieces)).toEqual(entries);
});

// One partner is needed, which rules out two customers or none. Money on an account of class 5 in
// both postings makes two notes, as with the bank's fee, unless the later one has a difference of
// exchange such as 665. Wages on 421 and the closing on 121 also keep postings apart.
test.each([
  { what: 'a sale and its goods', areOne: true, lines: '4111@ana=9 707=-9 607=6 371=-6' },
  { what: 'a debt paid at another rate', areOne: true, lines: '5124=9 4111@ana=-9 665=1 5124=-1' },
  { what: 'an invoice and its payment', areOne: true, lines: '604=9 401@ana=-9 401@ana=9 5311=-9' },
  { what: 'what a bank took in and its fee', areOne: false, lines: '5121=9 4111@ana=-9 627=1 5121=-1' },
  { what: 'sales to two customers', areOne: false, lines: '4111@ana=9 707=-9 4111@dan=6 707=-6' },
  { what: 'notes without a partner', areOne: false, lines: '6811=9 2813=-9 641=6 421=-6' },
  { what: 'a purchase and the wages', areOne: false, lines: '604=9 401@ana=-9 641=6 421=-6' },
  { what: 'a discount and the closing', areOne: false, lines: '401@ana=9 609=-9 609=9 121=-9' },
])('$what: one entry under the id that is alone on its day: $areOne', ({ lines, areOne }) => {
  const pieces = lines.split(' ').map((line, i) => `B7 posting${i >> 1}: ${line}`);
  // The two ids at the end show that some journal numbers its entries. Without that sign the B7
  // postings would stay apart in every case.
  const [entry, other] = entriesOf(...pieces, '1 rent: 3 -3', '2 fuel: 4 -4');
  expect(entry).toEqual(areOne ? pieces : pieces.slice(0, 2));
  expect(other).toEqual(areOne ? ['1 rent: 3 -3'] : pieces.slice(2));
});

/**
 * Two even pairs with one id and one text: they may be one entry, but nothing here tells, so they
 * are held.
 */
const waits = ['7 note: 10', '7 note: -10', '7 note: 5', '7 note: -5'];

// The bounds follow from the limits in EntryPieces: 10,000 held lines at 4 a day are 2500 days,
// and when more than 100,000 uneven lines wait, the oldest go until 90,000 are left.
test.each<{ what: string; days: number; piecesOf: (day: number) => string[]; most: number }>([
  { what: 'what shows no sign of being one entry', days: 5000, piecesOf: () => waits, most: 2500 },
  {
    what: 'what has no lines, behind an entry that waits for a sign,',
    days: 20_000,
    // A piece without lines counts as one. If it counted as none, the limit would never be reached
    // and all days would queue behind day 0.
    piecesOf: (day) => (day === 0 ? waits : ['8 note']),
    most: 10_000,
  },
  // One by one, each would be looked for among all that are gone.
  { what: 'a tenth of what stays uneven', days: 100_001, piecesOf: () => ['7 note: 1'], most: 90_000 },
])('$what is not kept at hand for long', ({ days, piecesOf, most }) => {
  const kept = new Set<string>();
  const entries = new EntryPieces<ReturnType<typeof pieceOf>>((pieces) => {
    for (const { date } of pieces) kept.delete(date);
  });
  for (let day = 0; day < days; day += 1) {
    const date = String(day);
    kept.add(date);
    // A date of its own keeps each day's pieces from joining those of another, and from showing
    // two ids on one day.
    for (const text of piecesOf(day)) entries.add({ ...pieceOf(text, day), date });
  }
  // Calling end first would empty everything and prove nothing about what is held along the way.
  expect(kept.size).toBeLessThanOrEqual(most);
});
