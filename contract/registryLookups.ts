import type { AnafLookup } from './anaf.ts';
import type { BilantReply } from './bilant.ts';
import type { ViesLookup } from './vies.ts';

/** Single look-ups of a signed-in user, below /api. */
export interface RegistryLookupRoutes {
  'GET /anaf/lookup/:cui': AnafLookup;
  'GET /anaf/bilant/:cui': BilantReply;
  'GET /vies/lookup/:countryCode/:vatNumber': ViesLookup;
}
