import { isDate } from '../../../../contract/calendar.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { round2 } from '../../../utils/money.ts';
import { isDebited } from '../accountCodes.ts';
import { addTurnover, noTurnover, type JournalLine, type Turnover } from '../figures.ts';
import { GoodsVat } from './goodsVat.ts';
import { TreasuryFlows } from './treasury.ts';

export interface JournalDay {
  /** "YYYY-MM-DD". */
  day: string;
  transactions: number;
  debit: number;
}

/** What is known of a journal once each of its entries has passed by. */
export class JournalSums {
  readonly treasury = new TreasuryFlows();
  readonly goodsVat = new GoodsVat();
  private readonly closing = new Map<string, Turnover>();
  private readonly others = new Map<string, Turnover>();
  private readonly byDay = new Map<string, JournalDay>();

  /** Entries close expenses, revenues and VAT, unless their lines may belong to several. */
  add(entry: JournalLine[], date: string | null, isWhole = true): void {
    const closes = isWhole ? closingLines(entry) : undefined;
    const moved = movedGoods(entry);
    for (const line of entry) {
      add(closes?.(line) || moved?.has(line) ? this.closing : this.others, line.account, line);
    }
    this.addToDay((date ?? '').slice(0, 10), closes ? entry.filter((line) => !closes(line)) : entry);
    this.treasury.add(entry);
    this.goodsVat.add(entry);
  }

  /** Without closing entries, which would make the last day of every month stand out. */
  days(): JournalDay[] {
    return [...this.byDay.values()];
  }

  private addToDay(day: string, entry: JournalLine[]): void {
    if (entry.length === 0) return;
    let sum = this.byDay.get(day);
    if (!sum && !isDate(day)) return;
    if (!sum) this.byDay.set(day, (sum = { day, transactions: 0, debit: 0 }));
    sum.transactions += 1;
    for (const { debit } of entry) sum.debit += debit;
  }

  /** By account: all, and without closing entries and moved goods; both name every account. */
  turnovers(): { all: Map<string, Turnover>; withoutClosing: Map<string, Turnover> } {
    const all = new Map<string, Turnover>();
    const withoutClosing = new Map(this.others);
    for (const [account, turnover] of this.others) add(all, account, turnover);
    for (const [account, turnover] of this.closing) {
      add(all, account, turnover);
      if (!withoutClosing.has(account)) withoutClosing.set(account, noTurnover);
    }
    return { all, withoutClosing };
  }
}

/**
 * A line on account 121 tells that an entry closes expenses and revenues; one on 4423 or 4424 that it settles
 * VAT, and so does an entry that only sets 4426 off against 4427.
 */
export function closingLines(entry: JournalLine[]): ((line: JournalLine) => boolean) | undefined {
  const has = (accounts: RegExp) => entry.some(({ account }) => accounts.test(account));
  const closesResult = has(/^121/);
  const settlesVat = has(/^442[34]/) || (entry.length > 0 && entry.every(settlesAccount));
  if (!closesResult && !settlesVat) return;
  // Some programs write all notes of a day as one entry.
  const isMixed = has(closesResult ? /^(?!121|6|7)/ : /^(?!442)/);
  if (!isMixed) return () => true;
  if (entry.some(isTakenBack)) {
    const lasting = withoutReversed(entry);
    if (!lasting.some(isTakenBack)) return closingLines(lasting);
  }
  if (isReversal(entry)) {
    const reversed = entry.map(turned);
    const closes = closingLines(reversed);
    const closed = new Set(entry.filter((_, place) => closes?.(reversed[place] as JournalLine)));
    return (line) => closed.has(line);
  }
  const closed = new Set([
    ...(closesResult ? takenOver(entry, /^[67]/, takesResult, closesAccount) : []),
    ...(settlesVat && entry.some(settlesAccount)
      ? takenOver(entry, /^442[67]/, takesVat, settlesAccount)
      : []),
  ]);
  return (line) => closed.has(line);
}

const isBelowZero = ({ debit, credit }: JournalLine) => debit + credit < 0;
const isTakenBack = (line: JournalLine) => /^(121|442[34])/.test(line.account) && isBelowZero(line);
const turned = (line: JournalLine) => ({ ...line, debit: -line.debit, credit: -line.credit });

/** What was closed may be taken back in red and written again, on the same day: what cancels out is left out. */
function withoutReversed(entry: JournalLine[]): JournalLine[] {
  const keyOf = ({ account, debit, credit }: JournalLine) => `${account} ${round2(debit)} ${round2(credit)}`;
  const others = groupedBy(
    entry.filter((line) => !isBelowZero(line)),
    keyOf,
  );
  const reversed = new Set<JournalLine>();
  for (const line of entry) {
    const other = isBelowZero(line) && others.get(keyOf(turned(line)))?.pop();
    if (other) reversed.add(line).add(other);
  }
  return entry.filter((line) => !reversed.has(line));
}

