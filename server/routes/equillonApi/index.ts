/*
 * Serves two lookups in the trade register, the people and the activities of a list of firms, to
 * callers holding the service key. Each request passes the key check, then the call limit, then
 * its handler, which has codesOf check the list before the register is queried. The order of the
 * two guards means that calls with a wrong key do not use up the 60 a minute.
 */
import { Router, type NextFunction, type Request, type Response } from 'express';
import type { EquillonRoutes } from '../../../contract/serviceApis.ts';
import { isSameSecret } from '../../base/secrets.ts';
import { settings } from '../../config/settings.ts';
import { callLimit } from '../../middleware/callLimit.ts';
import { activitiesOf, representativesOf } from '../../services/registries/onrc/portal.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, writtenText } from '../frame/fields.ts';
import { routesOf } from '../frame/routes.ts';

const MAX_CIFS = 500;
const failure = 'Eroare internă la interogarea bazei ONRC.';

/** The trade register for the eQuillon portal, which has a key of its own. */
export const equillonApi = Router();
equillonApi.use(
  checkServiceKey,
  callLimit({ windowMs: 60_000, limit: 60, message: { error: 'Prea multe cereri. Maxim 60/minut.' } }),
);
equillonApi.use(
  routesOf<EquillonRoutes>({
    'POST /administratori': failingAs('eQuillon API administratori', listPeople, failure),
    'POST /caen-autorizate': failingAs('eQuillon API caen-autorizate', listActivities, failure),
  }),
);

/**
 * The key is read from the settings at each call. Its absence is tested first, since without a
 * configured key there is nothing to compare; a missing header is compared as an empty text and
 * gets the 403.
 */
function checkServiceKey(request: Request, _response: Response, next: NextFunction): void {
  const { equillonApiKey } = settings;
  if (!equillonApiKey) throw new Refusal(503, 'API-ul eQuillon nu este configurat pe acest server.');
  if (!isSameSecret(request.get('X-Api-Key') ?? '', equillonApiKey)) {
    throw new Refusal(403, 'Cheie API invalidă.');
  }
  next();
}

/**
 * The total counts the results found, not the codes sent.
 */
async function listPeople(request: Request) {
  const rezultate = await representativesOf(codesOf(request));
  return { ok: true as const, total: rezultate.length, rezultate };
}

async function listActivities(request: Request) {
  const { data_sursa_onrc, rezultate } = await activitiesOf(codesOf(request));
  return { ok: true as const, total: rezultate.length, data_sursa_onrc, rezultate };
}

/**
 * The list is judged before the server: a bad list gets 400 even where the register is not
 * configured. 500 codes pass, 501 are refused whole rather than cut short. Order and repeated
 * codes are kept.
 */
function codesOf(request: Request): string[] {
  const { cifs } = fieldsOf(request);
  if (!Array.isArray(cifs) || cifs.length === 0) {
    throw new Refusal(400, 'Body-ul trebuie să conțină { "cifs": [...] } — o listă nevidă de CIF-uri.');
  }
  if (cifs.length > MAX_CIFS) {
    throw new Refusal(
      400,
      `Maxim ${MAX_CIFS} CIF-uri per cerere (primite: ${cifs.length}). Împarte lista în loturi.`,
    );
  }
  if (!settings.onrc.configured) throw new Refusal(503, 'Baza ONRC nu este disponibilă pe acest server.');
  return cifs.map(writtenText);
}
