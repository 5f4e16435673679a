import { addDays, isDate } from '../../../../../contract/calendar.ts';
import type { ImportRow } from '../../../../../contract/imports.ts';
import { round2, sumOf } from '../../../../utils/money.ts';
import {
  figuresOfPeriod,
  hasFigures,
  importAsPeriod,
  markup,
  periodsBeside,
  prefixCondition,
  report,
  rulesOf,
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
  const moves = await movesIn(run);
  const decided = new Map<string, number>();
  let shared = -netOpening('463');
  for (const move of moves) {
    shared = round2(shared + move.shared);
    if (move.shared > 0) decided.set(move.day, Math.max(shared, decided.get(move.day) ?? 0));
  }
  const opening = netOpening('121') + netOpening('117');
  const profitUntil = (day: string) =>
    round2(
      opening +
        sumOf(
          moves.filter((move) => move.day <= day),
          'profit',
        ),
    );
  for (const [day, total] of decided) {
    const onDay = profitUntil(day);
    if (total <= onDay) continue;
    const quarter = lastQuarterEnd(day);
    const then = await profitAt(run, quarter, profitUntil);
    const most = Math.max(then ?? onDay, onDay);
    if (total <= most) continue;
    const isKnown = then !== undefined;
    report(run, interimDividendRules['AFR-008'], {
      findings: {
        title: isKnown
          ? undefined
          : 'Dividende interimare: profitul de la sfârșitul trimestrului nu se cunoaște',
        details:
          markup`La ${day}, soldul debitor 463 (dividende interimare) a ajuns la ${total} RON. ` +
          markup`Profitul disponibil (121+117) era în acea zi ${onDay} RON` +
          (isKnown
            ? markup`, iar la sfârșitul trimestrului dinainte (${quarter}) ${then} RON. ` +
              'Atenție: acordarea de dividende din profituri fictive sau care nu puteau fi distribuite poate constitui ' +
              'infracțiune (art. 272¹ pct. 2 din Legea 31/1990 — închisoare de la 1 la 5 ani).'
            : markup`. Dividendele interimare se repartizează din profitul de la sfârșitul trimestrului dinainte (${quarter}), ` +
              'pe care niciun fișier importat nu îl arată: comparați-le cu situațiile financiare interimare sau importați ' +
              'fișierul acelei luni și rulați din nou verificările.'),
        status: isKnown ? undefined : 'avertisment',
        expected: most,
        found: total,
        subject: subjectOf('463'),
      },
    });
  }
}

interface Move {
  day: string;
  /** What it adds to the balance of 463. */
  shared: number;
  /** What it adds to those of 121 and 117. */
  profit: number;
}

/** The entries on these accounts, in order. */
async function movesIn({ books }: Run): Promise<Move[]> {
  const moves = new Map<number, Move>();
  const isShared = prefixCondition('line.account_id', ['463']);
  const net = 'line.credit_amount - line.debit_amount';
  for await (const entries of books.slices<Move & { entry: number }>({
    select: `line.tranzactie_id AS entry, MIN(entry.transaction_date) AS day,
      SUM(CASE WHEN ${isShared} THEN -(${net}) ELSE 0 END) AS shared,
      SUM(CASE WHEN ${isShared} THEN 0 ELSE ${net} END) AS profit`,
    from: 'transaction_lines',
    join: 'JOIN tranzactii AS entry ON entry.id = line.tranzactie_id',
    where: prefixCondition('line.account_id', ['117', '121', '463']),
    groupBy: 'line.tranzactie_id',
  })) {
    for (const { entry, day, shared, profit } of entries) {
      const known = moves.get(entry) ?? { day: (day ?? '').slice(0, 10), shared: 0, profit: 0 };
      moves.set(entry, { ...known, shared: known.shared + shared, profit: known.profit + profit });
    }
  }
  return [...moves.values()].sort((one, other) => (one.day < other.day ? -1 : one.day > other.day ? 1 : 0));
}

/** The end of the last quarter that was over on a day. */
function lastQuarterEnd(day: string): string {
  const month = Math.floor((Number(day.slice(5, 7)) - 1) / 3) * 3 + 1;
  return isDate(day) ? addDays(`${day.slice(0, 4)}-${String(month).padStart(2, '0')}-01`, -1) : '';
}

/** By this file, which opens with the balances of the day before it, or by the firm's file that ends then. */
async function profitAt(
  { db, importId }: Run,
  day: string,
  profitUntil: (day: string) => number,
): Promise<number | undefined> {
  const file = await db.get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId]);
  const firstDay = file ? importAsPeriod(file).firstDay : '';
  if (!file || firstDay === '' || day === '') return;
  if (day >= addDays(firstDay, -1)) return profitUntil(day);
  const period = (await periodsBeside(file, hasFigures)).find(({ lastDay }) => lastDay === day);
  if (!period) return;
  const { balances } = await figuresOfPeriod(period, { balances: ['117', '121'] });
  return round2(balances['117'].sfc - balances['117'].sfd + balances['121'].sfc - balances['121'].sfd);
}
