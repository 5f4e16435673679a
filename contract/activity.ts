import type { Paging } from './replies.ts';

/** The journal of what a user did, below /api. */
export interface ActivityRoutes {
  /** The newest first. */
  'GET /audit-log': ActivityPage;
}

/** One entry of a user's activity journal. */
export interface ActivityEntry {
  id: number;
  /** Such as "upload_saft" or "export_excel". */
  action: string;
  /** What it was done to, such as "import". */
  entity_type: string | null;
  details: string | null;
  created_at: string;
}

export interface ActivityPage extends Paging {
  rows: ActivityEntry[];
}
