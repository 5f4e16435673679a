import type { Database } from '../../../config/database.ts';
import type { Results } from '../results.ts';

export async function verifyJournalDebitCredit(
  _db: Database,
  _importId: number,
  _tolerance: number,
  _results: Results,
): Promise<void> {}

export async function verifyJournalTotals(
  _db: Database,
  _importId: number,
  _tolerance: number,
  _results: Results,
): Promise<void> {}

export async function verifyCheltuieliVenituriCorespondenta(
  _db: Database,
  _importId: number,
  _results: Results,
): Promise<void> {}
