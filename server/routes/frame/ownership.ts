import type { Request } from 'express';
import type { Need } from '../../../contract/fileContents.ts';
import { getDatabase, type Database } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { isKept, madeOfImports, wholeImport } from '../../services/books/record.ts';
import { madeOfDeclarations } from '../../services/books/views/declaredRows.ts';
import { Refusal } from '../../utils/refusal.ts';
import { idOf } from './fields.ts';

/**
 * The handler of a route over one import, `/imports/:id/…`, which must be the user's own. While its file is not stored
 * whole, or where it does not hold what the route `needs`, the reply says so.
 */
export function ofImport<Asked extends Request<{ id: string }>, Reply>(
  answer: (importId: number, request: Asked) => Reply | Promise<Reply>,
  needs?: Need,
) {
  return ofAnyImport(async (importId, request: Asked) => {
    await wholeImport(importId, { needs });
    return answer(importId, request);
  });
}

/** The same for the import's own row, which tells how far it has come. */
export function ofAnyImport<Asked extends Request<{ id: string }>, Reply>(
  answer: (importId: number, request: Asked) => Reply | Promise<Reply>,
) {
  return async (request: Asked): Promise<Reply> => {
    const importId = await ownImport(request);
    return answer(importId, request);
  };
}

/** The id of the user's own import; the path's `id` unless the request names it elsewhere. */
export async function ownImport(request: Request, id: unknown = request.params.id): Promise<number> {
  const importId = idOf(id);
  if (!importId || !(await verifyImportOwnership(getDatabase(), importId, signedInUser(request).id))) {
    throw new Refusal(404, 'Import negăsit');
  }
  return importId;
}

/** Otherwise the route answers 404 "Import negăsit". The reply is made of what is the user's own: see `sourcesIn`. */
export function verifyImportOwnership(
  db: Database,
  importId: number | string,
  userId: number,
): Promise<boolean> {
  return isOwner(db, `imports WHERE ${isKept}`, importId, userId, madeOfImports);
}

export function verifyD394ImportOwnership(
  db: Database,
  importId: number | string,
  userId: number,
): Promise<boolean> {
  return isOwner(db, "d394_imports WHERE status <> 'deletion'", importId, userId, madeOfDeclarations);
}

async function isOwner(
  db: Database,
  rows: string,
  id: number | string,
  userId: number,
  madeOf: (ids: number[]) => void,
): Promise<boolean> {
  // MySQL would read "12abc" as 12.
  if (!/^\d+$/.test(String(id))) return false;
  const row = await db.get(`SELECT id FROM ${rows} AND id = ? AND user_id = ?`, [Number(id), userId]);
  if (row) madeOf([Number(id)]);
  return row !== null;
}
