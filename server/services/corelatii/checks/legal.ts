import type { Database } from '../../../config/database.ts';
import type { Results } from '../results.ts';

export async function verifyLegislative(_db: Database, _importId: number, _results: Results): Promise<void> {}
