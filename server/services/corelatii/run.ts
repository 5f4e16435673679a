import type { OnProgress } from '../../../contract/uploads.ts';
import { getDatabase, type Database } from '../../config/database.ts';
import { openBooks, type Books } from '../books/index.ts';
import { Results } from './results.ts';

/** One verification of one import: what every check family gets. */
export interface Run {
  db: Database;
  importId: number;
  /** The difference in lei up to which two amounts count as equal. */
  tolerance: number;
  /** What the families have found so far. */
  results: Results;
  /** The import's figures, each worked out once for all families. */
  books: Books;
  /** Codes of suppliers that the tax authority has confirmed as VAT payers in this run. */
  anafVatCuis: Set<string>;
  /** For families that tell how far they are, under the step that stands before them in the run order. */
  onProgress: OnProgress;
}

export function startRun(importId: number, tolerance: number, onProgress: OnProgress = () => undefined): Run {
  return {
    db: getDatabase(),
    importId,
    tolerance,
    results: new Results(),
    books: openBooks(importId),
    anafVatCuis: new Set(),
    onProgress,
  };
}
