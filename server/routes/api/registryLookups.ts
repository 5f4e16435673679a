import type { RegistryLookupRoutes } from '../../../contract/vies.ts';
import { queryVies } from '../../services/registries/viesApi.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** Registries that the server asks for a signed-in user, one code at a time. */
export const registryLookupRoutes = routesOf<RegistryLookupRoutes>({
  'GET /vies/lookup/:countryCode/:vatNumber': failingAs('VIES Lookup Error', lookUpVies),
});

async function lookUpVies({ params }: RequestTo<'GET /vies/lookup/:countryCode/:vatNumber'>) {
  const countryCode = params.countryCode.trim().toUpperCase();
  const vatNumber = params.vatNumber.replace(/\s/g, '');
  if (countryCode.length !== 2 || vatNumber.length < 2) {
    throw new Refusal(400, 'Cod țară sau număr VAT invalid');
  }
  return { found: true as const, ...(await queryVies(countryCode, vatNumber)) };
}
