/*
 * Pins down which Romanian sentence a user reads for a failure, using made-up errors with the
 * codes and marks of the system and both database drivers, and one real refused connection. The
 * texts are written out here, so a change of wording in `errors.ts` has to be repeated.
 */
import Sqlite from 'better-sqlite3';
import mysql from 'mysql2/promise';
import { expect, it } from 'vitest';
import { toldMessage } from './errors.ts';

/**
 * The message holds an address, so a case fails if the raw text gets through.
 */
const withCode = (code: string) => Object.assign(new Error('connect 10.0.0.5:3306'), { code });
const databaseAway = 'Baza de date nu răspunde. Încercați din nou în câteva minute.';

it.each([
  [new Error('Fișierul este incomplet'), 'Fișierul este incomplet'],
  [new Error('Serverul nu răspunde', { cause: withCode('ECONNREFUSED') }), 'Serverul nu răspunde'],
  [withCode('ECONNREFUSED'), 'Un serviciu extern nu răspunde. Încercați din nou în câteva minute.'],
  [withCode('PROTOCOL_CONNECTION_LOST'), databaseAway],
  [
    new Sqlite.SqliteError('database or disk is full', 'SQLITE_FULL'),
    'Nu mai este loc pe discul pe care lucrează Corvanta.',
  ],
  [
    new Sqlite.SqliteError('database is locked', 'SQLITE_BUSY'),
    'Baza de date este ocupată. Încercați din nou în câteva minute.',
  ],
  [Object.assign(new Error("Can't add new command"), { fatal: true }), databaseAway],
  [withCode('EACCES'), 'Corvanta nu are dreptul să folosească fișierul sau dosarul.'],
  [
    withCode('EBUSY'),
    'Un fișier este deschis în alt program. Închideți programul acela și încercați din nou.',
  ],
  [withCode('ER_BAD_FIELD_ERROR'), 'Eroare internă'],
  [new TypeError('Parametru SQL de tip nepermis: obiect'), 'Eroare internă'],
])('a user reads of %s: %s', (error, message) => {
  expect(toldMessage(error)).toBe(message);
});

it('a database that nobody answers for is told as the database', async () => {
  // Nothing is expected to listen on port 2. The driver's own error carries `fatal` beside
  // ECONNREFUSED, and that mark alone separates this answer from the one about an outside service.
  const refused = await mysql
    .createConnection({ host: '127.0.0.1', port: 2 })
    .catch((error: unknown) => error);
  expect(toldMessage(refused)).toBe(databaseAway);
});
