import { randomBytes } from 'node:crypto';
import mysql from 'mysql2/promise';
import { afterAll, inject } from 'vitest';

/** Every test file has a database of its own. */
const name = `test_${randomBytes(6).toString('hex')}`;
const port = inject('mariadbPort');

Object.assign(process.env, {
  DB_TYPE: 'mysql',
  DB_HOST: '127.0.0.1',
  DB_PORT: String(port),
  DB_USER: 'root',
  DB_PASS: '',
  DB_NAME: name,
});

// As an operator makes it: the server's own character set has no ș and ț.
await administrate(`CREATE DATABASE ${name}`);

afterAll(async () => {
  const { closeDatabase } = await import('../../server/config/database.ts');
  await closeDatabase();
  await administrate(`DROP DATABASE ${name}`);
});

async function administrate(statement: string): Promise<void> {
  const connection = await mysql.createConnection({ host: '127.0.0.1', port, user: 'root' });
  await connection.query(statement);
  await connection.end();
}
