import { addDays, isDate, isWeekend } from '../../../../../contract/calendar.ts';
import { riskRules } from '../../rules/risk.ts';
import { escaped, fixedNumber, htmlList, report, type Run } from '../shared.ts';

/** WKD-001: many entries on Saturdays and Sundays may be dated back, or stamped by the program. */
export async function verifyTranzactiiWeekend(run: Run): Promise<void> {
  let total = 0;
  const counts = new Map<string, number>();
  const dayOf = calendarDays();
  for await (const entries of run.books.slices<{ date: string; description: string | null }>({
    select: 'transaction_date AS date, description',
    from: 'tranzactii',
    where: "transaction_date <> ''",
  })) {
    total += entries.length;
    for (const entry of entries) {
      const date = entry.date.slice(0, 10);
      const day = dayOf(date);
      if (!day.onWeekend || (day.endsMonth && closesMonth(entry.description))) continue;
      counts.set(date, (counts.get(date) ?? 0) + 1);
    }
  }
  const count = [...counts.values()].reduce((sum, ofDate) => sum + ofDate, 0);
  const share = (count / total) * 100;
  const busiest = [...counts].sort(([, one], [, other]) => other - one).slice(0, 10);
  report(run, riskRules['WKD-001'], {
    findings: (count > 10 || share > 5) && {
      title: `${count} tranzacții înregistrate în zile nelucrătoare`,
      details:
        `Din ${total} tranzacții totale, ${count} (${fixedNumber(share, 1)}%) sunt înregistrate sâmbăta sau duminica. ` +
        'Aceasta poate indica: (1) înregistrări antedatate/postdatate, (2) softul contabil atribuie data curentă, ' +
        '(3) activitate reală în weekend.' +
        `<br><strong>Top date:</strong>${htmlList(busiest.map(linkToDay))}`,
      expected: 0,
      found: count,
    },
  });
}

/** Whether a date lies on a weekend, and is the last of its month: a million entries share some ninety dates. */
function calendarDays(): (date: string) => Day {
  const days = new Map<string, Day>();
  return (date) => {
    const known = days.get(date);
    if (known) return known;
    const onWeekend = isDate(date) && isWeekend(date);
    const day = { onWeekend, endsMonth: onWeekend && addDays(date, 1).endsWith('-01') };
    days.set(date, day);
    return day;
  };
}

interface Day {
  onWeekend: boolean;
  endsMonth: boolean;
}

/** Salaries, depreciation, what is put off and the closing itself are posted on the last day, whichever it is. */
export function closesMonth(description: string | null): boolean {
  const text = (description ?? '').normalize('NFD').replace(/\p{M}/gu, '');
  return MONTH_END_CLOSING_RE.test(text);
}

const MONTH_END_CLOSING_RE = new RegExp(
  [
    ...['inchid', 'inch\\.', 'descarcare\\s+(de\\s+)?gestiune', 'regularizare', 'amortiz', 'depreci'],
    ...['salari[iuz]', 'salarial', 'nota\\s+salar', 'impozit', 'contributii', 'concedi', 'indemnizati'],
    ...['reevalu', 'diferente\\s+de\\s+curs', 'doband', 'consum', 'nesosit', 'de\\s+intocmit', 'in\\s+avans'],
  ].join('|'),
  'i',
);

/** The results page opens the day's entries by the attribute. */
function linkToDay([date, count]: [string, number]): string {
  const name = new Date(date).getUTCDay() === 0 ? 'Duminică' : 'Sâmbătă';
  return (
    escaped`<a href="#" class="wkd-date-link" data-wkd-date="${date}">` +
    escaped`${date} (${name}): ${count} tranzacții</a>`
  );
}
