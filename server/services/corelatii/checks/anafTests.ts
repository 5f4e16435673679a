/*
 * A check that does nothing: it resolves without using its arguments.
 */
import type { Database } from '../../../config/database.ts';
import type { Results } from '../results.ts';

export async function verifyTesteANAF(
  _db: Database,
  _importId: number,
  _tolerance: number,
  _results: Results,
): Promise<void> {}
