import { groupedBy, slicesOf } from '../../../utils/lists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { startsWithAny } from '../accountCodes.ts';

/** One side of a journal line. */
export interface Posted {
  side: Side;
  account: string;
  amount: number;
  supplier: string | null;
  customer: string | null;
}
type Side = 'debit' | 'credit';

/** What a partner got in cash, or brought. */
export interface CashSettled {
  kind: 'supplier' | 'customer';
  partner: string;
  /** Those of the partner that were settled. */
  accounts: string[];
  fromDesk: number;
  /** How much of it may as well have gone through the bank, or been set off. */
  unsure: number;
  /** What staff paid who had been given an advance. */
  byStaff: number;
}

export const desks = ['5311', '5314'];
export const advances = ['542'];
const banks = ['512', '581'];

/** Advances that a partner gets or gives are settled in money as invoices are. */
const partnersOf = { supplier: '40', customer: '41' } as const;
/** Without them, an entry neither brings cash to the bank nor settles anything with a partner. */
export const counterparts = [...banks, ...Object.values(partnersOf)];
/** The side on which the firm's money is posted. */
const moneyOf = { supplier: 'credit', customer: 'debit' } as const;
const opposite = { debit: 'credit', credit: 'debit' } as const;

/** Lenders, owners, debtors and creditors: their accounts may be set off against a partner's. */
const alsoSetOff = ['16', '45', '46', '519'];
/** Without the VAT of invoices, which nobody pays by itself. */
const state = ['43', '441', '4423', '4424', '444', '445', '446', '447', '448'];
/** Who pays into the bank (credit), and who is paid from it (debit), buyers and sellers without an account included. */
const withBank = { credit: ['41', '7', '4427'], debit: ['40', '2', '3', '42', '4426', '6'] };

/**
 * What the desk gave the bank (credit) or got from it (debit): what the bank got beyond what customers, lenders, owners and
 * the state paid, or gave beyond what suppliers, staff, the state, lenders, owners and the bank itself got.
 */
function movedToBank(part: Posted[], side: Side): number {
  const back = opposite[side];
  const owedAnew = sum(part, back, [partnersOf[side === 'credit' ? 'customer' : 'supplier']]);
  const settled = Math.max(sum(part, side, withBank[side]) - owedAnew, 0);
  const others = sum(part, side, [...state, ...alsoSetOff]);
  return Math.min(sum(part, side, desks), Math.max(throughBank(part, back) - settled - others, 0));
}

/** What each partner of a part got from the desk or brought there: no more than it moved beside the bank, nor than he settled. */
export function settledInCash(part: Posted[]): CashSettled[] {
  return (['supplier', 'customer'] as const).flatMap((kind) => {
    const money = moneyOf[kind];
    const back = opposite[money];
    const settled = groupedBy(
      part.filter((line) => line.side === back && line.account.startsWith(partnersOf[kind]) && line[kind]),
      (line) => line[kind] ?? '',
    );
    if (settled.size === 0) return [];
    const moved = movedToBank(part, money);
    const cash = sum(part, money, desks) - moved;
    const withStaff = kind === 'supplier' ? sum(part, money, advances) : 0;
    const otherwise = elsewhere(part, money) - movedToBank(part, back);
    const others = sum(part, back) - sum(part, back, desks) - moved;
    return [...settled].map(([partner, lines]) => {
      const amount = sumOf(lines, 'amount');
      const fromDesk = Math.min(cash, amount);
      const byStaff = Math.min(withStaff, amount - fromDesk);
      // It may have gone another way where that leads as far, and where the cash was then for somebody else.
      const unsure = Math.min(otherwise - (amount - fromDesk - byStaff), others - amount, fromDesk);
      const accounts = [...new Set(lines.map(({ account }) => account))];
      return { kind, partner, accounts, fromDesk, unsure: Math.max(round2(unsure), 0), byStaff };
    });
  });
}

/** What the desk brought to the bank. Some of it may have been paid by card at the till: that goes to 5125. */
export function depositedIn(part: Posted[]): { deposited: number; toCards: number } {
  const given = sum(part, 'credit', desks);
  return {
    deposited: Math.min(given, throughBank(part, 'debit')),
    toCards: Math.min(given, sum(part, 'debit', ['5125'])),
  };
}

/**
 * An entry may hold a whole day. Pairs of consecutive lines are judged alone. Else sums that stand on both sides equally
 * often are, where they can mean one thing, and what is left is judged together.
 */
export function partsOf(entry: Posted[]): Posted[][] {
  const pairs = [...slicesOf(entry, 2)];
  if (pairs.every(([one, other]) => other && one?.side !== other.side && one?.amount === other.amount)) {
    return pairs;
  }
  const parts: Posted[][] = [];
  const takeEven = (lines: Posted[], isClear: (same: Posted[]) => boolean): Posted[] =>
    [...groupedBy(lines, ({ amount }) => amount).values()].flatMap((same) => {
      const [debits, credits] = [same.filter(isDebit), same.filter((line) => !isDebit(line))];
      const credited = new Set(credits.map(({ account }) => account));
      // Of one account, they are two sums that happen to be the same.
      const isEven = debits.length === credits.length && !debits.some(({ account }) => credited.has(account));
      if (!isEven || !isClear(same)) return same;
      parts.push(same);
      return [];
    });
  const most = { debit: elsewhere(entry, 'debit'), credit: elsewhere(entry, 'credit') };
  const isClear = (same: Posted[]) =>
    !same.some(isPartners) ||
    (same.some(isAtDesk)
      ? same.every((line) => !isAtDesk(line) || most[line.side] < line.amount)
      : same.some(isAtBank));
  const rest = takeEven(paidTogether(takeEven(entry, isClear)), isClear);
  const isMoved = movedToBank(rest, 'credit') + movedToBank(rest, 'debit') > 0;
  parts.push(isMoved ? rest : takeEven(rest, (same) => same.some(isAtDesk)));
  return parts;
}

/** One payment may be for several invoices. */
function paidTogether(lines: Posted[]): Posted[] {
  const sums = groupedBy(lines.filter(isPartners), ({ side, account, supplier, customer }) =>
    [side, account, supplier, customer].join('\0'),
  );
  return [
    ...lines.filter((line) => !isPartners(line)),
    ...[...sums.values()].flatMap((same) =>
      same.slice(0, 1).map((line) => ({ ...line, amount: round2(sumOf(same, 'amount')) })),
    ),
  ];
}

/** Money on its way, and card takings that arrive, count once. */
function throughBank(part: Posted[], side: Side): number {
  const arrived = sum(part, 'credit', ['5125']) + sum(part, opposite[side], ['581']);
  return Math.max(sum(part, side, banks) - arrived, 0);
}

/** What may have settled a partner's debt in place of cash. */
function elsewhere(part: Posted[], side: Side): number {
  const partner = side === 'credit' ? partnersOf.customer : partnersOf.supplier;
  return throughBank(part, side) + sum(part, side, [partner, ...alsoSetOff]);
}

const isDebit = ({ side }: Posted) => side === 'debit';
const isAtDesk = ({ account }: Posted) => startsWithAny(account, desks);
const isAtBank = ({ account }: Posted) => startsWithAny(account, banks);
const isPartners = ({ account }: Posted) => startsWithAny(account, Object.values(partnersOf));

function sum(part: Posted[], side: Side, accounts: readonly string[] = ['']): number {
  let total = 0;
  for (const line of part) {
    if (line.side === side && startsWithAny(line.account, accounts)) total += line.amount;
  }
  return total;
}
