import { Router } from 'express';
import { importsRoutes } from './imports.ts';
import { settingsRoutes } from './settings.ts';
import { uploadsRoutes } from './uploads.ts';
import { watchedFolderRoutes } from './watchedFolder.ts';

/** The signed-in application's routes; a request goes to the first that matches. */
export const apiRouter = Router();
apiRouter.use(uploadsRoutes);
apiRouter.use(watchedFolderRoutes);
apiRouter.use(importsRoutes);
apiRouter.use(settingsRoutes);
