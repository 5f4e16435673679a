import { Router } from 'express';
import { apiKeyAuth } from '../../middleware/apiKeyAuth.ts';
import { callLimit } from '../../middleware/callLimit.ts';
import { Refusal } from '../../utils/refusal.ts';
import { portfolioRoutes } from './portfolio.ts';
import { recordRoutes } from './records.ts';
import { registryRoutes } from './registries.ts';
import { uploadRoutes } from './uploads.ts';

/** What programs may do with the API key of an account. Refused keys count in the limit too. */
export const externalApi = Router();
externalApi.use(
  callLimit({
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
externalApi.use((request) => {
  throw new Refusal(
    404,
    `Ruta ${request.method} ${request.baseUrl}${request.path} nu există. Vezi /documentatie-api.`,
  );
});
