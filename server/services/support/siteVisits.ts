import { getDatabase } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';

/** One opened page of the public site. Nobody waits for it, and a visit that cannot be stored is lost without a word. */
export function noteVisit(visit: Partial<Record<keyof typeof lengths, unknown>>): void {
  const values = Object.entries(lengths).map(([field, length]) => {
    const value = visit[field as keyof typeof lengths];
    if (value === undefined || value === null) return null;
    return (typeof value === 'string' ? value : JSON.stringify(value)).slice(0, length) || null;
  });
  Promise.resolve()
    .then(() =>
      getDatabase().run(
        `INSERT INTO site_visits (${Object.keys(lengths).join(', ')}) VALUES (?, ?, ?, ?, ?)`,
        values,
      ),
    )
    .catch(() => undefined);
}

const lengths = { path: 250, referrer: 490, utm: 250, ua: 180, ip: 45 };

/** Visits are kept for a year. */
export async function forgetOldVisits(): Promise<void> {
  const { changes } = await getDatabase().run('DELETE FROM site_visits WHERE ts < ?', [
    databaseTime(new Date(Date.now() - 365 * 86_400_000)),
  ]);
  if (changes > 0) console.log(`[Cron] Vizite site: ${changes} înregistrări >12 luni șterse`);
}
