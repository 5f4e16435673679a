import { romanianDate, startOfDay } from '../../../contract/calendar.ts';
import type { UsagePeriod } from '../../../contract/traffic.ts';
import { databaseTime } from '../../utils/clock.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';

/** When the Romanian day, month or year began, as the database keeps times. */
export function startOfPeriod(period: UsagePeriod): string {
  const today = romanianDate();
  const first = { today, month: `${today.slice(0, 7)}-01`, year: `${today.slice(0, 4)}-01-01` }[period];
  return databaseTime(startOfDay(first));
}

/** The time since then in pieces of 30 days: what a year holds is counted one by one, and others have their turn. */
export async function* monthAfterMonth(since: string): AsyncGenerator<[from: string, until: string]> {
  const now = Date.now();
  let from = since;
  for (let end = Date.parse(`${since.replace(' ', 'T')}Z`) + month; end < now; end += month) {
    const until = databaseTime(new Date(end));
    yield [from, until];
    from = until;
    await turnOfEventLoop();
  }
  yield [from, '9999-12-31 23:59:59'];
}

const month = 30 * 86_400_000;
