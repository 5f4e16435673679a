/** The text of whatever was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Whether the log was told of it where it came from. */
export function isLogged(error: unknown): boolean {
  return error instanceof Error && 'isLogged' in error && error.isLogged === true;
}

/**
 * What a user reads of a failure. Our own errors are sentences for them; those of the system, the database or
 * a library speak English and name paths and addresses.
 */
export function toldMessage(error: unknown): string {
  return knownCause(error) ?? (isOwn(error) ? messageOf(error) : 'Eroare internă');
}

/** The same for somebody on his own computer, whom the words of the system may help. */
export function plainMessage(error: unknown): string {
  return knownCause(error) ?? messageOf(error);
}

/** The sentence for a server, or a computer of its user, that is out of order; null for any other failure. */
export function knownCause(error: unknown): string | null {
  // Only its own code: what another failure is caused by, that failure tells in its own words.
  const code = error instanceof Error && 'code' in error ? String(error.code) : '';
  // The database's driver marks its lost connections; without the mark, somebody else was at the other end.
  const isDatabase = error instanceof Error && 'fatal' in error;
  if (/^(ECONN\w+|ETIMEDOUT|E(HOST|NET)UNREACH|ENOTFOUND|EAI_AGAIN)$/.test(code)) {
    return isDatabase ? databaseAway : serviceAway;
  }
  // One that is closed already has no code.
  if (isDatabase && code === '') return databaseAway;
  return outOfOrder.find(([codes]) => codes.test(code))?.[1] ?? null;
}

/** Another program had the file, the disk was full: nothing that a file is to blame for, so another try may succeed. */
export function isPassing(error: unknown): boolean {
  return knownCause(error) !== null || /^(E[A-Z]+|UNKNOWN)$/.test(codeOf(error) ?? '');
}

/** A sentence of ours, not a failure of the system, the database or a library. */
export function isOwn(error: unknown): boolean {
  const ofLanguage = [TypeError, RangeError, SyntaxError, ReferenceError, URIError, AggregateError];
  return error instanceof Error && !('code' in error) && !ofLanguage.some((kind) => error instanceof kind);
}

const databaseAway = 'Baza de date nu răspunde. Încercați din nou în câteva minute.';
const serviceAway = 'Un serviciu extern nu răspunde. Încercați din nou în câteva minute.';

export const tooLittleMemory = 'Serverul nu are destulă memorie pentru fișier. Încercați din nou mai târziu.';

const outOfOrder: [RegExp, string][] = [
  [/^ENOMEM$/, tooLittleMemory],
  [
    /^(ENOSPC|EDQUOT|SQLITE_FULL|ER_DISK_FULL|ER_RECORD_FILE_FULL)$/,
    'Nu mai este loc pe discul pe care lucrează Corvanta.',
  ],
  [/^(PROTOCOL_\w+|ER_SERVER_SHUTDOWN|ER_CON_COUNT_ERROR|ER_CONNECTION_KILLED)$/, databaseAway],
  [
    /^(SQLITE_(BUSY|LOCKED)\w*|ER_LOCK_\w+)$/,
    'Baza de date este ocupată. Încercați din nou în câteva minute.',
  ],
  [/^SQLITE_(CORRUPT|NOTADB)\w*$/, 'Baza de date este deteriorată.'],
  [/^EBUSY$/, 'Un fișier este deschis în alt program. Închideți programul acela și încercați din nou.'],
  [/^(EACCES|EPERM|EROFS)$/, 'Corvanta nu are dreptul să folosească fișierul sau dosarul.'],
  [
    /^(EIO|EMFILE|ENFILE|SQLITE_(IOERR|CANTOPEN|READONLY)\w*)$/,
    'Discul pe care lucrează Corvanta nu poate fi folosit.',
  ],
];

/** The code of a system, database or library error, such as "ECONNREFUSED". */
export function codeOf(error: unknown): string | null {
  if (error === null || typeof error !== 'object') return null;
  if ('code' in error && typeof error.code === 'string') return error.code;
  return 'cause' in error ? codeOf(error.cause) : null;
}

/** Whether the database itself has failed, lost or refusing, and not somebody who asked it or a service outside. */
export function isDatabaseFailure(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  // The driver marks what ends its connection.
  return 'fatal' in error || ('code' in error && /^(ER|PROTOCOL|SQLITE)_/.test(String(error.code)));
}

/** Both back ends' refusal of a second row under a unique key. */
export function isDuplicateKey(error: unknown): boolean {
  const code = codeOf(error);
  return (
    code === 'ER_DUP_ENTRY' || code === 'SQLITE_CONSTRAINT_UNIQUE' || code === 'SQLITE_CONSTRAINT_PRIMARYKEY'
  );
}
