/*
 * Joins the routers that work without a sign-in into one. Express tries them in the order they are
 * added, and a request that none of them answers falls through to whatever is mounted after this
 * router.
 */
import { Router } from 'express';
import { endWithCaller } from '../../middleware/caller.ts';
import { manualRoutes } from '../api/manual.ts';
import { efacturaPublicRoutes } from './efactura.ts';
import { emailConfirmationRoutes } from './emailConfirmation.ts';
import { followupRoutes } from './followups.ts';
import { mapRoutes } from './maps.ts';
import { recordRoutes } from './records.ts';
import { statementRoutes } from './statements.ts';
import { supportRoutes } from './support.ts';
import { taxAuthorityRoutes } from './taxAuthority.ts';
import { tradeRegisterRoutes } from './tradeRegister.ts';
import { verificationRoutes } from './verification.ts';

/** What answers without a sign-in. */
export const publicRouter = Router();
// Stays first, because Express runs middleware only ahead of what is added after it; a router
// placed above would answer without it.
publicRouter.use(endWithCaller);
publicRouter.use(manualRoutes);
publicRouter.use(emailConfirmationRoutes);
publicRouter.use(followupRoutes);
publicRouter.use(efacturaPublicRoutes);
publicRouter.use(taxAuthorityRoutes);
publicRouter.use(statementRoutes);
publicRouter.use(tradeRegisterRoutes);
publicRouter.use(recordRoutes);
publicRouter.use(mapRoutes);
publicRouter.use(verificationRoutes);
publicRouter.use(supportRoutes);
