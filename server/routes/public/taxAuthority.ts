/*
 * Answers public questions about one company code with a lookup, its financial data or a PDF
 * report. Each handler first passes the code from the path through companyCodeOf and hands only
 * the result to the service. The three routes share one limiter, and failingAs wraps each handler.
 */
import type { PublicTaxAuthorityRoutes } from '../../../contract/publicRegistries.ts';
import { lookUpBilant } from '../../services/registries/bilantApi.ts';
import { generateCifPdf } from '../../services/registries/cifPdfGenerator.ts';
import { lookUpAnaf } from '../../services/registries/firmSheets.ts';
import { recordWidgetEvent } from '../../services/support/widgetTracker.ts';
import { download } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
import { companyCodeOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';
import { anafLimiter } from './limits.ts';

export const taxAuthorityRoutes = routesOf<PublicTaxAuthorityRoutes>({
  'GET /anaf/lookup/:cui': [
    anafLimiter,
    failingAs('Public ANAF Lookup Error', lookUp, 'Eroare la interogarea ANAF. Încercați din nou.'),
  ],
  'GET /anaf/bilant/:cui': [
    anafLimiter,
    failingAs('Public Bilant Error', statements, 'Eroare la interogarea datelor financiare.'),
  ],
  'GET /anaf/report/:cui/pdf': [anafLimiter, failingAs('CIF PDF Error', report)],
});

function lookUp(request: RequestTo<'GET /anaf/lookup/:cui'>) {
  const cui = companyCodeOf(request.params.cui, 'CUI invalid. Introduceți un CUI valid (2-10 cifre).');
  // Recorded after the code is read but before the lookup starts, so a lookup that later fails has
  // still been noted as a search.
  recordWidgetEvent(request, 'search');
  return lookUpAnaf(cui);
}

function statements({ params }: RequestTo<'GET /anaf/bilant/:cui'>) {
  return lookUpBilant(companyCodeOf(params.cui, 'CUI invalid.'));
}

function report({ params }: RequestTo<'GET /anaf/report/:cui/pdf'>) {
  const cui = companyCodeOf(params.cui, 'CUI invalid.');
  // The PDF is passed as a function, which leaves it to download when to generate it. For code 123
  // the file name is raport-123.pdf.
  return download(`raport-${cui}.pdf`, () => generateCifPdf(cui));
}
