import { closeDatabase, getDatabase } from '../../server/config/database.ts';
import { closeOnrcPool } from '../../server/config/tradeRegister.ts';
import { migrate } from '../../server/migrate/index.ts';
import { importYears } from '../../server/services/registries/situatii/importYears.ts';
import { completeNames } from '../../server/services/registries/situatii/names.ts';
import { publishedYears } from './openData.ts';

/* What the open-data portal's stand-in publishes, for a database that has no statements: the company of `samples/` can be valued then. */
await migrate();
if (!(await getDatabase().get('SELECT cui FROM sf_situatii LIMIT 1'))) {
  await importYears(publishedYears.map(({ year }) => year));
  await completeNames(true);
}
await closeOnrcPool();
await closeDatabase();
