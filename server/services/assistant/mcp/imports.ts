import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { getDatabase } from '../../../config/database.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { hasLedger, isChecked } from '../../books/index.ts';
import { findImport, isKept, isStored, wholeImport } from '../../books/views/record.ts';
import { requireFirm, type Caller } from './caller.ts';

/** All imports of a user whose file can be read whole, in the order in which they were stored. */
export async function storedImports(userId: number): Promise<ImportRow[]> {
  const rows = await getDatabase().all<ImportRow>(
    `SELECT * FROM imports WHERE user_id = ? AND ${isStored} AND ${isKept} ORDER BY id`,
    [userId],
  );
  return withShownTexts(rows, 'company_name');
}

export async function importsOfFirm(userId: number, cui: string): Promise<ImportRow[]> {
  const code = cuiCanonic(cui);
  if (code === '') return [];
  return (await storedImports(userId)).filter((file) => cuiCanonic(file.cui) === code);
}

/**
 * The import that a tool reads: the one that is named, or the one of the firm that was stored last. Files of assets and
 * stocks, which have no ledger, and those whose first checks still run are left to whoever names them.
 */
export async function rezolvaImport(
  caller: Caller,
  { cui, import_id }: { cui: string; import_id?: number | undefined },
  { checked = false, missing = 'Firma sau declarația nu există pentru acest utilizator.' } = {},
): Promise<ImportRow> {
  if (import_id !== undefined) {
    const named = await findImport(import_id);
    if (named?.user_id !== caller.userId || !isWithin(caller, named)) throw new Refusal(404, missing);
    return wholeImport(import_id, { checked });
  }
  const files = await importsOfFirm(caller.userId, cui);
  const latest =
    files.findLast((file) => hasLedger(file) && isChecked(file)) ?? files.findLast(hasLedger) ?? files.at(-1);
  if (!latest) throw new Refusal(404, missing);
  return wholeImport(latest.id, { checked });
}

/** An import of another firm of the account is none for a client's key. */
function isWithin(caller: Caller, { cui }: ImportRow): boolean {
  try {
    requireFirm(caller, cui);
    return true;
  } catch {
    return false;
  }
}

/** How every reply about one import begins. */
export const headOf = ({ company_name: firma, perioada, id: import_id }: ImportRow) => ({
  firma,
  perioada,
  import_id,
});
