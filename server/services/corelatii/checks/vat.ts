import type { Database } from '../../../config/database.ts';
import type { Results } from '../results.ts';

export async function verifyTVA(
  _db: Database,
  _importId: number,
  _tolerance: number,
  _results: Results,
): Promise<void> {}

export async function verifyTVANeplatit(
  _db: Database,
  _importId: number,
  _tolerance: number,
  _results: Results,
): Promise<void> {}
