import type { Done } from './replies.ts';

/** The report pages that a user keeps under a name, below /api. */
export interface SavedReportRoutes {
  /** The newest first. */
  'GET /saved-reports': SavedReport[];
  'POST /saved-reports': Done & { id: number };
  'DELETE /saved-reports/:id': Done;
}

/** What a page sends to keep itself. */
export interface ReportToSave {
  importId?: number | null;
  d394ImportId?: number | null;
  type: string;
  name: string;
  description?: string | null;
  route: string;
}

export interface SavedReport {
  id: number;
  user_id: number;
  import_id: number | null;
  d394_import_id: number | null;
  type: string;
  name: string;
  description: string | null;
  route: string;
  created_at: string;
  import_company: string | null;
  import_period: string | null;
  d394_company: string | null;
  luna: number | null;
  an: number | null;
}
