/*
 * Imports the years named on the command line, as single years or ranges; when yearsOf finds none,
 * it prints the usage and exits with 1 without importing. Connections are closed on every path.
 */
import { closeDatabase } from '../config/database.ts';
import { closeOnrcPool } from '../config/tradeRegister.ts';
import { importYears, yearsOf } from '../services/registries/situatii/importYears.ts';
import { messageOf } from '../utils/errors.ts';

// npx tsx server/scripts/importSituatiiFinanciare.ts 2021-2023 2024
try {
  const years = yearsOf(process.argv.slice(2));
  if (years.length > 0) await importYears(years);
  else {
    console.log('Utilizare: importSituatiiFinanciare <an> [<an> …] sau <an>-<an>');
    process.exitCode = 1;
  }
} catch (error) {
  console.error('FATAL', messageOf(error));
  process.exitCode = 1;
} finally {
  await closeOnrcPool();
  await closeDatabase();
}
