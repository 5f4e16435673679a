import { rateLimit } from 'express-rate-limit';

/*
 * How often one address may ask without signing in. Routes that carry the same limit share its budget.
 */

export const anafLimiter = perMinute(30, 'Prea multe cereri. Încercați din nou mai târziu.');
export const sfLimiter = perMinute(40, 'Prea multe cereri. Încercați din nou mai târziu.');
export const onrcLimiter = perMinute(60, 'Prea multe cereri ONRC. Încercați din nou într-un minut.');
export const externalVerifyLimiter = perMinute(10, 'Prea multe cereri. Așteptați înainte de a reîncerca.');

function perMinute(limit: number, error: string) {
  return rateLimit({ windowMs: 60_000, limit, message: { error } });
}
