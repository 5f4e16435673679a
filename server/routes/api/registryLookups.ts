/*
 * Passes questions about one company on to ANAF, the balance sheet service or VIES. Each handler
 * first brings the code from the path into shape and then hands it to its service, whose answer
 * becomes the reply. Nothing is stored here.
 */
import type { RegistryLookupRoutes } from '../../../contract/registryLookups.ts';
import { lookUpBilant } from '../../services/registries/bilantApi.ts';
import { lookUpAnaf } from '../../services/registries/firmSheets.ts';
import { queryVies } from '../../services/registries/viesApi.ts';
import { currentYear } from '../../utils/clock.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { companyCodeOf, wholeNumberOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** Registries that the server asks for a signed-in user, one code at a time. */
export const registryLookupRoutes = routesOf<RegistryLookupRoutes>({
  'GET /anaf/lookup/:cui': failingAs('ANAF Lookup Error', lookUp),
  'GET /anaf/bilant/:cui': failingAs('ANAF Bilant Error', statements),
  'GET /vies/lookup/:countryCode/:vatNumber': failingAs('VIES Lookup Error', lookUpVies),
});

function lookUp({ params, query }: RequestTo<'GET /anaf/lookup/:cui'>) {
  // An empty data parameter counts as none and is passed on as undefined.
  return lookUpAnaf(companyCodeOf(params.cui, 'CUI invalid'), textOf(query.data) || undefined);
}

/** The service answers one year at a time, so that a request for a century would never end. */
const mostYears = 10;

function statements({ params, query }: RequestTo<'GET /anaf/bilant/:cui'>) {
  const cui = companyCodeOf(params.cui, 'CUI invalid');
  // A year left out or given as 0 falls back: without either, the span is this year and the four
  // before it. The start is then moved up so that at most ten years remain: 1990 to 2024 becomes
  // 2015 to 2024.
  const start = wholeNumberOf(query.startYear) || currentYear() - 4;
  const end = wholeNumberOf(query.endYear) || currentYear();
  return lookUpBilant(cui, Math.max(start, end - mostYears + 1), end);
}

async function lookUpVies({ params }: RequestTo<'GET /vies/lookup/:countryCode/:vatNumber'>) {
  // Spaces and small letters are forgiven, so " ro " becomes "RO". Whatever is still too short is
  // refused here, before VIES is asked.
  const countryCode = params.countryCode.trim().toUpperCase();
  const vatNumber = params.vatNumber.replace(/\s/g, '');
  if (countryCode.length !== 2 || vatNumber.length < 2) {
    throw new Refusal(400, 'Cod țară sau număr VAT invalid');
  }
  return { found: true as const, ...(await queryVies(countryCode, vatNumber)) };
}
