import { addDays, isDate, isWeekend } from '../../../../../contract/calendar.ts';
import { slicesInTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  counted,
  markup,
  htmlList,
  percent,
  placeholders,
  prefixCondition,
  report,
  rulesOf,
  type Run,
} from '../shared.ts';

export const weekendRules = rulesOf({
  'WKD-001': {
    finds:
      'Tranzacții contabile înregistrate în zile nelucrătoare (sâmbătă/duminică) — pot indica antedatări sau importuri automate.',
    category: 'Tranzacții suspecte',
    status: 'avertisment',
    inLei: false,
    law: 'Practică de audit ISA 240 — Detecție anomalii temporale',
  },
});

/**
 * WKD-001: many entries on Saturdays and Sundays may be dated back, or stamped by the program. Shops sell on these
 * days too, and the last day of a month has its entries, whichever it is.
 */
export async function verifyTranzactiiWeekend(run: Run): Promise<void> {
  let total = 0;
  const onWeekends: Entry[] = [];
  const isSuspect = calendarDays();
  for await (const entries of run.books.slices<Entry & { description: string | null }>({
    select: 'id, transaction_date AS date, description',
    from: 'tranzactii',
    where: "transaction_date <> ''",
  })) {
    total += entries.length;
    for (const { id, date, description } of entries) {
      const day = date.slice(0, 10);
      if (isSuspect(day) && !tillReport.test(folded(description))) onWeekends.push({ id, date: day });
    }
  }
  const isMuch = (count: number) => count > 10 || count / total > 0.05;
  if (!isMuch(onWeekends.length)) return;

  const sales = await overTheCounter(run, onWeekends);
  const counts = new Map<string, number>();
  for (const { id, date } of onWeekends) if (!sales.has(id)) counts.set(date, (counts.get(date) ?? 0) + 1);
  const count = onWeekends.length - sales.size;
  const share = percent(round2((count / total) * 100));
  const busiest = [...counts].sort(([, one], [, other]) => other - one).slice(0, 10);
  report(run, weekendRules['WKD-001'], {
    findings: isMuch(count) && {
      title: `${counted(count, 'tranzacție înregistrată', 'tranzacții înregistrate')} în zile nelucrătoare`,
      details:
        `Din ${counted(total, 'tranzacție', 'tranzacții')}, ${count} (${share}) sunt înregistrate sâmbăta sau ` +
        'duminica, fără rapoartele caselor de marcat și ultima zi a lunii. Aceasta poate indica: (1) înregistrări antedatate/postdatate, (2) softul contabil atribuie data curentă, ' +
        '(3) activitate reală în weekend.' +
        `<br><strong>Top date:</strong>${htmlList(busiest, linkToDay)}`,
      expected: 0,
      found: count,
    },
  });
}

interface Entry {
  id: number;
  date: string;
}

/** Whether a date lies on a weekend and is not the last of its month: a million entries share some ninety dates. */
function calendarDays(): (date: string) => boolean {
  const days = new Map<string, boolean>();
  return (date) => {
    const known = days.get(date);
    if (known !== undefined) return known;
    const isSuspect = isDate(date) && isWeekend(date) && !addDays(date, 1).endsWith('-01');
    days.set(date, isSuspect);
    return isSuspect;
  };
}

const tillReport =
  /raport\w*\s+(z|fiscal|de\s+inchidere)\b|bon(ul|uri|urile)?\s+fiscal|cas(a|ei|e)\s+de\s+marcat|monetar/i;

/** The entries that take in money for what is sold, and those that take it off the stock. */
async function overTheCounter({ db }: Run, entries: Entry[]): Promise<Set<number>> {
  const sales = new Set<number>();
  const on = (side: string, ...accounts: string[]) =>
    `SUM(CASE WHEN ${prefixCondition('account_id', accounts)} AND ${side}_amount <> 0 THEN 1 ELSE 0 END) > 0`;
  for await (const part of slicesInTurns(entries)) {
    const rows = await db.all<{ id: number }>(
      `SELECT tranzactie_id AS id FROM transaction_lines WHERE tranzactie_id IN (${placeholders(part)})
       GROUP BY tranzactie_id
       HAVING ${on('debit', '5125', '5311', '532')} AND ${on('credit', '70')}
         OR ${on('debit', '60')} AND ${on('credit', '3')} AND NOT ${on('credit', '4', '5')}`,
      part.map(({ id }) => id),
    );
    for (const { id } of rows) sales.add(id);
  }
  return sales;
}

/** Salaries, depreciation, what is put off and the closing itself are posted on the last day, whichever it is. */
export function closesMonth(description: string | null): boolean {
  return MONTH_END_CLOSING_RE.test(folded(description));
}

function folded(description: string | null): string {
  return (description ?? '').normalize('NFD').replace(/\p{M}/gu, '');
}

const MONTH_END_CLOSING_RE = new RegExp(
  [
    ...['inchid', 'inch\\.', 'descarcare\\s+(de\\s+)?gestiune', 'regularizare', 'amortiz', 'depreci'],
    ...['salari[iuz]', 'salarial', 'nota\\s+salar', 'impozit', 'contributi', 'concedi', 'indemnizati'],
    ...['stat\\w*\\s+de\\s+plata', 'tichete', 'provizio', '\\bcam\\b', '\\bcass?\\b'],
    ...['reevalu', 'diferente\\s+de\\s+curs', 'doband', 'consum', 'nesosit', 'de\\s+intocmit', 'in\\s+avans'],
  ].join('|'),
  'i',
);

/** The results page opens the day's entries by the attribute. */
function linkToDay([date, count]: [string, number]): string {
  const name = new Date(date).getUTCDay() === 0 ? 'Duminică' : 'Sâmbătă';
  return (
    `<a href="#" class="wkd-date-link" data-wkd-date="${date}">` +
    markup`${date} (${name}): ${counted(count, 'tranzacție', 'tranzacții')}</a>`
  );
}
