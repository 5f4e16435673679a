/*
 * Serves company lookups and partner account actions to the holder of the private key. A request
 * passes the call limit, then the key check, and only then reaches the route table, so the
 * handlers can count on a matching key. They tidy path, query and body values here and leave the
 * work to the registry and account services. Input they cannot use ends in a Refusal that carries
 * the HTTP status and a Romanian message.
 */
import { Router, type NextFunction, type Request, type Response } from 'express';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import type { PrivateRoutes } from '../../../contract/serviceApis.ts';
import { safeEmail } from '../../base/mail/address.ts';
import { isSameSecret } from '../../base/secrets.ts';
import { settings } from '../../config/settings.ts';
import { callLimit } from '../../middleware/callLimit.ts';
import { readJson } from '../../middleware/jsonBodies.ts';
import { provisionAccount, ssoLink } from '../../services/accounts/provisioning.ts';
import { companyProfile, olderRecords } from '../../services/registries/profile/index.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { companyCodeOf, fieldsOf, writtenText } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** For the one caller who has the server's private key. Wrong keys count in the limit too. */
export const privateApi = Router();
privateApi.use(
  callLimit({
    windowMs: 60_000,
    limit: 30,
    message: { error: 'Rate limit depășit (30/min). Așteptați înainte de a reîncerca.' },
  }),
  checkPrivateKey,
);
// The POST routes parse their own bodies, so readJson has to stand before the handler that reads
// the fields. The lite flag is on for "1" or "true" in either letter case: "TRUE" gives the short
// profile, "yes" the full one.
privateApi.use(
  routesOf<PrivateRoutes>({
    'GET /firma/:cif': ({ params, query }) =>
      companyProfile(codeOf(params.cif), ['1', 'true'].includes(textOf(query.lite).toLowerCase())),
    'GET /firma-compat/:cif': ({ params }) => olderRecords(codeOf(params.cif)),
    'POST /partner/provision': [readJson(64 * 1024), failingAs('Partner Provision Error', provision)],
    'POST /partner/sso-link': [readJson(16 * 1024), failingAs('Partner SSO Error', makeSsoLink)],
  }),
);

function checkPrivateKey(request: Request, _response: Response, next: NextFunction): void {
  const { privateApiKey } = settings;
  // A configured key under 32 characters counts as none. This comes before the comparison, so an
  // unset key can never match a request that brings none.
  if (!privateApiKey || privateApiKey.length < 32) {
    throw new Refusal(503, 'Private API neconfigurat pe server (PRIVATE_API_KEY lipsă).');
  }
  // A GUID, which is written in either letter case.
  const given = textOf(request.get('X-Private-Api-Key') || request.query.api_key);
  if (!isSameSecret(given.toLowerCase(), privateApiKey.toLowerCase())) {
    throw new Refusal(401, 'API key invalidă.');
  }
  next();
}

const codeOf = (cif: string) =>
  companyCodeOf(cif, 'CIF invalid (acceptat: 2-10 cifre, opțional cu prefix RO).');

/**
 * Only the email is required. The other texts are trimmed and cut without complaint, and what is
 * left empty becomes null: a name of three spaces is passed on as null, not as "".
 */
function provision(request: RequestTo<'POST /partner/provision'>) {
  const fields = fieldsOf(request);
  const email = safeEmail(addressOf(fields.email));
  if (!email) throw new Refusal(400, 'Email invalid sau lipsă.');
  return provisionAccount({
    email,
    name: writtenText(fields.name).trim().slice(0, 255) || null,
    companyName: writtenText(fields.company_name).trim().slice(0, 255) || null,
    cui: cuiCanonic(writtenText(fields.cui)).slice(0, 20) || null,
  });
}

function makeSsoLink(request: RequestTo<'POST /partner/sso-link'>) {
  const email = addressOf(fieldsOf(request).email);
  if (!email) throw new Refusal(400, 'Email lipsă.');
  return ssoLink(email);
}

const addressOf = (value: unknown) => textOf(value).trim().toLowerCase();
