import { cuiCanonic } from '../../../contract/companyCodes.ts';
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
  const db = getDatabase();
  try {
    const firms = await db.all<{ cui: string }>('SELECT cui FROM firme WHERE user_id = ?', [userId]);
    if (firms.some((firm) => cuiCanonic(firm.cui) === cui)) return;
    await db.run('INSERT INTO firme (user_id, cui, denumire, is_default) VALUES (?, ?, ?, ?)', [
      userId,
      cui,
      name.trim().slice(0, 255),
      firms.length === 0 ? 1 : 0,
    ]);
  } catch (error) {
    // Two files of a new company at once: the other one has added it.
    if (!isDuplicateKey(error)) console.error('[Firme]', messageOf(error));
  }
}

/** A user's firms under the canonical form of their codes; of two rows of one code the first holds. */
export async function firmsByCode(userId: number): Promise<Map<string, Firma>> {
  const firms = await getDatabase().all<Firma>('SELECT * FROM firme WHERE user_id = ? ORDER BY id DESC', [
    userId,
  ]);
  return new Map(withShownTexts(firms, 'denumire').map((firm) => [cuiCanonic(firm.cui), firm]));
}

/** Notes details of a user's firm, which is added when it has no row yet. */
export async function keepFirmDetails(
  userId: number,
  { id, cui, denumire }: { id?: number | null; cui: string; denumire?: string | null },
  details: Partial<Record<'judet' | 'oras' | 'email', string | null>>,
): Promise<void> {
  const db = getDatabase();
  const row: Record<string, Value> = {
    user_id: userId,
    cui,
    denumire: denumire?.slice(0, 255) ?? null,
    ...details,
  };
  const update = (condition: string, ...values: Value[]) =>
    db.run(
      `UPDATE firme SET ${Object.keys(details)
        .map((column) => `${column} = ?`)
        .join(', ')} WHERE ${condition}`,
      [...Object.values(details), ...values],
    );
  if (id) return void (await update('id = ?', id));
  try {
    await db.run(
      `INSERT INTO firme (${Object.keys(row).join(', ')}) VALUES (${placeholders(Object.keys(row))})`,
      Object.values(row),
    );
  } catch (error) {
    if (!isDuplicateKey(error)) throw error;
    // Another request has just added it.
    await update('user_id = ? AND cui = ?', userId, cui);
  }
}
