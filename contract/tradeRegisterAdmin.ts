/** The administrator's monthly loads of the trade register and the mirror of the tax authority, below /api/admin/onrc. */
export interface TradeRegisterAdminRoutes {
  'GET /files': { ok: true; files: OnrcDataFile[]; expected: readonly string[] };
  'POST /upload': { ok: true; file: { name: string; size: number; path: string } };
  'DELETE /files': { ok: true };
  'POST /import': { ok: true; id: string; logPath: string };
  'GET /import/:id': { ok: true } & OnrcImportState;
  /** Compares all watched partners with the register: how many there are, and how many have changed. */
  'POST /run-partner-check': { ok: true; checked: number; changed: number };
  'GET /anaf/stats': { ok: true } & AnafMirrorStats;
  /** `scheduled` is false where the server's own settings keep the clock from it. */
  'GET /anaf/settings': { ok: true; scheduled: boolean } & AnafMirrorSettings;
  'PUT /anaf/settings': { ok: true } & AnafMirrorSettings;
  'POST /anaf/sync': { ok: true; message: string };
}

export interface OnrcDataFile {
  name: string;
  size: number;
  /** ISO time of the last change. */
  mtime: string;
}

export interface OnrcImportJob {
  logPath: string;
  startedAt: string;
  status: 'running' | 'completed' | 'failed';
  /** The data set's label, such as "2026.04". */
  dataExport: string;
  pid: number;
  /** Once the register is loaded, the watched partners are compared with it. */
  partnerCheckTriggered?: true;
}

export interface OnrcImportState extends OnrcImportJob {
  log: string;
}

/** When the mirror is filled by itself; hours are local, and a window may go past midnight. */
export interface AnafMirrorSettings {
  enabled: boolean;
  startHour: number;
  endHour: number;
}

/** What the mirror covers, and its last runs. */
export interface AnafMirrorStats {
  cached_total: number;
  cached_found: number;
  cached_not_found: number;
  onrc_total_cui: number;
  last_sync: string | null;
  is_running: boolean;
  recent_runs: AnafSyncRun[];
}

/** A run of the synchronisation, as it is recorded. */
export interface AnafSyncRun {
  id: number;
  started_at: string;
  finished_at: string | null;
  batches: number;
  cuis_queried: number;
  found: number;
  not_found: number;
  errors: number;
  status: string;
  note: string | null;
}
