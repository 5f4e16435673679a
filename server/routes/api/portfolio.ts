/*
 * Answers for all firms of the signed-in user at once: the yearly summary as JSON or as a
 * workbook, the list of clients, and the address kept for one of them. The figures come from the
 * services, which get nothing but the user's id. The two JSON views are built inside
 * againIfReplaced, and the three reading routes report failures under their own names.
 */
import type { PortfolioRoutes } from '../../../contract/portfolio.ts';
import { againIfReplaced } from '../../base/documents/source.ts';
import { inForce, legalLimits } from '../../data/legalLimits.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import { buildPortofoliu, saveClientEmail } from '../../services/firms/portofoliu.ts';
import { auditLimits, buildSintezaFirme } from '../../services/firms/sintezaFirme.ts';
import { sintezaWorkbook } from '../../services/firms/sintezaWorkbook.ts';
import { romanianDate } from '../../utils/clock.ts';
import { download } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, writtenText } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** All firms of a user side by side. */
export const portfolioRoutes = routesOf<PortfolioRoutes>({
  'GET /sinteza-firme': failingAs('Sinteza firme error', async (request) => {
    // Kept as a function so that againIfReplaced can start the whole build anew; a promise could
    // be awaited again but not repeated.
    const build = () => buildSintezaFirme(signedInUser(request).id);
    const { firme, fara_date, surse_fara_raspuns } = await againIfReplaced(build);
    return {
      sold_casa_legal: inForce(legalLimits.cashDesk, romanianDate()) ?? 0,
      praguri_audit: auditLimits(),
      firme,
      fara_date,
      surse_fara_raspuns,
    };
  }),
  'GET /sinteza-firme/export': failingAs('Sinteza firme export error', async (request) => {
    // The figures are complete before the download is made; the workbook itself is left to the
    // function passed along.
    const sinteza = await buildSintezaFirme(signedInUser(request).id);
    return download(`Sinteza_firme_${romanianDate()}.xlsx`, () => sintezaWorkbook(sinteza));
  }),
  'GET /portofoliu': failingAs('Portofoliu', (request) =>
    againIfReplaced(() => buildPortofoliu(signedInUser(request).id)),
  ),
  'PUT /portofoliu/email': saveEmail,
});

async function saveEmail(request: RequestTo<'PUT /portofoliu/email'>) {
  const fields = fieldsOf(request);
  const userId = signedInUser(request).id;
  const written = { cui: writtenText(fields.cui), email: writtenText(fields.email) };
  const { cui, email } = await saveClientEmail(userId, written);
  // Reached only when the save went through, and not awaited, so the reply does not wait for the
  // log. The code logged is the one that saveClientEmail returned, not the one typed.
  void logAction(userId, 'edit_email_client', 'firma', null, `CUI: ${cui}`, request.ip);
  // The reply carries the address as saved: trimmed, or null when it was cleared.
  return { success: true as const, email };
}
