import { romanianDate } from '../../contract/calendar.ts';

export { romanianDate };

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
export function shownTime(moment: Date | string): string {
  const time = new Date(moment);
  return Number.isNaN(time.getTime()) ? String(moment) : romanianTimes.format(time);
}

const romanianTimes = new Intl.DateTimeFormat('ro-RO', {
  timeZone: 'Europe/Bucharest',
  dateStyle: 'short',
  timeStyle: 'medium',
});

/** "2025-03-31" as people read it, "31.03.2025". */
export function shownDay(date: string): string {
  return date.split('-').reverse().join('.');
}
