/*
 * Compares the debit balance of 463, on the days when interim dividends are booked, with the
 * profit the firm had. One pass over the ledger gives the balances and another the profit by day.
 * Just the days that exceed their own profit are then held against the end of the quarter before,
 * which may have to come from another file of the same firm. If no file shows that quarter, the
 * finding is softened to a warning.
 */
import { addDays, isDate } from '../../../../../contract/calendar.ts';
import type { ImportRow } from '../../../../../contract/imports.ts';
import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import { compareTexts, flatMapInTurns, inTurns, sortedInTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  figuresOfPeriod,
  groupedBy,
  hasFigures,
  importAsPeriod,
  markup,
  optional,
  periodsBeside,
  prefixCondition,
  reportFinding,
  rulesOf,
  type FirmPeriod,
  type Run,
} from '../shared.ts';
import type { AccountSums } from '../figures.ts';

export const interimDividendRules = rulesOf({
  'AFR-008': {
    finds: 'Dividende interimare mai mari decât profitul existent.',
    needs: 'whole ledger',
    category: 'Alerte Legea 31/1990',
    title: 'Dividende interimare peste profitul existent',
    law: 'Legea 31/1990 art.67^1 - Dividende interimare',
    tips: [
      'Comparați suma repartizată cu profitul din situațiile financiare interimare: ce trece de el se restituie de către asociați.',
    ],
  },
});

/**
 * AFR-008: owners get no more during the year than was earned until the end of a quarter. Whatever is decided is held against
 * the profit of then, or of its own day if that is higher: the months that follow may bring less.
 */
export async function verifyInterimDividends(
  run: Run,
  { netOpening, subjectOf }: AccountSums,
): Promise<void> {
  // Opening balances count credit as positive, so the sign is turned to get the debit balance of
  // 463.
  const decided = await decidedIn(run, -netOpening('463'));
  if (decided.size === 0) return;
  // Each day is asked for together with its quarter end, so one pass over the ledger answers both.
  const asked = await flatMapInTurns(decided.keys(), (day) => [day, lastQuarterEnd(day)]);
  const profits = await profitsByDay(run, asked, sumOfAll(profitAccounts.map(netOpening)));
  const profitOn = (day: string) => profits.get(day) ?? 0;
  // The limit is the higher of two profits, so a day within its own profit can't be a finding and
  // needs no search in other files.
  const excessive = [...decided].filter(([day, shared]) => shared > profitOn(day));
  const quarters = new Set(excessive.map(([day]) => lastQuarterEnd(day)));
  const ofQuarters = await profitsOfQuarters(run, quarters, profitOn);
  await inTurns(excessive, ([day, shared]) => {
    const [onDay, quarter] = [profitOn(day), lastQuarterEnd(day)];
    const then = ofQuarters.get(quarter);
    // With 50,000 at the quarter's end and 30,000 on the day, the limit is 50,000. An unknown
    // quarter leaves the day's own profit.
    const most = Math.max(then ?? onDay, onDay);
    if (shared <= most) return;
    reportFinding(run, interimDividendRules['AFR-008'], {
      ...(then === undefined && {
        title: 'Dividende interimare: profitul de la sfârșitul trimestrului nu se cunoaște',
        status: 'avertisment',
      }),
      details:
        markup`La ${day}, soldul debitor 463 (dividende interimare) a ajuns la ${shared} RON. Profitul disponibil ` +
        markup`(121+117, cu veniturile și cheltuielile încă neînchise) era în acea zi ${onDay} RON` +
        (then === undefined ? unknownProfit(quarter) : knownProfit(then, quarter)),
      expected: most,
      found: shared,
      subject: subjectOf('463'),
    });
  });
}

const knownProfit = (profit: number, quarter: string) =>
  markup`, iar la sfârșitul trimestrului dinainte (${quarter}) ${profit} RON. ` +
  'Atenție: acordarea de dividende din profituri fictive sau care nu puteau fi distribuite poate constitui ' +
  'infracțiune (art. 272¹ pct. 2 din Legea 31/1990 — închisoare de la 1 la 5 ani).';

const unknownProfit = (quarter: string) =>
  markup`. Dividendele interimare se repartizează din profitul de la sfârșitul trimestrului dinainte` +
  `${optional(' (', quarter && markup`${quarter}`, ')')}, pe care niciun fișier importat nu îl arată: ` +
  'comparați-le cu situațiile financiare interimare sau importați fișierul acelei luni.';

/** What is earned and not shared out for good; of a month that isn't closed yet it stands on classes 6 and 7. */
const profitAccounts = ['117', '121', '6', '7'] as const;

const sumOfAll = (amounts: number[]) => round2(amounts.reduce((sum, amount) => sum + amount, 0));

