import type { ImportRow } from '../../../../contract/imports.ts';
import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import { getDatabase } from '../../../config/database.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { isKept, isStored } from './record.ts';

/**
 * The user's latest audit file of a company that closes in a month, or null. Files of assets and stocks close with the
 * month too, so one that has a journal goes before them.
 */
export async function gasesteImportSaft(
  userId: number,
  cui: string,
  luna: number,
  an: number,
): Promise<ImportRow | null> {
  const files = await getDatabase().all<ImportRow>(
    `SELECT * FROM imports WHERE user_id = ? AND period_end = ? AND period_end_year = ?
       AND ${isStored} AND ${isKept}
     ORDER BY CASE WHEN total_journal_entries > 0 THEN 0 ELSE 1 END, id DESC`,
    [userId, luna, an],
  );
  return (
    withShownTexts(files, 'company_name').find((file) => cuiCanonic(file.cui) === cuiCanonic(cui)) ?? null
  );
}
