import type { Download } from './replies.ts';

/** Below /api for whoever is signed in, and below /api/public for everybody. */
export interface ManualRoutes {
  'GET /manual/pdf': Download;
}
