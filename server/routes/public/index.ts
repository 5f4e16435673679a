import { Router } from 'express';
import { emailConfirmationRoutes } from './emailConfirmation.ts';

/** What answers without a sign-in. */
export const publicRouter = Router();
publicRouter.use(emailConfirmationRoutes);
