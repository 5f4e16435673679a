import { getDatabase, type Statements } from '../../server/config/database.ts';

/*
 * Loaded into a server's process: right before the nth statement that writes an uploaded declaration, the process ends as
 * if somebody had pulled the plug. What the start has to write for earlier ones does not count.
 */

const db = getDatabase();
let left = Number(process.env.ENDS_AT_WRITE);
let hasBegun = false;

function countWrite(statement: string): void {
  hasBegun ||= statement.startsWith('INSERT INTO d394_imports');
  if (!hasBegun || !/COMMIT|d39[04]_/.test(statement)) return;
  left -= 1;
  if (left === 0) process.kill(process.pid, 'SIGKILL');
}

function counted<Some extends Statements>(statements: Some): Some {
  const run = statements.run.bind(statements);
  return Object.assign(statements, {
    run(...[sql, parameters]: Parameters<typeof run>) {
      countWrite(sql.trim());
      return run(sql, parameters);
    },
  });
}

const { bulkInsert, runTransaction } = db;
counted(db);
Object.assign(db, {
  bulkInsert(...written: Parameters<typeof bulkInsert>) {
    countWrite(written[0]);
    return bulkInsert.apply(db, written);
  },
  runTransaction: <T>(operation: (transaction: Statements) => Promise<T>) =>
    runTransaction.call(db, async (statements) => {
      // SQLite hands out the handle itself.
      const result = await operation(statements === db ? statements : counted(statements));
      countWrite('COMMIT');
      return result;
    }),
});
