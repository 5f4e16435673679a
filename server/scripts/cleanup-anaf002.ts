/*
 * Removes results through cleanUpUnregisteredSuppliers, but only after requireNoServer has passed:
 * if that throws, the clean-up is skipped, the message printed and the exit code set to 1.
 */
import { closeDatabase, requireNoServer } from '../config/database.ts';
import { closeOnrcPool } from '../config/tradeRegister.ts';
import { cleanUpUnregisteredSuppliers } from '../services/corelatii/resultCleanups.ts';
import { messageOf } from '../utils/errors.ts';

// npx tsx server/scripts/cleanup-anaf002.ts
try {
  await requireNoServer();
  await cleanUpUnregisteredSuppliers();
} catch (error) {
  console.error(messageOf(error));
  process.exitCode = 1;
} finally {
  await closeOnrcPool();
  await closeDatabase();
}
