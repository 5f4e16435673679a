import SqliteConnection from 'better-sqlite3';
import { plainMessage } from '../server/utils/errors.ts';

// Copies a database that is in use, as it stands at one moment: database-copy FROM TO
const [from = '', to = ''] = process.argv.slice(2);
try {
  const database = new SqliteConnection(from, { readonly: true, fileMustExist: true, timeout: 60_000 });
  database.prepare('VACUUM INTO ?').run(to);
  database.close();
} catch (error) {
  process.send?.(plainMessage(error), undefined, undefined, () => process.exit(1));
}
