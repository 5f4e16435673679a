import type { Request, RequestHandler } from 'express';
import { hashSecret } from '../base/secrets.ts';
import { recordOf, textOf } from '../utils/records.ts';
import { Refusal } from '../utils/refusal.ts';
import { callLimit, refusalsAreFree } from './callLimit.ts';

/**
 * For a route that mails whatever address a stranger types: nobody's mailbox is flooded, and no single
 * visitor keeps the others waiting. What a route refuses has sent no mail and does not count. Each route has
 * limits of its own, or whoever asks for a new password in somebody's name could keep them from registering.
 */
export const mailLimits = (): RequestHandler[] => [
  hourly({
    limit: 30,
    refusal: 'Prea multe cereri din rețeaua dumneavoastră. Încercați din nou peste o oră.',
  }),
  hourly({
    limit: 5,
    keyGenerator: (request) => shortKey(mailboxOf(request)),
    refusal:
      'Prea multe cereri pentru această adresă de email. Verificați și folderul Spam sau încercați din nou peste o oră.',
  }),
];

function hourly({ refusal, ...more }: HourlyLimit): RequestHandler {
  return callLimit({
    ...more,
    windowMs: 3600_000,
    ...refusalsAreFree,
    standardHeaders: false,
    handler: (_request, _response, next) => next(new Refusal(429, refusal)),
  });
}

interface HourlyLimit {
  limit: number;
  refusal: string;
  /** By network address unless told otherwise. */
  keyGenerator?: (request: Request) => string;
}

/** What is counted is kept for an hour, and strangers type addresses as long as they like. */
export const shortKey = hashSecret;

/** The address that a visitor types. */
export function mailboxOf(request: Request): string {
  return textOf(recordOf(request.body).email).trim().toLowerCase();
}
