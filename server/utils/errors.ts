/** The text of whatever was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** What a user reads of a failure: a database or disk that is out of order says so in English and with addresses. */
export function toldMessage(error: unknown): string {
  // Only its own code: what another failure is caused by, that failure tells in its own words.
  const code = error instanceof Error && 'code' in error ? String(error.code) : '';
  if (/^(ECONN\w+|ETIMEDOUT|E(HOST|NET)UNREACH|ENOTFOUND|EAI_AGAIN)$/.test(code)) {
    // The database's driver marks its lost connections; without the mark, somebody else was at the other end.
    return error instanceof Error && 'fatal' in error ? databaseAway : serviceAway;
  }
  return outOfOrder.find(([codes]) => codes.test(code))?.[1] ?? messageOf(error);
}

const databaseAway = 'Baza de date nu răspunde. Încercați din nou în câteva minute.';
const serviceAway = 'Un serviciu extern nu răspunde. Încercați din nou în câteva minute.';

const outOfOrder: [RegExp, string][] = [
  [/^(ENOSPC|SQLITE_FULL|ER_DISK_FULL|ER_RECORD_FILE_FULL)$/, 'Nu mai este loc pe discul serverului.'],
  [/^(PROTOCOL_CONNECTION_LOST|ER_SERVER_SHUTDOWN|ER_CON_COUNT_ERROR)$/, databaseAway],
];

/** The code of a system, database or library error, such as "ECONNREFUSED". */
export function codeOf(error: unknown): string | null {
  if (error === null || typeof error !== 'object') return null;
  if ('code' in error && typeof error.code === 'string') return error.code;
  return 'cause' in error ? codeOf(error.cause) : null;
}

/** Both back ends' refusal of a second row under a unique key. */
export function isDuplicateKey(error: unknown): boolean {
  const code = codeOf(error);
  return (
    code === 'ER_DUP_ENTRY' || code === 'SQLITE_CONSTRAINT_UNIQUE' || code === 'SQLITE_CONSTRAINT_PRIMARYKEY'
  );
}
