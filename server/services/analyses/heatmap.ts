/*
 * Rates each day of an import's journal by how far its debit lies from the daily mean, measured in
 * standard deviations. The days come from the books already summed; each gets a level from 0 to 4,
 * and the summary and the months are built from these same rated days.
 */
import { isWeekend } from '../../../contract/calendar.ts';
import type { DailyHeatmap, HeatmapDay } from '../../../contract/analyses/figures.ts';
import { groupedBy } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import { openBooks } from '../books/index.ts';
import { wholeImport } from '../books/record.ts';

/** How much was posted on each day of an import, and which days stand out. */
export async function dailyHeatmap(importId: number): Promise<DailyHeatmap> {
  const { company_name, perioada } = await wholeImport(importId, { needs: 'ledger' });
  const journal = await openBooks(importId).days();
  // An import without entries is divided by 1 instead of 0, so mean and deviation are 0 and not
  // NaN.
  const mean = journal.reduce((sum, { debit }) => sum + debit, 0) / (journal.length || 1);
  const squares = journal.reduce((sum, { debit }) => sum + (debit - mean) ** 2, 0);
  const deviation = Math.sqrt(squares / (journal.length || 1));

  const days = journal.map(({ day, transactions, debit }): HeatmapDay => {
    // Equal days differ by less than what adding them up leaves behind.
    const z = deviation > 0.005 ? (debit - mean) / deviation : 0;
    // A weekend raises the level by one, up to 4 at most: a z of 2.5 gives 3, and 4 on a Sunday.
    return {
      date: day,
      total: round2(debit),
      count: transactions,
      is_weekend: isWeekend(day),
      risk_level: Math.min(levelOf(z, round2(debit)) + (isWeekend(day) ? 1 : 0), 4),
      z_score: round2(z),
    };
  });
  // Of equal days the earlier in the list stays the maximum, and without days it is null.
  return {
    company: company_name,
    perioada,
    summary: {
      total_zile: days.length,
      weekend_count: days.filter(({ is_weekend }) => is_weekend).length,
      high_risk_days: days.filter(({ risk_level }) => risk_level >= 3).length,
      max_day: days.reduce<HeatmapDay | null>(
        (max, day) => (max && max.total >= day.total ? max : day),
        null,
      ),
      medie_zilnica: round2(mean),
    },
    days,
    months: [...groupedBy(days, ({ date }) => date.slice(0, 7))].map(([month, ofMonth]) => ({
      month,
      days: ofMonth,
    })),
  };
}

/**
 * The limits themselves belong to the lower level: a z of exactly 3 gives 3, and exactly 1 gives 1
 * if anything was posted.
 */
function levelOf(z: number, total: number): number {
  if (z > 1) return z > 3 ? 4 : z > 2 ? 3 : 2;
  return total > 0 ? 1 : 0;
}
