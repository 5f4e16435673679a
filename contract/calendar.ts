/* Dates without a time, as "YYYY-MM-DD". */

/** The Romanian calendar date of a moment. */
export function romanianDate(moment: Date = new Date()): string {
  return romanianCalendar.format(moment);
}

/** The moment at which a day begins in Romania, two or three hours before it does by UTC. */
export function startOfDay(date: string): Date {
  const inSummer = new Date(Date.parse(date) - 3 * hour);
  return romanianDate(inSummer) === date ? inSummer : new Date(inSummer.getTime() + hour);
}

/** Whole calendar days from one date to another; the change of the clocks does not count. */
export function daysBetween(from: string, to: string): number {
  return (Date.parse(to) - Date.parse(from)) / day;
}

/** The date itself when it is a working day, else the first one after it. */
export function nextWorkingDay(date: string): string {
  return isWorkingDay(date) ? date : nextWorkingDay(addDays(date, 1));
}

/** The date itself when it is a working day, else the last one before it. */
export function lastWorkingDay(date: string): string {
  return isWorkingDay(date) ? date : lastWorkingDay(addDays(date, -1));
}

function isWorkingDay(date: string): boolean {
  return !isWeekend(date) && !isHoliday(date);
}

export function isWeekend(date: string): boolean {
  return [0, 6].includes(new Date(date).getUTCDay());
}

/** Whether it is a day of the calendar: files hold "2025-02-31" too. */
export function isDate(text: string): boolean {
  return /^\d{4}-\d\d-\d\d$/.test(text) && !Number.isNaN(Date.parse(text)) && addDays(text, 0) === text;
}

function isHoliday(date: string): boolean {
  return (
    fixedHolidays.includes(date.slice(5)) ||
    easterHolidays.includes(daysBetween(orthodoxEaster(Number(date.slice(0, 4))), date))
  );
}

const fixedHolidays = [
  '01-01',
  '01-02',
  '01-06',
  '01-07',
  '01-24',
  '05-01',
  '06-01',
  '08-15',
  '11-30',
  '12-01',
  '12-25',
  '12-26',
];

/** Good Friday, Easter Sunday and Monday, Pentecost Sunday and Monday, in days after Easter. */
const easterHolidays = [-2, 0, 1, 49, 50];

/** The Sunday after the full moon of the Julian calendar, which is 13 days behind until 2099. */
function orthodoxEaster(year: number): string {
  const moon = (19 * (year % 19) + 15) % 30;
  const sunday = (2 * (year % 4) + 4 * (year % 7) - moon + 34) % 7;
  return addDays(`${String(year).padStart(4, '0')}-03-22`, moon + sunday + 13);
}

/** No later than the last day that four digits can write, a working day: some files hold it. */
export function addDays(date: string, days: number): string {
  const time = Math.min(Date.parse(date) + days * day, Date.parse('9999-12-31'));
  return new Date(time).toISOString().slice(0, 10);
}

/** A text with its days as people read them, 31.03.2025; registries write "2025-03-31" and "31/03/2025". */
export function withShownDays(text: string): string {
  return text
    .replace(/\b(\d{4})-(\d\d)-(\d\d)\b/g, '$3.$2.$1')
    .replace(/\b(\d\d)\/(\d\d)\/(\d{4})\b/g, '$1.$2.$3');
}

const hour = 3_600_000;
const day = 24 * hour;
// The Swedish form of a date is the one that sorts.
const romanianCalendar = new Intl.DateTimeFormat('sv-SE', { timeZone: 'Europe/Bucharest' });
