/*
 * Runs completeNames once from the command line, passing true only when the argument is exactly
 * `toate`; a failure sets exit code 1, and both connections are closed either way.
 */
import { closeDatabase } from '../config/database.ts';
import { closeOnrcPool } from '../config/tradeRegister.ts';
import { completeNames } from '../services/registries/situatii/names.ts';
import { messageOf } from '../utils/errors.ts';

// npx tsx server/scripts/backfillDenumiriSf.ts [toate]
try {
  await completeNames(process.argv[2] === 'toate');
} catch (error) {
  console.error('FATAL', messageOf(error));
  process.exitCode = 1;
} finally {
  await closeOnrcPool();
  await closeDatabase();
}
