import { AmountsLeft } from '../../../../utils/amountsLeft.ts';
import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import { slicesInTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import type { JournalLine } from '../lineRules.ts';
import { exceeds, placeholders, startsWithAny, type Run } from '../shared.ts';

/*
 * A debt in foreign currency is booked at one rate and settled at another. Many programs write the lei of the one beside the
 * rate of the other, and the difference of exchange apart: such lines fit their rate together.
 */

/** Up to 10 lei, a difference is rounding. */
export const rounding = 10;

/** Rates are optional in the file: 0, or 1 for a foreign currency, says that none is declared. */
export const hasRate = "UPPER(currency_code) NOT IN ('', 'RON') AND exchange_rate NOT IN (0, 1)";

/** What lei come to by their rate. Of what is taken back, some programs write the currency without a minus. */
export const atRate = (lei: number, line: { currency_amount: number; exchange_rate: number }) =>
  Math.sign(lei) * Math.abs(line.currency_amount) * line.exchange_rate;

/** Tells the debits that are right together with other lines of their entry, asked in the order of the journal. */
export function fittingTogether({
  db,
}: Run): (lines: JournalLine[]) => Promise<(line: JournalLine) => boolean> {
  // An entry may hold the statement of a month, and is asked for as often as a thousand of its lines are in doubt.
  let judged = new Map<number, ReadonlySet<number>>();
  return async (lines) => {
    const right = new Map<number, ReadonlySet<number>>();
    const entries = new Map<number, Entry>();
    for (const { tranzactie_id: entry } of lines) {
      const known = judged.get(entry);
      if (known) right.set(entry, known);
      else entries.set(entry, new Entry());
    }
    for await (const found of linesOf(db, [...entries.keys()])) {
      for (const line of found) entries.get(line.entry)?.add(line);
      await turnOfEventLoop();
    }
    for (const [entry, whole] of entries) right.set(entry, whole.rightLines());
    judged = right;
    return ({ tranzactie_id, line_id }) => right.get(tranzactie_id)?.has(line_id) ?? false;
  };
}

/** In file order; those of a long entry come in parts. */
async function* linesOf(db: Run['db'], entries: number[]): AsyncGenerator<EntryLine[]> {
  for await (const some of slicesInTurns(entries)) {
    const sizes = await db.all<{ entry: number; size: number }>(
      `SELECT tranzactie_id AS entry, COUNT(*) AS size FROM transaction_lines
       WHERE tranzactie_id IN (${placeholders(some)}) GROUP BY tranzactie_id`,
      some,
    );
    const isLong = ({ size }: { size: number }) => size > longest / some.length;
    const short = sizes.filter((one) => !isLong(one)).map(({ entry }) => entry);
    for (const together of [short, ...sizes.filter(isLong).map(({ entry }) => [entry])]) {
      if (together.length === 0) continue;
      for (let last = 0, isMore = true; isMore;) {
        const found = await db.all<EntryLine>(
          `SELECT id, tranzactie_id AS entry, account_id AS account, supplier_id AS supplier, customer_id AS customer,
             debit_amount AS debit, credit_amount AS credit, currency_amount, exchange_rate,
             CASE WHEN ${hasRate} THEN 1 ELSE 0 END AS isRated,
             CASE WHEN UPPER(currency_code) IN ('', 'RON') THEN 1 ELSE 0 END AS isInLei
           FROM transaction_lines WHERE tranzactie_id IN (${placeholders(together)}) AND id > ?
           ORDER BY tranzactie_id, id LIMIT ${longest + 1}`,
          [...together, last],
        );
        yield found;
        last = found.at(-1)?.id ?? last;
        isMore = found.length > longest;
      }
    }
  }
}

/** How many lines are read in one go. */
const longest = 20_000;

interface EntryLine {
  id: number;
  entry: number;
  account: string;
  supplier: string | null;
  customer: string | null;
  debit: number;
  credit: number;
  currency_amount: number;
  exchange_rate: number;
  isRated: number;
  isInLei: number;
}

/**
 * Whether lines fit their rate is asked of the whole entry, of each partner in it, and of each payment: an entry may hold the
 * bank's statement of a day, whose payments follow each other.
 */
class Entry {
  private readonly whole = new Together();
  private readonly ofPartners = new Map<string, Together>();
  private readonly payments: Together[] = [];
  private current = new Together();
  private readonly differences = new AmountsLeft();

  add(line: EntryLine): void {
    if (startsWithAny(line.account, differences)) this.differences.add(Math.abs(line.debit - line.credit));
    this.whole.add(line);
    const partner = [line.supplier, line.customer].join('\0');
    let ofPartner = this.ofPartners.get(partner);
    if (!ofPartner) this.ofPartners.set(partner, (ofPartner = new Together()));
    ofPartner.add(line);
    this.current.add(line);
    if (round2(this.current.net) === 0) this.endPosting();
  }

  /** What is even and has no foreign currency goes on with the payment before it: a difference of exchange, or a fee. */
  private endPosting(): void {
    const payment = this.payments.at(-1);
    if (payment && !this.current.hasCurrency) payment.join(this.current);
    else this.payments.push(this.current);
    this.current = new Together();
  }

  rightLines(): ReadonlySet<number> {
    this.endPosting();
    const parts = [this.whole, ...this.ofPartners.values(), ...this.payments];
    const right = new Set(parts.flatMap((one) => one.rightLines()));
    if (this.payments.filter(({ hasCurrency }) => hasCurrency).length > 1) return right;
    // Payments that don't follow each other: the amounts tell which debt a difference is of.
    const isRight = ({ id }: EntryLine) => right.has(id);
    const doubtful = this.whole.doubtful.filter(({ account }) => startsWithAny(account, debts));
    for (const line of [...doubtful.filter(isRight), ...doubtful.filter((line) => !isRight(line))]) {
      if (isLikelyRate(line) && this.differences.take(Math.abs(beyondRate(line)))) right.add(line.id);
    }
    return right;
  }
}

const beyondRate = (line: EntryLine) => line.debit - atRate(line.debit, line);

/** Debts, which are booked at one rate and settled at another, and where the difference goes. */
const debts = ['16', '4'];
const differences = ['665', '765'];

/** Lines that may belong together, summed up. */
class Together {
  net = 0;
  hasCurrency = false;
  /** What debts have beyond their rate, and the differences of exchange: nothing is left where these are right. */
  private exchanged = 0;
  private hasDifference = false;
  private readonly debited = new Map<string, { beyond: number; lost: number }>();
  /** Debits that don't fit their rate. */
  readonly doubtful: EntryLine[] = [];

  add(line: EntryLine): void {
    const { account, debit, credit, currency_amount } = line;
    const net = debit - credit;
    this.net += net;
    this.hasCurrency ||= line.isRated === 1 && currency_amount !== 0;
    const isDifference = startsWithAny(account, differences);
    this.hasDifference ||= isDifference;
    if (isDifference) this.exchanged += net;
    else if (line.isRated && (currency_amount === 0 || startsWithAny(account, debts)))
      this.exchanged += net - atRate(net, line);

    const isInLei = currency_amount === 0 || line.isInLei === 1;
    const beyond = line.isRated ? beyondRate(line) : isInLei ? debit : 0;
    this.addDebited(account, { beyond, lost: isInLei ? credit : 0 });
    if (line.isRated && exceeds(beyondRate(line), rounding)) this.doubtful.push(line);
  }

  join(other: Together): void {
    this.net += other.net;
    this.exchanged += other.exchanged;
    this.hasDifference ||= other.hasDifference;
    for (const [account, sums] of other.debited) this.addDebited(account, sums);
    this.doubtful.push(...other.doubtful);
  }

  private addDebited(account: string, { beyond, lost }: { beyond: number; lost: number }): void {
    const known = this.debited.get(account);
    this.debited.set(account, { beyond: (known?.beyond ?? 0) + beyond, lost: (known?.lost ?? 0) + lost });
  }

  rightLines(): number[] {
    return this.doubtful.flatMap((line) =>
      this.isWithDifference(line) || this.isWithRest(line) ? line.id : [],
    );
  }

  /**
   * A debt that is settled at the rate of the day has its lei together with the difference; one that is valued anew has no
   * other.
   */
  private isWithDifference(line: EntryLine): boolean {
    const mayDiffer =
      line.currency_amount === 0 ||
      startsWithAny(line.account, differences) ||
      (startsWithAny(line.account, debts) && isLikelyRate(line));
    return mayDiffer && this.hasDifference && !exceeds(this.exchanged, rounding);
  }

  /**
   * Some programs write what is paid in two lines, one at the rate of the invoice and the difference beside it: together they
   * have the rate of the day. What was lost stands on the other side.
   */
  private isWithRest({ account }: EntryLine): boolean {
    const { beyond = 0, lost = 0 } = this.debited.get(account) ?? {};
    return !exceeds(beyond, rounding) || !exceeds(beyond - lost, rounding);
  }
}

/** No rate moves so far that a debt's lei double or halve: then a decimal is wrong. */
function isLikelyRate({ debit, currency_amount, exchange_rate }: EntryLine): boolean {
  const moved = Math.abs(debit / currency_amount / exchange_rate);
  return moved >= 0.5 && moved <= 2;
}
