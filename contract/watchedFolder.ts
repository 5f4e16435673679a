import type { FilePart } from './fileContents.ts';
import type { ResultCounts } from './results.ts';
import type { CompanionResult, CompanionType } from './uploads.ts';

/** Below /api. */
export interface WatchedFolderRoutes {
  'GET /watch/config': WatchConfig & Pick<WatchStatus, 'last_run_at'>;
  'PUT /watch/config': WatchConfig;
  'POST /watch/run': WatchScanSummary | WatchSkipped;
  'GET /watch/status': WatchStatus;
}

export interface WatchConfig {
  folder: string;
  enabled: boolean;
}

export interface WatchStatus extends WatchConfig {
  last_run_at: string | null;
  lastSummary: WatchScanSummary | null;
  /** Why a scan would find nothing in the folder now. */
  problem: WatchSkipped | null;
  /** Declarations whose audit file has not come yet, the newest first. */
  pending: WaitingFile[];
  /** Files that were not verified although nothing is missing, and why; the newest first. */
  failed: WatchScanSummary['errors'];
}

export interface WaitingFile {
  file_name: string;
  tip: CompanionType;
  cui: string;
  perioada: string;
  message: string;
}

/** What one scan of the folder did. */
export interface WatchScanSummary {
  runAt: string;
  processedCount: number;
  pendingCount: number;
  errorCount: number;
  processed: WatchedGroup[];
  pending: { tip: CompanionType; cui: string; perioada: string; file: string }[];
  errors: { file: string; error: string }[];
  /** Files that are still being written: another scan, soon after, reads them. */
  copying: string[];
}

/** One audit file with its companions, imported and verified. */
export interface WatchedGroup extends FilePart {
  cui: string | null;
  denumire: string | null;
  perioada: string | null;
  import_id: number;
  replaced: boolean;
  verificari: ResultCounts;
  declaratii: Pick<CompanionResult, 'tip' | 'file' | 'summary' | 'error' | 'isPassing'>[];
}

/** The answer of a scan that did not run. */
export interface WatchSkipped {
  skipped: true;
  reason: 'no_folder' | 'folder_missing' | 'read_error' | 'no_answer' | 'disabled';
  folder?: string;
  error?: string;
}