/** The balance of 463 on each day on which an entry debits it. */
async function decidedIn({ books }: Run, opening: number): Promise<Map<string, number>> {
  const entries = new Map<number, { day: string; net: number }>();
  for await (const lines of books.slices<{ entry: number; day: string | null; net: number }>({
    select: `line.tranzactie_id AS entry, entry.transaction_date AS day,
      line.debit_amount - line.credit_amount AS net`,
    from: 'transaction_lines',
    join: 'JOIN tranzactii AS entry ON entry.id = line.tranzactie_id',
    where: prefixCondition('line.account_id', ['463']),
  })) {
    for (const { entry, day, net } of lines) {
      // Lines are netted per entry, so an entry that debits and credits 463 with the same amount
      // decides nothing.
      entries.set(entry, { day: (day ?? '').slice(0, 10), net: net + (entries.get(entry)?.net ?? 0) });
    }
  }
  const decided = new Map<string, number>();
  let balance = opening;
  const inOrder = await sortedInTurns([...entries.values()], (one, other) =>
    compareTexts(one.day, other.day),
  );
  for (const { day, net } of inOrder) {
    balance = round2(balance + net);
    // Credits lower the running balance but record no day. Of several debits on one day the
    // highest balance stays: +100, -40 and +30 from zero give 100, not 90.
    if (net > 0) decided.set(day, Math.max(balance, decided.get(day) ?? 0));
  }
  return decided;
}

/** The profit at the end of each of these days, by this file. */
async function profitsByDay({ books }: Run, asked: string[], opening: number): Promise<Map<string, number>> {
  // Days asked for start at zero, so one without entries still gets a place in the running sum and
  // takes over the profit before it.
  const earned = new Map(asked.map((day) => [day, 0]));
  for await (const days of books.slices<{ day: string | null; profit: number }>({
    select: 'entry.transaction_date AS day, SUM(line.credit_amount - line.debit_amount) AS profit',
    from: 'transaction_lines',
    join: 'JOIN tranzactii AS entry ON entry.id = line.tranzactie_id',
    where: prefixCondition('line.account_id', profitAccounts),
    groupBy: 'entry.transaction_date',
  })) {
    for (const { day, profit } of days) {
      const key = (day ?? '').slice(0, 10);
      earned.set(key, profit + (earned.get(key) ?? 0));
    }
  }
  let sum = opening;
  const inOrder = [...earned].sort(([one], [other]) => compareTexts(one, other));
  // The sum is carried from day to day, so the list must be sorted before this step. Rounding
  // touches the results, not the sum.
  return new Map(inOrder.map(([day, profit]) => [day, round2((sum += profit))]));
}

/** The end of the last quarter that was over on a day. */
function lastQuarterEnd(day: string): string {
  if (!isDate(day)) return '';
  // May gives 4, so 1 April less a day is 31 March; February gives 31 December of the year before.
  // The last day of a quarter still counts as inside it: 31 March also leads to December.
  const first = Math.floor((Number(day.slice(5, 7)) - 1) / 3) * 3 + 1;
  return addDays(`${day.slice(0, 4)}-${String(first).padStart(2, '0')}-01`, -1);
}

/** The profit at the end of quarters: by this file, or by another of the firm that ends then or opens on the next day. */
async function profitsOfQuarters(
  { db, importId }: Run,
  quarters: Set<string>,
  profitOn: (day: string) => number,
): Promise<Map<string, number>> {
  const profits = new Map<string, number>();
  const file = await db.get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId]);
  const firstDay = file ? importAsPeriod(file).firstDay : '';
  if (!file || firstDay === '') return profits;
  // The opening balances are those of the day before the file begins: a file from 1 April can
  // itself answer for 31 March.
  const opening = addDays(firstDay, -1);
  for (const day of quarters) if (day >= opening) profits.set(day, profitOn(day));
  // An empty day, which stands for a date that couldn't be read, is left out here and fails the
  // comparison above, so its profit stays unknown.
  const earlier = [...quarters].filter((day) => day !== '' && day < opening);
  const periods = earlier.length > 0 ? await periodsBeside(file, hasFigures) : [];
  const ending = groupedBy(periods, ({ lastDay }) => lastDay);
  const beginning = groupedBy(periods, (period) => period.firstDay);
  for (const day of earlier) {
    const [closed] = ending.get(day) ?? [];
    const [opened] = beginning.get(addDays(day, 1)) ?? [];
    // A file that ends on the day goes before one that opens on the next. With neither, the day
    // gets no entry, which the caller reads as unknown.
    if (closed) profits.set(day, await profitIn(closed, 'sfc', 'sfd'));
    else if (opened) profits.set(day, await profitIn(opened, 'sic', 'sid'));
    await turnOfEventLoop();
  }
  return profits;
}

/** By the balances of its accounts, at its beginning or its end. */
async function profitIn(period: FirmPeriod, credit: 'sic' | 'sfc', debit: 'sid' | 'sfd'): Promise<number> {
  const { balances } = await figuresOfPeriod(period, { balances: profitAccounts });
  // Credit less debit: income and profit add, while expenses and losses take away.
  return sumOfAll(profitAccounts.map((prefix) => balances[prefix][credit] - balances[prefix][debit]));
}
