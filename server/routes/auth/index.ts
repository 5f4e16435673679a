/*
 * Joins the account routers into one, in an order that decides which of them need a sign-in.
 */
import { Router } from 'express';
import { authMiddleware } from '../../middleware/auth.ts';
import { keyRoutes } from './keys.ts';
import { mailServerRoutes } from './mailServer.ts';
import { notificationRoutes } from './notifications.ts';
import { profileRoutes } from './profile.ts';
import { signInRoutes } from './signIn.ts';
import { twoStepRoutes } from './twoStep.ts';

/** Accounts. Everything after the sign-in routes belongs to the signed-in account alone. */
export const authRouter = Router();
authRouter.use(signInRoutes);
// Express runs these in the order they are added, so a router moved above this line would be
// reached without the check.
authRouter.use(authMiddleware);
authRouter.use(profileRoutes);
authRouter.use(twoStepRoutes);
authRouter.use(mailServerRoutes);
authRouter.use(notificationRoutes);
authRouter.use(keyRoutes);
