/*
 * Runs cleanUpConsultancyOn628 once requireNoServer has passed; a failure in either is printed and
 * gives exit code 1, and the database is closed regardless.
 */
import { closeDatabase, requireNoServer } from '../config/database.ts';
import { cleanUpConsultancyOn628 } from '../services/corelatii/resultCleanups.ts';
import { messageOf } from '../utils/errors.ts';

// npx tsx server/scripts/cleanup-cdl005-628.ts
try {
  await requireNoServer();
  await cleanUpConsultancyOn628();
} catch (error) {
  console.error(messageOf(error));
  process.exitCode = 1;
} finally {
  await closeDatabase();
}
