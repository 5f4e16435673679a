/*
 * Feeds the entries of each case to one GoodsVat and checks which accounts it finds used for goods
 * alone. Entries are written as net amounts that come to zero, and are split into debit and credit
 * on their way in.
 */
import { expect, test } from 'vitest';
import { GoodsVat } from './goodsVat.ts';

/** Debit above zero. */
type Entry = [account: string, net: number][];

/**
 * No line of 27.3 stands opposite 4428.1, so the signs decide: 371 is debited, while 378 is
 * credited as 4428.1 is.
 */
const received: Entry = [
  ['371', 157.3],
  ['4426', 21],
  ['401', -121],
  ['378', -30],
  ['4428.1', -27.3],
];
const sold: Entry = [
  ['607', 100],
  ['378', 30],
  ['4428.1', 27.3],
  ['371', -157.3],
];

test.each<[string, Entry[], string[]]>([
  [
    'a note of its own',
    [
      [
        ['371', 27.3],
        ['4428.1', -27.3],
      ],
    ],
    ['4428.1'],
  ],
  ['goods that come in and go out at their retail price', [received, sold], ['4428.1']],
  [
    'goods whose invoice has not come, and their VAT when it has',
    [
      [
        ['371', 100],
        ['4428', 21],
        ['408', -121],
      ],
      [
        ['4426', 21],
        ['4428', -21],
      ],
    ],
    [],
  ],
  [
    'a day in one entry: each note by its amount',
    [
      [
        ['371', 57.3],
        ['378', -30],
        ['4428.1', -27.3],
        ['4426', 21],
        ['4428.2', -21],
      ],
    ],
    ['4428.1'],
  ],
  [
    'a sale due when paid, with the goods that it takes',
    [
      [
        ['4111', 121],
        ['707', -100],
        ['4428', -21],
        ['607', 70],
        ['371', -70],
      ],
    ],
    [],
  ],
  [
    'one account for both',
    [
      sold,
      [
        ['628', 100],
        ['4428.1', 21],
        ['401', -121],
      ],
    ],
    [],
  ],
])('%s', (_name, entries, expected) => {
  const vat = new GoodsVat();
  // The order doesn't matter: in the last case the sale lets 4428.1 through, and the later 21
  // rules it out for good.
  for (const entry of entries)
    vat.add(entry.map(([account, net]) => ({ account, debit: Math.max(net, 0), credit: Math.max(-net, 0) })));
  expect(vat.accounts()).toEqual(expected);
});
