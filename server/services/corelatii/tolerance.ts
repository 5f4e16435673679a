import type { Database } from '../../config/database.ts';

/** The difference in lei up to which two amounts count as equal. A value that is no amount counts as 0.01. */
export async function getTolerance(db: Database): Promise<number> {
  const setting = await db.get<{ value: string | null }>('SELECT value FROM setari WHERE `key` = ?', [
    'toleranta_rotunjire',
  ]);
  const tolerance = Number.parseFloat((setting?.value ?? '').replace(',', '.'));
  return Number.isFinite(tolerance) && tolerance >= 0 ? tolerance : 0.01;
}
