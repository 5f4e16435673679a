import type { Database } from '../../../config/database.ts';
import type { Results } from '../results.ts';

export async function verifyBalanceEquation(
  _db: Database,
  _importId: number,
  _tolerance: number,
  _results: Results,
): Promise<void> {}

export async function verifyAccountNature(
  _db: Database,
  _importId: number,
  _results: Results,
): Promise<void> {}

export async function verifyOpeningClosingBalance(
  _db: Database,
  _importId: number,
  _tolerance: number,
  _results: Results,
): Promise<void> {}
