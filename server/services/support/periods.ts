import { romanianDate, startOfDay } from '../../../contract/calendar.ts';
import type { UsagePeriod } from '../../../contract/traffic.ts';
import { databaseTime } from '../../utils/clock.ts';

/** When the Romanian day, month or year began, as the database keeps times. */
export function startOfPeriod(period: UsagePeriod): string {
  const today = romanianDate();
  const first = { today, month: `${today.slice(0, 7)}-01`, year: `${today.slice(0, 4)}-01-01` }[period];
  return databaseTime(startOfDay(first));
}
