import { callLimit, refusalsAreFree } from '../../middleware/callLimit.ts';

/*
 * How often one address may ask without signing in. Routes that carry the same limit share its budget.
 */

export const anafLimiter = perMinute(30, 'Prea multe cereri. Încercați din nou mai târziu.');
export const sfLimiter = perMinute(40, 'Prea multe cereri. Încercați din nou mai târziu.');
export const onrcLimiter = perMinute(60, 'Prea multe cereri ONRC. Încercați din nou într-un minut.');
export const externalVerifyLimiter = perMinute(10, 'Prea multe cereri. Așteptați înainte de a reîncerca.');

/** What is refused has opened no ticket and does not count. */
export const ticketLimiter = callLimit({
  windowMs: 3_600_000,
  limit: 5,
  ...refusalsAreFree,
  message: { error: 'Prea multe tichete trimise. Încercați din nou peste o oră.' },
});
export const pageviewLimiter = callLimit({
  windowMs: 60_000,
  limit: 30,
  message: { error: 'rate limit' },
});

function perMinute(limit: number, error: string) {
  return callLimit({ windowMs: 60_000, limit, message: { error } });
}
