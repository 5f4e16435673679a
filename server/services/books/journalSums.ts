import { isDate } from '../../../contract/calendar.ts';
import { groupedBy } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import { addTurnover, noTurnover, type JournalLine, type Turnover } from './figures.ts';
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
function closingLines(entry: JournalLine[]): ((line: JournalLine) => boolean) | undefined {
  const has = (accounts: RegExp) => entry.some(({ account }) => accounts.test(account));
  const closesResult = has(/^121/);
  const settlesVat = has(/^442[34]/) || (entry.length > 0 && entry.every(settlesAccount));
  if (!closesResult && !settlesVat) return;
  // Some programs write all notes of a day as one entry.
  const isMixed = has(closesResult ? /^(?!121|6|7)/ : /^(?!442)/);
  if (!isMixed) return () => true;
  const closed = new Set([
    ...(closesResult ? takenOver(entry, ({ account }) => account.startsWith('121'), closesAccount) : []),
    ...(settlesVat && entry.some(settlesAccount) ? takenOver(entry, takesVat, settlesAccount) : []),
  ]);
  return (line) => closed.has(line);
}

/**
 * The lines that others of an entry take over, and these. The entry holds more notes: of what is left over, those speak,
 * such as an expense that is carried forward, or a credit note.
 */
function takenOver(
  entry: JournalLine[],
  takes: (line: JournalLine) => boolean,
  closes: (line: JournalLine) => boolean,
): JournalLine[] {
  const net = ({ debit, credit }: JournalLine) => round2(debit - credit);
  const [taking, lines, others]: [JournalLine[], JournalLine[], JournalLine[]] = [[], [], []];
  for (const line of entry) (takes(line) ? taking : closes(line) ? lines : others).push(line);
  let rest = round2([...taking, ...lines].reduce((sum, line) => sum + net(line), 0));
  if (rest === 0) return [...taking, ...lines];
  const leftOver = lines.find((line) => net(line) === rest);
  if (leftOver) return [...taking, ...lines.filter((line) => line !== leftOver)];

  const counterparts = groupedBy(others, net);
  const closed = lines.filter((line) => {
    const amount = net(line);
    const fits = amount * rest > 0 && Math.abs(amount) <= Math.abs(rest);
    if (!fits || !counterparts.get(-amount)?.pop()) return true;
    rest = round2(rest - amount);
    return false;
  });
  return [...taking, ...closed];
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
  const isDebited = /^(6(?!09)|709)/.test(account);
  return isDebited ? credit > 0 || debit < 0 : debit > 0 || credit < 0;
}

function settlesAccount({ account, debit, credit }: JournalLine): boolean {
  return account.startsWith('4427') ? debit > 0 : account.startsWith('4426') && credit > 0;
}

function takesVat({ account, debit, credit }: JournalLine): boolean {
  return account.startsWith('4423') ? credit > 0 : account.startsWith('4424') && debit > 0;
}

function add(sums: Map<string, Turnover>, account: string, turnover: Turnover): void {
  const known = sums.get(account);
  if (known) addTurnover(known, turnover);
  else sums.set(account, { debit: turnover.debit, credit: turnover.credit });
}
