/*
 * Serves the signed-in user's stored imports: lists them, lists their companies, reads one import
 * or its summary, and deletes one. The routes that name an import pass through an ownership
 * wrapper, which hands the handler a numeric id; the two lists instead filter by the id of the
 * signed-in user. Handlers return plain values and leave the writing of the reply to the route
 * frame.
 */
import compression from 'compression';
import type { Request } from 'express';
import type { ImportRoutes } from '../../../contract/importViews.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import { switcherCompanies } from '../../services/books/views/companies.ts';
import { importRecord, isKept } from '../../services/books/record.ts';
import { importSummary } from '../../services/books/views/summary.ts';
import { deleteOnRequest } from '../../services/intake/importDeletion.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';
import { ofAnyImport, ofImport } from '../frame/ownership.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** The stored imports of a user. */
export const importsRoutes = routesOf<ImportRoutes>({
  'GET /imports': [compression({ level: 1 }), listImports],
  'GET /imports/firme-switcher': listCompanies,
  'GET /imports/:id': ofAnyImport((importId) => importRecord(importId)),
  'DELETE /imports/:id': ofAnyImport(removeImport),
  'GET /imports/:id/summary': ofImport((importId) => importSummary(importId)),
});

/** Those still under way too, the latest first. */
async function listImports(request: RequestTo<'GET /imports'>) {
  // The id settles the order between imports with the same data_import, so the list does not
  // shuffle from one request to the next.
  const imports = await getDatabase().all<ImportRow>(
    `SELECT * FROM imports WHERE user_id = ? AND ${isKept} ORDER BY data_import DESC, id DESC`,
    [signedInUser(request).id],
  );
  return withShownTexts(imports, 'company_name');
}

function listCompanies(request: Request) {
  return switcherCompanies(signedInUser(request).id);
}

async function removeImport(importId: number, request: RequestTo<'DELETE /imports/:id'>) {
  // Read before the deletion, because the log entry below needs the name and period of a row that
  // will then be gone.
  const { company_name, filename, cui, perioada } = await importRecord(importId);
  await deleteOnRequest(importId);
  const name = `${company_name || filename || 'Import'}${cui ? ` (CUI: ${cui})` : ''}`;
  // The set drops a repeated end of the period: '2025-08 - 2025-08' adds '2025-08' once, while
  // '2025-01 - 2025-03' adds both. A null period adds nothing and leaves the name alone.
  const details = [name, ...new Set(perioada?.split(' - '))].join(', ');
  // Not awaited, so the reply does not wait for the log entry.
  void logAction(signedInUser(request).id, 'delete_import', 'import', importId, details, request.ip);
  return done;
}
