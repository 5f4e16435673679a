/** One entry of a user's activity journal. */
export interface ActivityEntry {
  id: number;
  /** Such as "upload_saft" or "export_excel". */
  action: string;
  details: string | null;
  created_at: string;
}

/** The answer of GET /api/audit-log, newest first. */
export interface ActivityPage {
  rows: ActivityEntry[];
  total: number;
  page: number;
  limit: number;
  totalPages: number;
}
