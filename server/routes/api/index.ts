import { Router, type Request, type Response } from 'express';
import type { ImportRow } from '../../../contract/imports.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { answerRefusal } from '../../utils/refusal.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';
import { efacturaRoutes } from './efactura.ts';
import { importsRoutes } from './imports.ts';
import { settingsRoutes } from './settings.ts';
import { uploadsRoutes } from './uploads.ts';
import { watchedFolderRoutes } from './watchedFolder.ts';

/** The signed-in application's routes; a request goes to the first that matches. */
export const apiRouter = Router();
apiRouter.use(uploadsRoutes);
apiRouter.get('/imports', listImports);
apiRouter.use(watchedFolderRoutes);
apiRouter.use(efacturaRoutes);
apiRouter.use(importsRoutes);
apiRouter.get('/setari', listSettings);
apiRouter.use(settingsRoutes);
apiRouter.use(answerRefusal);

/** All of the user's imports, those still under way too, the latest first. */
async function listImports(request: Request, response: Response): Promise<void> {
  const imports = await getDatabase().all<ImportRow>(
    'SELECT * FROM imports WHERE user_id = ? ORDER BY data_import DESC, id DESC',
    [signedInUser(request).id],
  );
  response.json(withShownTexts(imports, 'company_name'));
}

async function listSettings(_request: Request, response: Response): Promise<void> {
  response.json(await getDatabase().all('SELECT * FROM setari'));
}
