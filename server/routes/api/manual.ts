import type { ManualRoutes } from '../../../contract/manual.ts';
import { manualPdf } from '../../services/support/manualPdfGenerator.ts';
import { download } from '../frame/documents.ts';
import { routesOf } from '../frame/routes.ts';

/** The user manual; the public router has it too. */
export const manualRoutes = routesOf<ManualRoutes>({
  'GET /manual/pdf': () => download('Manual_Corvanta.pdf', manualPdf, { inline: true }),
});
