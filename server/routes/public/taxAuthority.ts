import type { PublicTaxAuthorityRoutes } from '../../../contract/publicRegistries.ts';
import { lookUpBilant } from '../../services/registries/bilantApi.ts';
import { generateCifPdf } from '../../services/registries/cifPdfGenerator.ts';
import { anafEntryOf } from '../../services/registries/firmSheets.ts';
import { recordWidgetEvent } from '../../services/support/widgetTracker.ts';
import { Refusal } from '../../utils/refusal.ts';
import { download } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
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

async function lookUp(request: RequestTo<'GET /anaf/lookup/:cui'>) {
  const cui = codeOf(request.params.cui, 'CUI invalid. Introduceți un CUI valid (2-10 cifre).');
  recordWidgetEvent(request, 'search');
  const entry = await anafEntryOf(cui);
  return entry ? { found: true as const, ...entry } : { found: false as const, cui };
}

function statements({ params }: RequestTo<'GET /anaf/bilant/:cui'>) {
  return lookUpBilant(codeOf(params.cui));
}

function report({ params }: RequestTo<'GET /anaf/report/:cui/pdf'>) {
  const cui = codeOf(params.cui);
  return download(`raport-${cui}.pdf`, () => generateCifPdf(cui));
}

function codeOf(written: string, refusal = 'CUI invalid.'): string {
  const cui = written.replace(/\D/g, '');
  if (cui.length < 2 || cui.length > 10) throw new Refusal(400, refusal);
  return cui;
}
