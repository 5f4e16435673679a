import type { ManualRoutes } from '../../../contract/manual.ts';
import { manualPdf } from '../../services/support/manualPdfGenerator.ts';
import { download } from '../frame/documents.ts';
import { routesOf } from '../frame/routes.ts';

/** The user manual; the public router has it too. */
export const manualRoutes = routesOf<ManualRoutes>({
  'GET /manual/pdf': async () => {
    // Whoever waits until it is drawn holds no place.
    const manual = await manualPdf();
    return download('Manual_Corvanta.pdf', () => manual, { inline: true });
  },
});
