import type { Request, RequestHandler } from 'express';
import { hasSignedInFrom } from '../services/accounts/knownAddresses.ts';
import { Refusal } from '../utils/refusal.ts';
import { callerAddress } from './caller.ts';
import { callLimit } from './callLimit.ts';
import { mailboxOf, shortKey } from './mailLimits.ts';

const quarterOfAnHour = 15 * 60 * 1000;

/**
 * For the routes that tell whether a password is right. Only failures count, so that whoever signs in correctly
 * is never held back.
 */
export const passwordLimits: RequestHandler[] = [
  callLimit({
    windowMs: quarterOfAnHour,
    limit: 30,
    skipSuccessfulRequests: true,
    message: 'Prea multe încercări de autentificare. Încercați din nou peste 15 minute.',
  }),
  // Whoever guesses from many addresses; the owner's own stay open meanwhile.
  callLimit({
    windowMs: 4 * quarterOfAnHour,
    limit: 100,
    skipSuccessfulRequests: true,
    requestWasSuccessful: (_request, response) => response.statusCode !== 401,
    keyGenerator: (request) => shortKey(accountOf(request)),
    skip: (request) => hasSignedInFrom(accountOf(request), callerAddress(request)),
    standardHeaders: false,
    handler: (_request, _response, next) => next(new Refusal(429, tooManyForAccount)),
  }),
];

const tooManyForAccount =
  'Prea multe parole greșite pentru acest cont în ultima oră. Intrați dintr-un loc din care v-ați mai autentificat, ' +
  'setați o parolă nouă prin „Ai uitat parola?” sau reveniți peste o oră.';

/** The account that is being entered, or whose owner is asked for the password again. */
function accountOf(request: Request): string {
  return request.user?.email.toLowerCase() ?? mailboxOf(request);
}
