/*
 * Joins the routers of each subject into one, which Express tries in the order of the calls below.
 * That order matters for the two gates: each must be mounted before the routes it stands in front
 * of, or those would answer first.
 */
import { Router } from 'express';
import { documentsRoutes } from './documents.ts';
import { efacturaBetaGate, efacturaRoutes } from './efactura.ts';
import { importsRoutes } from './imports.ts';
import { ledgersRoutes } from './ledgers.ts';
import { partnersRoutes } from './partners.ts';
import { resultsRoutes } from './results.ts';
import { savedReportsRoutes } from './savedReports.ts';
import { settingsRoutes } from './settings.ts';
import { uploadsRoutes } from './uploads.ts';
import { watchGuard, watchedFolderRoutes } from './watchedFolder.ts';

/** The signed-in application's routes, a file per subject; a request goes to the first that matches. */
export const apiRouter = Router();
apiRouter.use(uploadsRoutes);
// Runs for whatever begins with /watch and was not answered by the upload routes above.
apiRouter.use('/watch', watchGuard);
apiRouter.use(watchedFolderRoutes);
apiRouter.use('/efactura', efacturaBetaGate);
apiRouter.use(efacturaRoutes);
apiRouter.use(importsRoutes);
apiRouter.use(resultsRoutes);
apiRouter.use(ledgersRoutes);
apiRouter.use(documentsRoutes);
apiRouter.use(partnersRoutes);
apiRouter.use(settingsRoutes);
apiRouter.use(savedReportsRoutes);
