import { lackOf, type Need } from '../../../contract/fileContents.ts';
import { tooEarly, wasCutOff, type ImportRow } from '../../../contract/imports.ts';
import { sourcesIn } from '../../base/documents/source.ts';
import { getDatabase } from '../../config/database.ts';
import { Refusal } from '../../utils/refusal.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';

/** An import that is being deleted, which may take minutes, has gone for everybody. */
export const isKept = "COALESCE(unfinished, '') <> 'deletion'";
/** Called by whatever finds an import or reads its figures. */
export const madeOfImports = sourcesIn('imports', isKept);

/** All that its file holds can be read: it is neither under way nor cut off. */
export const isStored = "status IN ('imported', 'verified')";

/** One that does not hold what is needed is refused with the reason: zeros would stand for it. */
export async function importRecord(importId: number, needs: Need = 'header'): Promise<ImportRow> {
  const row = await findImport(importId);
  if (!row) throw new Refusal(404, 'Import negăsit');
  refuseLack(row, needs);
  return row;
}

function refuseLack(row: ImportRow, needs: Need): void {
  const lack = lackOf(row, needs);
  if (lack) throw new Refusal(409, lack);
}

interface Wanted {
  /** What its checks say is told, too. */
  checked?: boolean;
  needs?: Need;
}

/** The same for what is shown, checked, analysed or taken along: half a file would pass for the books. */
export async function wholeImport(
  importId: number,
  { checked = false, needs = 'header' }: Wanted = {},
): Promise<ImportRow> {
  const row = await importRecord(importId);
  const early = tooEarly(row, { checked });
  if (early) throw new Refusal(409, early);
  if (wasCutOff(row)) {
    throw new Refusal(409, 'Fișierul nu a fost importat până la capăt. Încărcați-l din nou.');
  }
  refuseLack(row, needs);
  return row;
}

/** Null when it has been deleted. */
export async function findImport(importId: number): Promise<ImportRow | null> {
  const rows = await getDatabase().all<ImportRow>(`SELECT * FROM imports WHERE id = ? AND ${isKept}`, [
    importId,
  ]);
  if (rows.length > 0) madeOfImports([importId]);
  return withShownTexts(rows, 'company_name')[0] ?? null;
}