/** Whether an entry takes back in red all that another has closed. */
function isReversal(entry: JournalLine[]): boolean {
  return (
    entry.some(isTakenBack) &&
    entry.every((line) => !/^(121|442[34])/.test(line.account) || !isBelowZero(turned(line))) &&
    entry.some(
      ({ account, debit, credit }) =>
        /^(6|7|442[67])/.test(account) &&
        (isDebited(account) || account.startsWith('4426') ? credit : debit) < 0,
    )
  );
}

/**
 * The lines that others of an entry take over, and these. As the entry holds more notes, some of the lines may be theirs: an
 * expense that is carried forward, or a credit note. Without them the others come to nothing.
 */
function takenOver(
  entry: JournalLine[],
  accounts: RegExp,
  takes: (line: JournalLine) => boolean,
  closes: (line: JournalLine) => boolean,
): JournalLine[] {
  const taking = entry.filter(takes);
  const closing = entry.filter((line) => !takes(line) && closes(line));
  if (netOf([...taking, ...closing]) === 0) return [...taking, ...closing];

  const counterparts = groupedBy(
    entry.filter((line) => /^[1-5]/.test(line.account) && !accounts.test(line.account) && !takes(line)),
    (line) => netOf([line]),
  );
  const hasCounterpart = (line: JournalLine) => counterparts.get(-netOf([line]))?.pop() !== undefined;
  // The result of last year may leave account 121 on the same day.
  const carried = new Set(entry.flatMap((line) => (/^1(17|29)/.test(line.account) ? -netOf([line]) : [])));
  const rest = netOf([...taking.filter((line) => !carried.has(netOf([line]))), ...closing]);
  const ofNotes = new Set(closing.filter(hasCounterpart));
  // Production that was sold is debited more than credited, and closed from the other side.
  const closedOtherwise = entry.filter(
    (line) => accounts.test(line.account) && !closes(line) && !hasCounterpart(line),
  );
  const doubtful = [
    ...[...ofNotes, ...closing.filter((line) => !ofNotes.has(line))].map((line) => ({
      line,
      amount: netOf([line]),
    })),
    ...closedOtherwise.map((line) => ({ line, amount: -netOf([line]) })),
  ];
  const odd = netOf([...ofNotes]) === rest ? ofNotes : new Set(amountingTo(rest, doubtful) ?? ofNotes);
  return [
    ...taking,
    ...closing.filter((line) => !odd.has(line)),
    ...closedOtherwise.filter((line) => odd.has(line)),
  ];
}

const netOf = (lines: JournalLine[]) =>
  round2(lines.reduce((sum, { debit, credit }) => sum + debit - credit, 0));

interface Doubtful {
  line: JournalLine;
  amount: number;
}

/** The fewest of these lines that come to a sum: at most four, of the first fifty. */
function amountingTo(sum: number, lines: Doubtful[]): JournalLine[] | undefined {
  const some = lines.slice(0, 50);
  for (const count of [1, 2, 3, 4]) {
    const found = choose(count, sum, some);
    if (found) return found;
  }
  return;
}

function choose(count: number, sum: number, lines: Doubtful[]): JournalLine[] | undefined {
  if (count === 1) {
    const last = lines.find(({ amount }) => amount === sum);
    return last && [last.line];
  }
  for (const [place, { line, amount }] of lines.entries()) {
    const others = choose(count - 1, round2(sum - amount), lines.slice(place + 1));
    if (others) return [line, ...others];
  }
  return;
}

/** Goods that went from one shelf to another: what account 371 takes and gives in equal amounts was neither bought nor sold. */
function movedGoods(entry: JournalLine[]): Set<JournalLine> | undefined {
  const goods = entry.filter(({ account }) => account.startsWith('371'));
  if (goods.length < 2) return;
  const moved = new Set<JournalLine>();
  // An entry may hold a whole month.
  const given = groupedBy(goods, ({ credit }) => credit);
  for (const line of goods) {
    const other = line.debit > 0 && given.get(line.debit)?.pop();
    if (other) moved.add(line).add(other);
  }
  return moved;
}

/** Expenses are closed by a credit or a debit in red, revenues and discounts from suppliers the other way. */
function closesAccount({ account, debit, credit }: JournalLine): boolean {
  if (account.startsWith('121')) return true;
  if (!/^[67]/.test(account)) return false;
  return isDebited(account) ? credit > 0 || debit < 0 : debit > 0 || credit < 0;
}

function settlesAccount({ account, debit, credit }: JournalLine): boolean {
  return account.startsWith('4427') ? debit > 0 : account.startsWith('4426') && credit > 0;
}

const takesResult = ({ account }: JournalLine) => account.startsWith('121');

function takesVat({ account, debit, credit }: JournalLine): boolean {
  return account.startsWith('4423') ? credit > 0 : account.startsWith('4424') && debit > 0;
}

function add(sums: Map<string, Turnover>, account: string, turnover: Turnover): void {
  const known = sums.get(account);
  if (known) addTurnover(known, turnover);
  else sums.set(account, { debit: turnover.debit, credit: turnover.credit });
}
