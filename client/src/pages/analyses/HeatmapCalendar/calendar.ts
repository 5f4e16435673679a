import { addDays, daysBetween } from '../../../../../contract/calendar.ts';
import type { HeatmapDay } from '../../../../../contract/analyses/figures.ts';

/**
 * The cells of a month from its first day with entries to its last, in rows of seven that begin on Monday. A day
 * without entries has none of its own but keeps its place (null).
 */
export function cellsOf(days: HeatmapDay[]): (HeatmapDay | null)[] {
  const [first, last] = [days[0]?.date, days.at(-1)?.date];
  if (!first || !last) return [];
  const byDate = new Map(days.map((day) => [day.date, day]));
  const before = (new Date(first).getUTCDay() + 6) % 7;
  return [
    ...Array.from({ length: before }, () => null),
    ...Array.from({ length: daysBetween(first, last) + 1 }, (_, i) => byDate.get(addDays(first, i)) ?? null),
  ];
}
