import { holds } from '../../../../contract/fileContents.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { firmCode } from '../../../../contract/companyCodes.ts';
import { getDatabase } from '../../../config/database.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { isKept, isStored } from './record.ts';

/** The user's latest audit file of a company that closes in a month, or null. One with a ledger goes before others. */
export async function gasesteImportSaft(
  userId: number,
  cui: string,
  luna: number,
  an: number,
): Promise<ImportRow | null> {
  const ofMonth = await getDatabase().all<ImportRow>(
    `SELECT * FROM imports WHERE user_id = ? AND period_end = ? AND period_end_year = ?
       AND ${isStored} AND ${isKept} ORDER BY id DESC`,
    [userId, luna, an],
  );
  const files = withShownTexts(ofMonth, 'company_name').filter(
    (file) => firmCode(file.cui) === firmCode(cui),
  );
  const entered = files.filter(({ total_journal_entries }) => total_journal_entries > 0);
  return [...entered, ...files].find((file) => holds(file, 'ledger')) ?? files[0] ?? null;
}
