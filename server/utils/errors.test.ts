import Sqlite from 'better-sqlite3';
import { expect, it } from 'vitest';
import { toldMessage } from './errors.ts';

const withCode = (code: string) => Object.assign(new Error('connect 10.0.0.5:3306'), { code });

it.each([
  [new Error('Fișierul este incomplet'), 'Fișierul este incomplet'],
  [new Error('Serverul nu răspunde', { cause: withCode('ECONNREFUSED') }), 'Serverul nu răspunde'],
  [withCode('ECONNREFUSED'), 'Baza de date nu răspunde. Încercați din nou în câteva minute.'],
  [withCode('PROTOCOL_CONNECTION_LOST'), 'Baza de date nu răspunde. Încercați din nou în câteva minute.'],
  [
    new Sqlite.SqliteError('database or disk is full', 'SQLITE_FULL'),
    'Nu mai este loc pe discul serverului.',
  ],
])('a user reads of %s: %s', (error, message) => {
  expect(toldMessage(error)).toBe(message);
});
