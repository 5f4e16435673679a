/*
 * Works out a year's filing deadlines and picks those close to a given day. buildFiscalDeadlines
 * crosses the monthly and quarterly lists with their periods, moves each date to a working day and
 * sorts the result; nextDeadlines filters that, and remainingTime words the days left. Days are
 * "YYYY-MM-DD" strings throughout, and no clock is read: the caller says what today is.
 */
import { daysBetween, nextWorkingDay } from '../../../../../contract/calendar.ts';

export interface FiscalDeadline {
  id: number;
  /** The day on which it falls, once moved past days on which nobody works. */
  date: string;
  originalDate: string;
  shifted: boolean;
  name: string;
  description: string;
}

/** The deadlines of today and of the next five days. Those of December may fall into January. */
export function nextDeadlines(today: string): FiscalDeadline[] {
  const year = Number(today.slice(0, 4));
  // The year before is built too, because a deadline of late December can be moved to early
  // January and would be missing from this year's list.
  return [year - 1, year].flatMap(buildFiscalDeadlines).filter(({ date }) => {
    const left = daysBetween(today, date);
    return left >= 0 && left <= 5;
  });
}

export function remainingTime({ date }: FiscalDeadline, today: string): string {
  const left = daysBetween(today, date);
  // 0 and 1 find their word in the array; from 2 on the lookup is undefined and the count is
  // written, as in "În 2 zile".
  return ['Astăzi!', 'Mâine'][left] ?? `În ${left} zile`;
}

const monthly = [
  { day: () => 25, name: 'D100 — Impozit pe venit', subject: 'Obligații de plată' },
  { day: () => 25, name: 'D112 — Contribuții sociale', subject: 'Contribuții sociale' },
  { day: () => 25, name: 'D300 — Decont TVA', subject: 'Decontul de TVA' },
  { day: () => 25, name: 'D390 VIES', subject: 'Declarație recapitulativă intracomunitară' },
  {
    day: (month: number) => (month === 2 ? 28 : 30),
    name: 'D394 — Declarație informativă',
    subject: 'Livrări/prestări și achiziții',
  },
  { day: lastDay, name: 'D406 — SAF-T', subject: 'Fișier standard de control fiscal' },
];

const quarterly = [
  { name: 'D311 — TVA trimestrial', subject: 'TVA colectată' },
  { name: 'D114 — Impozit micro', subject: 'Impozit microîntreprinderi' },
];

/** Every filing deadline of a year, by date. */
export function buildFiscalDeadlines(year: number): FiscalDeadline[] {
  const everyMonth = months.flatMap((_, index) => {
    const month = index + 1;
    // A deadline concerns the month before it, so January's belong to December of the previous
    // year.
    const period = month === 1 ? `dec. ${year - 1}` : `${months[index - 1]} ${year}`;
    return monthly.map(({ day, name, subject }) => ({ month, day: day(month, year), name, subject, period }));
  });
  // Due in the month after the quarter ends: quarter 2 gives month 3 * 2 + 1, July.
  const everyQuarter = [1, 2, 3].flatMap((quarter) =>
    quarterly.map((each) => ({ ...each, month: 3 * quarter + 1, day: 25, period: `T${quarter} ${year}` })),
  );
  return [...everyMonth, ...everyQuarter]
    .map(({ month, day, name, subject, period }, index) => {
      const originalDate = [year, twoDigits(month), twoDigits(day)].join('-');
      const date = nextWorkingDay(originalDate);
      const description = `${subject} — ${period}`;
      // Numbered before sorting, so ids follow the order of building, not the dates.
      return { id: index + 1, date, originalDate, shifted: date !== originalDate, name, description };
    })
    .sort((one, other) => daysBetween(other.date, one.date));
}

const months = [
  'ian.',
  'feb.',
  'mar.',
  'apr.',
  'mai',
  'iun.',
  'iul.',
  'aug.',
  'sep.',
  'oct.',
  'nov.',
  'dec.',
];

function lastDay(month: number, year: number): number {
  // Months here count from 1 but Date.UTC counts from 0, so this asks for day 0 of the following
  // month, which is the last of this one: 29 for February 2028.
  return new Date(Date.UTC(year, month, 0)).getUTCDate();
}

function twoDigits(number: number): string {
  return String(number).padStart(2, '0');
}
