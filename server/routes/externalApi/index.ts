import { Router } from 'express';
import { rateLimit } from 'express-rate-limit';
import { apiKeyAuth } from '../../middleware/apiKeyAuth.ts';
import { portfolioRoutes } from './portfolio.ts';
import { recordRoutes } from './records.ts';
import { registryRoutes } from './registries.ts';
import { uploadRoutes } from './uploads.ts';

/** What programs may do with the API key of an account. Refused keys count in the limit too. */
export const externalApi = Router();
externalApi.use(
  rateLimit({
    windowMs: 60_000,
    limit: 60,
    message: { error: 'Rate limit depășit. Așteptați înainte de a reîncerca.' },
  }),
  apiKeyAuth,
);
externalApi.use(recordRoutes);
externalApi.use(portfolioRoutes);
externalApi.use(registryRoutes);
externalApi.use(uploadRoutes);
