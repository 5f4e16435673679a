import type { ImportRow } from './imports.ts';
import type { ResultCounts } from './results.ts';
import type { EventStream } from './replies.ts';

/** Below /api. */
export interface UploadRoutes {
  'POST /upload': UploadStarted;
  'POST /import-local': UploadStarted;
  'GET /upload/progress/:importId': EventStream<ProgressEvent>;
  'POST /classify-file': ClassifiedFile;
  'POST /upload-multi': UploadStarted;
}

export type DeclarationType = 'SAF-T' | 'D300' | 'D394' | 'D390';
export type CompanionType = Exclude<DeclarationType, 'SAF-T'>;

/** One event of an upload's progress stream; "done" and "error" end it. */
export interface ProgressEvent {
  step: string;
  /** A sentence for those who show nothing else. */
  message: string;
  news?: StepNews;
  /** Only on the last event of a run that succeeded. */
  result?: UploadResult;
  /** On that of one that failed: not the server's fault, so another try takes another audit file. */
  refused?: boolean;
}

/** What is known of a step beyond its name. */
export interface StepNews {
  /** In the queue; 1 is next. */
  place?: number;
  /** What has been read of a section. */
  transactions?: number;
  invoices?: number;
  lines?: number;
  /** The partners asked about by now, how many there are, and what was heard of the latest. */
  asked?: number;
  partners?: number;
  latest?: string;
}

/** How a run tells of its steps. */
export type OnProgress = (step: string, message: string, news?: StepNews) => void;

export interface ImportStats {
  totalAccounts: number;
  totalJournalEntries: number;
  totalInvoices: number;
  totalPayments: number;
}

export interface UploadResult {
  success: true;
  import: ImportRow;
  stats: ImportStats;
  replaced: boolean;
  verificari: ResultCounts;
  /** What failed beside the import, in a sentence: the comparison with the e-invoices. */
  warning?: string;
  /** The upload of several files only. */
  declaratii?: CompanionResult[];
}

export interface CompanionResult {
  tip: CompanionType;
  file: string;
  d394_import_id?: number | null;
  comparison_id?: number | null;
  summary?: ResultCounts | null;
  /** Why the comparison says nothing; then there is no summary. */
  reason?: string;
  error?: string;
  /** The file is not to blame for the error: another try may succeed. */
  isPassing?: boolean;
}

/** The immediate answer of an upload; the run follows on the progress stream. */
export interface UploadStarted {
  importId: number;
  /** The upload of several files only. */
  declaratii?: { tip: CompanionType; file: string }[];
}

/** Beside the message: which of the files sent, counted from 0, are at fault. The others can be sent again. */
export interface RefusedFiles {
  refused: number[];
}

/** What the classifier says of one file. */
export interface ClassifiedFile {
  tip: DeclarationType | null;
  cui: string | null;
  luna: number | null;
  an: number | null;
  denumire: string | null;
}
