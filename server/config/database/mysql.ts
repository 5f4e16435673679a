import mysql from 'mysql2/promise';
import { codeOf } from '../../utils/errors.ts';
import { checkParameters, type Database, type Row, type Statements, type Value } from './handle.ts';
import { answerWatch } from './silentServer.ts';
import { sqlValues } from './sqlText.ts';

/**
 * NOW() is UTC, a value that does not fit is refused, not cut, and a backslash in a text is written twice.
 * Under the stricter isolation level that is the default, two imports that save their results at once would
 * deadlock on index gaps.
 */
const sessionSettings = `SET time_zone = '+00:00',
    sql_mode = CONCAT(REPLACE(@@sql_mode, 'NO_BACKSLASH_ESCAPES', ''), ',STRICT_TRANS_TABLES');
  SET SESSION TRANSACTION ISOLATION LEVEL READ COMMITTED`;

interface MysqlSettings {
  host: string;
  port: number;
  portText: string;
  user: string;
  password: string;
  name: string;
  /** Milliseconds until a silent server is given up. */
  connectTimeout?: number;
}

export function openMysql(settings: MysqlSettings, patience?: number): Database {
  const server = {
    host: settings.host,
    port: settings.port,
    user: settings.user,
    password: settings.password,
  };
  const answered = answerWatch(server, patience);
  const pool = mysql.createPool({
    ...server,
    database: settings.name,
    connectTimeout: settings.connectTimeout,
    // Imports, analyses and documents that are under way may hold a dozen: pages get theirs beside them.
    connectionLimit: 20,
    charset: 'utf8mb4',
    multipleStatements: true,
    // Dates and sums come as SQLite gives them: text and numbers.
    dateStrings: true,
    decimalNumbers: true,
    maxPreparedStatements: 200,
  });
  // Queued on the new connection before its first statement, so that every server behaves alike.
  pool.on('connection', (connection) => void connection.query(sessionSettings));
  console.log(`[DB] MySQL pool creat: ${settings.host}:${settings.portText}/${settings.name}`);

  return {
    _type: 'mysql',
    ...statementsOn(untilNoDeadlock),

    async query<T = Row>(sql: string, parameters: Value[] = []): Promise<[T[], unknown[]]> {
      checkParameters(parameters);
      const [rows, columns] = await onAnyConnection((connection) => connection.query(sql, parameters));
      return [rows as T[], columns];
    },

    async exec(sql) {
      await onAnyConnection((connection) => connection.query(sql));
    },

    runTransaction(operation) {
      return onOneConnection((send) => operation(statementsOn(send)));
    },

    async bulkInsert(table, columns, rows, batchSize = 500) {
      if (rows.length === 0) return;
      await onOneConnection(async (send) => {
        for (let start = 0; start < rows.length; start += batchSize) {
          const groups = rows.slice(start, start + batchSize).map((row) => `(${sqlValues(row)})`);
          const insert = `INSERT INTO \`${table}\` (${columns.join(', ')}) VALUES ${groups.join(', ')}`;
          await send((connection) => connection.query(insert));
        }
      });
    },

    _sendText: (work) =>
      onOneConnection((send) =>
        work(async (sql) => {
          await send((connection) => connection.query(sql));
        }),
      ),

    manyWrites: (work) => work(),
    close: () => pool.end(),
  };

  async function onAnyConnection<T>(statement: Statement<T>): Promise<T> {
    const connection = await pool.getConnection();
    try {
      return await answered(connection, statement(connection));
    } finally {
      connection.release();
    }
  }

  /** Of a statement alone that had to give way in a deadlock nothing is left, so it is sent again. */
  async function untilNoDeadlock<T>(statement: Statement<T>): Promise<T> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await onAnyConnection(statement);
      } catch (error) {
        if (codeOf(error) !== 'ER_LOCK_DEADLOCK' || attempt === 5) throw error;
      }
    }
  }

  async function onOneConnection<T>(operation: (send: Send) => Promise<T>): Promise<T> {
    const connection = await pool.getConnection();
    const send: Send = (statement) => answered(connection, statement(connection));
    try {
      await send(() => connection.beginTransaction());
      const result = await operation(send);
      await send(() => connection.commit());
      return result;
    } catch (error) {
      // A lost connection cannot roll back, which is not what the caller must hear of; nobody gets it again.
      await send(() => connection.rollback()).catch(() => connection.destroy());
      throw error;
    } finally {
      connection.release();
    }
  }
}

type Statement<T> = (connection: mysql.PoolConnection) => Promise<T>;
type Send = <T>(statement: Statement<T>) => Promise<T>;

function statementsOn(send: Send): Statements {
  async function execute(sql: string, parameters: Value[]) {
    checkParameters(parameters);
    const [result] = await send((connection) => connection.execute(sql, parameters));
    return result;
  }
  return {
    async get<T = Row>(sql: string, parameters: Value[] = []) {
      const rows = (await execute(sql, parameters)) as T[];
      return rows[0] ?? null;
    },
    async all<T = Row>(sql: string, parameters: Value[] = []) {
      return (await execute(sql, parameters)) as T[];
    },
    async run(sql, parameters = []) {
      const result = (await execute(sql, parameters)) as mysql.ResultSetHeader;
      return { lastInsertRowid: result.insertId, changes: result.affectedRows };
    },
  };
}
