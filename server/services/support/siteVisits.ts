import { getDatabase } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';

/** Visits are kept for a year. */
export async function forgetOldVisits(): Promise<void> {
  const { changes } = await getDatabase().run('DELETE FROM site_visits WHERE ts < ?', [
    databaseTime(new Date(Date.now() - 365 * 86_400_000)),
  ]);
  if (changes > 0) console.log(`[Cron] Vizite site: ${changes} înregistrări >12 luni șterse`);
}
