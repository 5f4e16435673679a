import { rateLimit, type Options } from 'express-rate-limit';

/**
 * How often something may be asked. The headers of a reply tell what remains of the narrowest limit that it passed: each
 * takes the place of what a wider one has said.
 */
export const callLimit = (options: Partial<Options>) =>
  rateLimit({ standardHeaders: 'draft-6', legacyHeaders: false, ...options });

/**
 * For routes that send something: what they refuse has sent nothing and does not count. Who leaves before the answer
 * has had the work done all the same.
 */
export const refusalsAreFree: Partial<Options> = {
  skipSuccessfulRequests: true,
  requestWasSuccessful: (_request, { statusCode }) => statusCode >= 400,
};
