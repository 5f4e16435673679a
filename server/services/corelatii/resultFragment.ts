import { getDatabase } from '../../config/database.ts';
import { codeOf } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';
import { locateFragment } from './index.ts';
import { withSubject, type ResultRow } from './storedSubjects.ts';

/**
 * The part of the audit file that a check result speaks of. The file can be huge: it is read when
 * somebody asks, and what was found stays with the result.
 */
export async function resultFragment(resultId: number | null, userId: number): Promise<string | null> {
  const db = getDatabase();
  const result = await db.get<ResultWithFile>(
    `SELECT result.*, owner.user_id, owner.file_path
     FROM verificari result JOIN imports owner ON owner.id = result.import_id WHERE result.id = ?`,
    [resultId],
  );
  if (!result) throw new Refusal(404, 'Verificare negăsită');
  if (result.user_id !== userId) throw new Refusal(404, 'Import negăsit');
  if (result.xml_snippet) return result.xml_snippet;
  if (!result.file_path) return null;

  const fragment = await locateFragment(result.file_path, withSubject(result)).catch((error: unknown) => {
    if (codeOf(error) === 'ENOENT') return null;
    throw error;
  });
  if (fragment !== null) {
    await db.run('UPDATE verificari SET xml_snippet = ? WHERE id = ?', [fragment, result.id]);
  }
  return fragment;
}

interface ResultWithFile extends ResultRow {
  user_id: number;
  file_path: string | null;
}
