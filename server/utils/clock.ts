/** The Romanian calendar date of a moment, "YYYY-MM-DD". */
export function romanianDate(moment: Date = new Date()): string {
  return romanianCalendar.format(moment);
}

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

// The Swedish form of a date is the one that sorts.
const romanianCalendar = new Intl.DateTimeFormat('sv-SE', { timeZone: 'Europe/Bucharest' });
