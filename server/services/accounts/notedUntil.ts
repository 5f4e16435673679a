import { hashSecret } from '../../base/secrets.ts';
import { getDatabase } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { isDuplicateKey } from '../../utils/errors.ts';

/*
 * What must be known again until some moment, and outlive a restart: links that were used, sign-ins that were
 * ended, addresses from which an account signed in. Only hashes are kept.
 */

/** False when it was noted already: of two at once, one hears that. */
export async function noteOnce(what: string, until: number): Promise<boolean> {
  const db = getDatabase();
  await db.run('DELETE FROM used_links WHERE expires < ?', [databaseTime()]);
  try {
    await db.run('INSERT INTO used_links (id, expires) VALUES (?, ?)', [
      hashSecret(what),
      databaseTime(new Date(until)),
    ]);
    return true;
  } catch (error) {
    if (isDuplicateKey(error)) return false;
    throw error;
  }
}

/** The same for what may be noted again, from then on until the later moment. */
export async function note(what: string, until: number): Promise<void> {
  if (await noteOnce(what, until)) return;
  await getDatabase().run('UPDATE used_links SET expires = ? WHERE id = ?', [
    databaseTime(new Date(until)),
    hashSecret(what),
  ]);
}

export async function isNoted(what: string): Promise<boolean> {
  const found = await getDatabase().get('SELECT id FROM used_links WHERE id = ? AND expires >= ?', [
    hashSecret(what),
    databaseTime(),
  ]);
  return found !== null;
}
