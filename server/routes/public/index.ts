import { Router } from 'express';
import { showEmailConfirmation } from './emailConfirmation.ts';

/** What answers without a sign-in. */
export const publicRouter = Router();
publicRouter.get('/verify-email', showEmailConfirmation);
