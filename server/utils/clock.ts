import { romanianDate, withShownDays } from '../../contract/calendar.ts';

export { romanianDate, withShownDays };

/** The current year in Romania. */
export function currentYear(): number {
  return Number(romanianDate().slice(0, 4));
}

/** UTC as the database keeps it: "YYYY-MM-DD HH:MM:SS". */
export function databaseTime(moment: Date = new Date()): string {
  return moment.toISOString().slice(0, 19).replace('T', ' ');
}

/** UTC ISO text with milliseconds, as the text columns for times hold it. */
export function isoTime(moment: Date = new Date()): string {
  return moment.toISOString();
}

/** A time from the database as ISO text with Z. */
export function isoFromDatabase(time: string): string {
  return /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(time) ? `${time.replace(' ', 'T')}Z` : time;
}

/** "10.04.2025, 11:00:00" by the Romanian clock, wherever the server stands; a text that is no time as it is. */
export function shownTime(moment: Date | string, { seconds = true } = {}): string {
  const time = new Date(moment);
  if (Number.isNaN(time.getTime())) return String(moment);
  return (seconds ? romanianTimes : romanianMinutes).format(time);
}

const byRomanianClock = { timeZone: 'Europe/Bucharest', dateStyle: 'short' } as const;
const romanianTimes = new Intl.DateTimeFormat('ro-RO', { ...byRomanianClock, timeStyle: 'medium' });
const romanianMinutes = new Intl.DateTimeFormat('ro-RO', { ...byRomanianClock, timeStyle: 'short' });
