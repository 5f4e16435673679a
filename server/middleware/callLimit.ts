import { rateLimit, type Options } from 'express-rate-limit';

/**
 * How often something may be asked. The headers of a reply tell what remains of the narrowest limit that it passed: each
 * takes the place of what a wider one has said.
 */
export const callLimit = (options: Partial<Options>) =>
  rateLimit({ standardHeaders: 'draft-6', legacyHeaders: false, ...options });
