import { randomUUID } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import mysql from 'mysql2/promise';
import { codeOf } from '../../utils/errors.ts';
import { lockFile } from '../../utils/fileLock.ts';

/** What only one process can hold for a database, and what ends with that process, however it ends. */
export interface ServerLock {
  /** Whether the lock is this process's now. */
  take(): Promise<boolean>;
  release(): void;
}

/** A server that is just ending may still hold it. */
export async function takeSoon(lock: ServerLock, patience = 5000): Promise<boolean> {
  for (const latest = Date.now() + patience; ; await delay(200)) {
    if (await lock.take()) return true;
    if (Date.now() > latest) return false;
  }
}

/** A lock on the database itself would keep jobs and back-ups out, so it lies on an empty file beside it. */
export function sqliteLock(path: string): ServerLock {
  let release: (() => void) | null = null;
  return {
    async take() {
      release = lockFile(`${realpathSync(path)}.lock`);
      return release !== null;
    },
    release: () => release?.(),
  };
}

interface Place {
  host: string;
  port: number;
  user: string;
  password: string;
  name: string;
}

/**
 * The lock belongs to a connection, which can break while both ends live. Then it is taken again at once;
 * `onLost` tells that another server was quicker.
 */
export function mysqlLock(place: Place, onLost: () => void, signEvery = 15_000): ServerLock {
  /** By a second lock this server knows its own earlier connection, which the database may not have missed yet. */
  const own = `corvanta-${randomUUID()}`;
  let holder: mysql.Connection | null = null;
  const lock: ServerLock = {
    async take() {
      const { host, port, user, password, name: database } = place;
      const connection = await mysql
        .createConnection({ host, port, user, password, database })
        .catch((error: unknown) => {
          throw codeOf(error) === 'ER_BAD_DB_ERROR' ? new Error(noDatabase(database)) : error;
        });
      const broken = new Promise<false>((resolve) => connection.on('error', () => resolve(false)));
      try {
        // Nobody closes the connection of a computer that has lost its power.
        await connection.query(`SET SESSION wait_timeout = ${Math.ceil((4 * signEvery) / 1000)}`);
        const left = await ask(connection, 'IS_USED_LOCK(?)', own);
        if (left !== null) await connection.query(`KILL ${left}`);
        if ((await ask(connection, "GET_LOCK(CONCAT('corvanta-', MD5(LOWER(DATABASE()))), 0)")) === 1) {
          await ask(connection, 'GET_LOCK(?, 0)', own);
          holder = connection;
          void keep(connection, broken);
          return true;
        }
      } catch (error) {
        connection.destroy();
        throw error;
      }
      await connection.end();
      return false;
    },
    release() {
      const released = holder;
      holder = null;
      released?.destroy();
    },
  };
  return lock;

  async function keep(connection: mysql.Connection, broken: Promise<false>): Promise<void> {
    const answers = () =>
      connection.query({ sql: 'SELECT 1', timeout: signEvery }).then(
        () => true,
        () => false,
      );
    const sign = () => delay(signEvery, undefined, { ref: false }).then(answers);
    while (await Promise.race([broken, sign()]));
    if (holder !== connection) return;
    connection.destroy();
    while (holder === connection) {
      try {
        if (!(await takeSoon(lock, 2000))) return onLost();
      } catch {
        // The database is away, and so it is for every other server.
        await delay(500);
      }
    }
  }
}

const noDatabase = (name: string) =>
  `Baza de date „${name}” nu există. Creați-o pe serverul MySQL, apoi porniți din nou: ` +
  `CREATE DATABASE \`${name}\` CHARACTER SET utf8mb4`;

async function ask(connection: mysql.Connection, question: string, ...values: string[]) {
  const [rows] = await connection.query<mysql.RowDataPacket[]>(`SELECT ${question} AS answer`, values);
  return rows[0]?.answer as number | null;
}
