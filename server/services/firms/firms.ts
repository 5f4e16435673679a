import { cuiCanonic, firmCode } from '../../../contract/companyCodes.ts';
import type { Firma } from '../../../contract/firms.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { isDuplicateKey, messageOf } from '../../utils/errors.ts';
import { placeholders } from '../../utils/lists.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';

/**
 * Adds a file's company to its user's firms when it is new to them; the first firm becomes the default.
 * A convenience: whatever goes wrong here never fails the import of the file.
 */
export async function addFirmOfFile(userId: number, companyCode: string, name: string): Promise<void> {
  const cui = cuiCanonic(companyCode);
  if (cui === '') return;
  try {
    if (!(await firmsByCode(userId)).has(firmCode(cui))) {
      await insertFirm(userId, { cui, denumire: name.trim().slice(0, 255) });
    }
  } catch (error) {
    console.error('[Firme]', messageOf(error));
  }
}

/** The new row's id; null when the user has a firm of exactly this code. His first one becomes the default. */
export async function insertFirm(userId: number, firm: Record<string, Value>): Promise<number | null> {
  const db = getDatabase();
  const others = await db.get<{ id: number }>('SELECT id FROM firme WHERE user_id = ? LIMIT 1', [userId]);
  const row: Record<string, Value> = { user_id: userId, ...firm, is_default: others ? 0 : 1 };
  try {
    const { lastInsertRowid } = await db.run(
      `INSERT INTO firme (${Object.keys(row).join(', ')}) VALUES (${placeholders(Object.keys(row))})`,
      Object.values(row),
    );
    if (!others) await keepFirstDefault(userId);
    return lastInsertRowid;
  } catch (error) {
    if (isDuplicateKey(error)) return null;
    throw error;
  }
}

/** Another first firm may have come at the same moment: whoever looks last sees both. */
async function keepFirstDefault(userId: number): Promise<void> {
  const db = getDatabase();
  const defaults = await db.all<{ id: number }>(
    'SELECT id FROM firme WHERE user_id = ? AND is_default = 1 ORDER BY id',
    [userId],
  );
  for (const { id } of defaults.slice(1)) await db.run('UPDATE firme SET is_default = 0 WHERE id = ?', [id]);
}

/** A user's firms by `firmCode`; of two rows of one code the first holds. */
export async function firmsByCode(userId: number): Promise<Map<string, Firma>> {
  const firms = await getDatabase().all<Firma>('SELECT * FROM firme WHERE user_id = ? ORDER BY id DESC', [
    userId,
  ]);
  return new Map(withShownTexts(firms, 'denumire').map((firm) => [firmCode(firm.cui), firm]));
}

/** Notes details of a user's firm, which is added when it has no row yet. */
export async function keepFirmDetails(
  userId: number,
  { id, cui, denumire }: { id?: number | null; cui: string; denumire?: string | null },
  details: Partial<Record<'judet' | 'oras' | 'email', string | null>>,
): Promise<void> {
  const row: Record<string, Value> = { cui, denumire: denumire?.slice(0, 255) ?? null, ...details };
  // Another request may just have added it.
  if (!id && (await insertFirm(userId, row)) !== null) return;
  const changes = Object.keys(details).map((column) => `${column} = ?`);
  await getDatabase().run(
    `UPDATE firme SET ${changes.join(', ')} WHERE ${id ? 'id = ?' : 'user_id = ? AND cui = ?'}`,
    [...Object.values(details), ...(id ? [id] : [userId, cui])],
  );
}
