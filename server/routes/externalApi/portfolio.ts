/*
 * Gives an account's programs its portfolio and a synthesis of its firms, the latter for one month
 * if asked. The user comes from the request, and the firm services do the gathering.
 */
import type { ExternalPortfolioRoutes } from '../../../contract/externalApi.ts';
import { inForce, legalLimits } from '../../data/legalLimits.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { buildPortofoliu } from '../../services/firms/portofoliu.ts';
import { buildSintezaFirme } from '../../services/firms/sintezaFirme.ts';
import { romanianDate } from '../../utils/clock.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';
import { within } from './records.ts';

export const portfolioRoutes = routesOf<ExternalPortfolioRoutes>({
  'GET /portofoliu': failingAs('API portofoliu', (request) => buildPortofoliu(signedInUser(request).id)),
  'GET /sinteza-firme': failingAs('API sinteza-firme', showSynthesis),
});

async function showSynthesis(request: RequestTo<'GET /sinteza-firme'>) {
  const month = monthOf(request.query);
  const userId = signedInUser(request).id;
  const { firme, fara_date, surse_fara_raspuns } = await buildSintezaFirme(userId, month);
  // Where no legal limit is in force today, 0 is sent, so the field is always a number.
  const synthesis = {
    sold_casa_legal: inForce(legalLimits.cashDesk, romanianDate()) ?? 0,
    firme,
    surse_fara_raspuns,
  };
  // fara_date is sent only when a month was asked for.
  return month ? { ...month, ...synthesis, fara_date } : synthesis;
}

/**
 * Both parameters or neither: none gives undefined, an=2025 with luna=3 gives that month, and an
 * alone or luna=13 is refused with 400.
 */
function monthOf(query: RequestTo<'GET /sinteza-firme'>['query']): { an: number; luna: number } | undefined {
  if (!query.an && !query.luna) return;
  if (!query.an || !query.luna) {
    throw new Refusal(400, 'Parametrii an și luna se folosesc împreună (sau deloc).');
  }
  const an = within(query.an, 2000, 2100);
  if (an === null) throw new Refusal(400, 'Parametrul an este invalid.');
  const luna = within(query.luna, 1, 12);
  if (luna === null) throw new Refusal(400, 'Parametrul luna este invalid (1-12).');
  return { an, luna };
}
