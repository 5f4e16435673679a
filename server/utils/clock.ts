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
