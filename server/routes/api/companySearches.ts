/*
 * Keeps a history of looked-up company codes for each user and lets them page through it, add to
 * it and clear it. Every statement carries the signed-in user's id, which is what keeps one user's
 * rows apart from another's. Codes and names are cut to length before they are stored, and the
 * three changing routes share one constant reply.
 */
import { digitsOfCode } from '../../../contract/companyCodes.ts';
import type { CompanySearch, CompanySearchRoutes } from '../../../contract/partners.ts';
import { pageWanted, readPage } from '../../base/paging.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, idOf, limitedText, wholeNumberOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** The company codes that a user has looked up. */
export const companySearchRoutes = routesOf<CompanySearchRoutes>({
  'GET /cif-history': listSearches,
  'POST /cif-history': saveSearch,
  'DELETE /cif-history/:id': removeSearch,
  'DELETE /cif-history': removeSearches,
});

async function listSearches(request: RequestTo<'GET /cif-history'>) {
  const { page, limit } = request.query;
  // A limit of 0, -5 or "abc" goes on as null, just as if none had been given.
  const usable = (wholeNumberOf(limit) ?? 0) > 0 ? limit : null;
  // Searches of the same moment are ordered by id, so that a row keeps its place from page to
  // page.
  const { rows, total, ...shown } = await readPage<CompanySearch>(
    pageWanted(page, usable, { usual: 20, least: 1, most: 100 }),
    {
      columns: 'id, cui, denumire, searched_at',
      from: 'cif_history WHERE user_id = ?',
      values: [signedInUser(request).id],
      order: 'searched_at DESC, id DESC',
    },
  );
  return { items: rows, total, page: shown.page, limit: shown.limit };
}

/** Every search is a row of its own, also of the same code. */
async function saveSearch(request: RequestTo<'POST /cif-history'>) {
  const { cui, denumire } = fieldsOf(request);
  const code = limitedText(cui, 'CUI', 50);
  if (code === '') throw new Refusal(400, 'CUI lipsă.');
  // The code is stored as its digits, 20 at most; a missing or empty name becomes "-".
  await getDatabase().run('INSERT INTO cif_history (user_id, cui, denumire) VALUES (?, ?, ?)', [
    signedInUser(request).id,
    digitsOfCode(code).slice(0, 20),
    textOf(denumire).slice(0, 255) || '-',
  ]);
  return ok;
}

/**
 * An id that is unknown or belongs to another user matches no row, and the reply is still ok.
 */
async function removeSearch(request: RequestTo<'DELETE /cif-history/:id'>) {
  await getDatabase().run('DELETE FROM cif_history WHERE id = ? AND user_id = ?', [
    idOf(request.params.id),
    signedInUser(request).id,
  ]);
  return ok;
}

async function removeSearches(request: RequestTo<'DELETE /cif-history'>) {
  await getDatabase().run('DELETE FROM cif_history WHERE user_id = ?', [signedInUser(request).id]);
  return ok;
}

const ok = { ok: true } as const;
