/*
 * Keeps, lists and removes the report pages that a user has saved. Saving checks the texts, writes
 * the report and a notification together, and then logs the action. Listing adds company and
 * period from the import or declaration that a report points to. Each query carries the id of the
 * signed-in user, so no request reaches the reports of another.
 */
import type { SavedReport, SavedReportRoutes } from '../../../contract/savedReports.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import { Refusal } from '../../utils/refusal.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';
import { fieldsOf, idOf, limitedText } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** The report pages that a user keeps under a name. */
export const savedReportsRoutes = routesOf<SavedReportRoutes>({
  'GET /saved-reports': listReports,
  'POST /saved-reports': saveReport,
  'DELETE /saved-reports/:id': removeReport,
});

/** The company and period show only while the import or declaration exists and is the user's own. */
async function listReports(request: RequestTo<'GET /saved-reports'>) {
  // The joins are outer ones, so a report stays in the list with empty company and period when its
  // import is gone. Reports saved at the same moment are ordered by id, the newest first.
  const reports = await getDatabase().all<SavedReport>(
    `SELECT report.*, file.company_name AS import_company, file.perioada AS import_period,
       declaration.company_name AS d394_company, declaration.luna, declaration.an
     FROM saved_reports report
     LEFT JOIN imports file ON file.id = report.import_id AND file.user_id = report.user_id
     LEFT JOIN d394_imports declaration
       ON declaration.id = report.d394_import_id AND declaration.user_id = report.user_id
     WHERE report.user_id = ? ORDER BY report.created_at DESC, report.id DESC`,
    [signedInUser(request).id],
  );
  return withShownTexts(reports, 'import_company', 'd394_company');
}

async function saveReport(request: RequestTo<'POST /saved-reports'>) {
  const userId = signedInUser(request).id;
  const body = fieldsOf(request);
  const type = limitedText(body.type, 'Tip', 50);
  const name = limitedText(body.name, 'Nume raport', 255);
  const route = limitedText(body.route, 'Adresă', 255);
  // Type, name and route must have content. A missing description is no obstacle and is stored as
  // null.
  if (type === '' || name === '' || route === '') throw new Refusal(400, 'Câmpuri obligatorii lipsă');

  // Both rows are written or neither, so no notification can announce a report that was not saved.
  // It links to the same route as the report.
  const reportId = await getDatabase().runTransaction(async (transaction) => {
    const saved = await transaction.run(
      `INSERT INTO saved_reports (user_id, import_id, d394_import_id, type, name, description, route)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
      [
        userId,
        idOf(body.importId),
        idOf(body.d394ImportId),
        type,
        name,
        limitedText(body.description, 'Descriere', 5000) || null,
        route,
      ],
    );
    await transaction.run(
      `INSERT INTO notifications (user_id, type, title, message, link)
       VALUES (?, 'report_saved', 'Raport salvat', ?, ?)`,
      [userId, `Raportul "${name}" a fost salvat.`, route],
    );
    return saved.lastInsertRowid;
  });
  // Stands after the transaction, so that a save rolled back leaves no trace in the log. The reply
  // does not wait for it.
  void logAction(userId, 'save_report', 'saved_report', reportId, name, request.ip);
  return { ...done, id: reportId };
}

async function removeReport(request: RequestTo<'DELETE /saved-reports/:id'>) {
  const id = idOf(request.params.id);
  const { changes } = await getDatabase().run('DELETE FROM saved_reports WHERE id = ? AND user_id = ?', [
    id,
    signedInUser(request).id,
  ]);
  // Owner and id are tested in the one DELETE. A report of someone else and one that does not
  // exist both change no row and get the same 404.
  if (changes === 0) throw new Refusal(404, 'Raport negăsit');
  return done;
}
