import { getDatabase } from '../../config/database.ts';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { isDuplicateKey, messageOf } from '../../utils/errors.ts';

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
