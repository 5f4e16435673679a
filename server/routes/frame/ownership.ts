import type { Request, Response } from 'express';
import type { Need } from '../../../contract/fileContents.ts';
import { madeOf } from '../../base/documents/source.ts';
import { getDatabase, type Database } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { findImport, importRecord, isKept } from '../../services/books/views/record.ts';
import { Refusal } from '../../utils/refusal.ts';
import { idOf } from './fields.ts';

/**
 * The handler of a route over one import, `/imports/:id/…`, which must be the user's own. Where its file does not hold
 * what the route `needs`, the reply says why.
 */
export function ofImport<Asked extends Request<{ id: string }>, Reply>(
  answer: (importId: number, request: Asked) => Reply | Promise<Reply>,
  needs?: Need,
) {
  return async (request: Asked): Promise<Reply> => {
    const importId = await ownImport(request);
    return replyOfImport(importId, async () => {
      if (needs) await importRecord(importId, needs);
      return answer(importId, request);
    });
  };
}

/** The reply of a route whose documents and lists are made of one import: should it go meanwhile, they are refused. */
export function replyOfImport<Reply>(importId: number, answer: () => Reply | Promise<Reply>): Promise<Reply> {
  return replyMadeOf(async () => (await findImport(importId)) !== null, answer);
}

/** The same for whatever else `stands`. */
export async function replyMadeOf<Reply>(
  stands: () => Promise<boolean>,
  answer: () => Reply | Promise<Reply>,
): Promise<Reply> {
  const reply = await madeOf(stands, answer);
  if (typeof reply !== 'function') return reply;
  // It writes the reply.
  return ((response: Response) => madeOf(stands, () => reply(response))) as Reply;
}

/** The id of the user's own import; the path's `id` unless the request names it elsewhere. */
export async function ownImport(request: Request, id: unknown = request.params.id): Promise<number> {
  const importId = idOf(id);
  if (!importId || !(await verifyImportOwnership(getDatabase(), importId, signedInUser(request).id))) {
    throw new Refusal(404, 'Import negăsit');
  }
  return importId;
}

/** Otherwise the route answers 404 "Import negăsit". */
export function verifyImportOwnership(
  db: Database,
  importId: number | string,
  userId: number,
): Promise<boolean> {
  return isOwner(db, 'imports', importId, userId, ` AND ${isKept}`);
}

export function verifyD394ImportOwnership(
  db: Database,
  importId: number | string,
  userId: number,
): Promise<boolean> {
  return isOwner(db, 'd394_imports', importId, userId, " AND status <> 'deletion'");
}

async function isOwner(
  db: Database,
  table: 'imports' | 'd394_imports',
  id: number | string,
  userId: number,
  condition = '',
): Promise<boolean> {
  // MySQL would read "12abc" as 12.
  if (!/^\d+$/.test(String(id))) return false;
  return (
    (await db.get(`SELECT id FROM ${table} WHERE id = ? AND user_id = ?${condition}`, [
      Number(id),
      userId,
    ])) !== null
  );
}
