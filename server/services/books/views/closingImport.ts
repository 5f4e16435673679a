import { holds } from '../../../../contract/fileContents.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { firmCode } from '../../../../contract/companyCodes.ts';
import { getDatabase } from '../../../config/database.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { isKept, isStored } from '../record.ts';

/** The user's latest audit file of a company that closes in a month, or null. One with a ledger goes before others. */
export async function gasesteImportSaft(
  userId: number,
  cui: string,
  luna: number,
  an: number,
): Promise<ImportRow | null> {
  const files = await filesOfMonth(userId, cui, { luna, an }, isStored);
  const entered = files.filter(({ total_journal_entries }) => total_journal_entries > 0);
  return [...entered, ...files].find((file) => holds(file, 'ledger')) ?? files[0] ?? null;
}

/** Whether one of that month is still being read: it is known from the start whose it is. */
export async function vineImportSaft(
  userId: number,
  cui: string,
  luna: number,
  an: number,
): Promise<boolean> {
  return (await filesOfMonth(userId, cui, { luna, an }, "status = 'processing'")).length > 0;
}

async function filesOfMonth(
  userId: number,
  cui: string,
  { luna, an }: { luna: number; an: number },
  condition: string,
): Promise<ImportRow[]> {
  const files = await getDatabase().all<ImportRow>(
    `SELECT * FROM imports WHERE user_id = ? AND period_end = ? AND period_end_year = ?
       AND ${condition} AND ${isKept} ORDER BY id DESC`,
    [userId, luna, an],
  );
  return withShownTexts(files, 'company_name').filter((file) => firmCode(file.cui) === firmCode(cui));
}
