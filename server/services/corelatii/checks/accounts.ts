import type { Database } from '../../../config/database.ts';
import type { Results } from '../results.ts';

export async function verifyBalanceByAccountType(
  _db: Database,
  _importId: number,
  _tolerance: number,
  _results: Results,
): Promise<void> {}

export async function verifyTotalRulaje(
  _db: Database,
  _importId: number,
  _tolerance: number,
  _results: Results,
): Promise<void> {}

export async function verifySolduriNegative(
  _db: Database,
  _importId: number,
  _results: Results,
): Promise<void> {}

export async function verifyConturiNeInchise(
  _db: Database,
  _importId: number,
  _tolerance: number,
  _results: Results,
): Promise<void> {}
