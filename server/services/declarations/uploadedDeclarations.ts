import {
  wasRead,
  type DeclarationCheckResult,
  type DeclarationImport,
  type DeclarationOperation,
  type StoredDeclarationResult,
  type UploadedDeclaration,
} from '../../../contract/declarations.ts';
import { attachedXmlParts, isPdf } from '../../base/files/pdfXmlExtractor.ts';
import { xmlFileParts } from '../../base/files/xmlFile.ts';
import { getDatabase } from '../../config/database.ts';
import { isoTime } from '../../utils/clock.ts';
import { readingFile, Refusal } from '../../utils/refusal.ts';
import { parseD390 } from './d390Parser.ts';
import { verifyD390 } from './d390Verify.ts';
import { parseD394 } from './d394Parser.ts';
import { verifyD394 } from './d394Verify.ts';
import { headOf } from './declarationClassifier.ts';
import { deleteDeclaration } from './declarationParser.ts';

/** D394 and D390 declarations that users upload by themselves. */

/**
 * Stores a declaration and, once it has been read whole, deletes the one that it replaces. When it cannot be
 * read, its row stays as it stood and the older declaration too.
 */
export async function importDeclaration(
  file: { userId: number; path: string; name: string },
  onStored: (declarationId: number) => void,
): Promise<{ id: number; stats: UploadedDeclaration['stats'] }> {
  const type = await readingFile(() => typeOf(file.path));
  const { lastInsertRowid: id } = await getDatabase().run(
    `INSERT INTO d394_imports (filename, data_import, status, user_id, tip_declaratie)
     VALUES (?, ?, 'processing', ?, ?)`,
    [file.name, isoTime(), file.userId, type],
  );
  onStored(id);
  const stats = await (type === 'D390' ? parseD390(file.path, id) : parseD394(file.path, id));
  await deleteReplaced(id);
  return { id, stats };
}

/** Asks the registries about the declaration's partners; its results replace the earlier ones. */
export async function verifyDeclaration(declarationId: number): Promise<DeclarationCheckResult[]> {
  const row = await getDatabase().get<Pick<DeclarationImport, 'tip_declaratie' | 'status'>>(
    'SELECT tip_declaratie, status FROM d394_imports WHERE id = ?',
    [declarationId],
  );
  // Else it would be told that it has no operations.
  if (row && !wasRead(row)) {
    throw new Refusal(409, 'Fișierul declarației nu a putut fi citit. Încărcați-l din nou.');
  }
  return row?.tip_declaratie === 'D390' ? verifyD390(declarationId) : verifyD394(declarationId);
}

/** Newest first. */
export async function declarationsOf(userId: number): Promise<DeclarationImport[]> {
  return getDatabase().all<DeclarationImport>(
    "SELECT * FROM d394_imports WHERE user_id = ? AND status <> 'deletion' ORDER BY data_import DESC, id DESC",
    [userId],
  );
}

export async function findDeclaration(
  declarationId: number,
  userId: number,
): Promise<DeclarationImport | null> {
  return getDatabase().get<DeclarationImport>(
    "SELECT * FROM d394_imports WHERE id = ? AND user_id = ? AND status <> 'deletion'",
    [declarationId, userId],
  );
}

export async function operationsOf(declarationId: number): Promise<DeclarationOperation[]> {
  return getDatabase().all<DeclarationOperation>(
    'SELECT * FROM d394_operatiuni WHERE import_id = ? ORDER BY tip, den_partener, id',
    [declarationId],
  );
}

/** What is wrong first. Summaries of the trade register, which older checks wrote, say nothing of a partner. */
export async function resultsOf(declarationId: number): Promise<StoredDeclarationResult[]> {
  return getDatabase().all<StoredDeclarationResult>(
    `SELECT * FROM d394_verificari WHERE import_id = ? AND COALESCE(cod_regula, '') <> 'D394-ONRC-SUM'
     ORDER BY CASE status WHEN 'eroare' THEN 1 WHEN 'avertisment' THEN 2 WHEN 'info' THEN 3 ELSE 4 END,
       categorie, id`,
    [declarationId],
  );
}

/** Whatever is no D390 counts as a D394, whose reader refuses it with a sentence. */
async function typeOf(path: string): Promise<'D390' | 'D394'> {
  const head = await headOf(isPdf(path) ? attachedXmlParts(path) : xmlFileParts(path), 65_536);
  return head.includes('<declaratie390') ? 'D390' : 'D394';
}

/** Only what names its company by plain digits, and its year, can replace anything. */
async function deleteReplaced(id: number): Promise<void> {
  const db = getDatabase();
  const own = await db.get<DeclarationImport>('SELECT * FROM d394_imports WHERE id = ?', [id]);
  if (!own?.cui || !/^\d+$/.test(own.cui) || !own.an) return;
  const { user_id, tip_declaratie, cui, an, luna } = own;
  const older = await db.all<{ id: number }>(
    `SELECT id FROM d394_imports WHERE user_id = ? AND tip_declaratie = ? AND cui = ? AND an = ?
       AND ${luna === null ? 'luna IS NULL' : 'luna = ?'} AND id < ?`,
    [user_id, tip_declaratie, cui, an, ...(luna === null ? [] : [luna]), id],
  );
  for (const declaration of older) await deleteDeclaration(declaration.id);
}
