/** An announcement of Part IV of the Official Gazette, where companies publish their decisions. */
export interface MoPublication {
  nr_mo: string;
  an: string;
  /** The day of the issue, "YYYY-MM-DD". */
  data_mo: string | null;
  /** Where the document lies: with the page they name its image. */
  doc: string | null;
  subfolder: string | null;
  page: number | null;
  tip_act: string | null;
  nr_hotarare: string | null;
  /** As written, "3.04.2025". */
  data_act: string | null;
  ref_publicare: string | null;
  excerpt: string | null;
}

/** One about a firm that the user watches. */
export interface WatchedMoPublication extends MoPublication {
  id: number;
  cui: string;
  /** The name under which the user watches the firm. */
  company_name: string | null;
  seen: 0 | 1;
  created_at: string;
}

/** How far the check of a day is, and once it has ended, what to tell of it. */
export interface MoDayCheck {
  running: boolean;
  outcome: string | null;
}

/** Below /api. */
export interface GazetteRoutes {
  /** `check` is the last one that the user has started. */
  'GET /mo/publicatii': { items: WatchedMoPublication[]; check: MoDayCheck | null };
  'POST /mo/publicatii/:id/seen': { ok: true };
  /** Goes on after the answer. */
  'POST /mo/run': { ok: true; started: true };
}
