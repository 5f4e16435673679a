import mysql from 'mysql2/promise';

/** After so long without an answer the server is asked whether it still works on the statement. */
const usualPatience = 20_000;
/** An index over millions of rows may take hours, and giving it up would only begin it anew. */
const longestStatement = 6 * 3_600_000;

/**
 * A connection can fall silent without an end: the server hangs, or something in between forgets it. Whoever
 * waits would wait for ever. A statement that the server works on has hours; any other is given up, with its
 * connection.
 */
export function answerWatch(server: mysql.ConnectionOptions, patience = usualPatience) {
  return async function answered<T>(connection: mysql.PoolConnection, answer: Promise<T>): Promise<T> {
    let timer: NodeJS.Timeout | undefined;
    let isSettled = false;
    const silence = new Promise<never>((_resolve, reject) => {
      const latest = Date.now() + longestStatement;
      let idle = 0;
      const look = async () => {
        const state = await stateOf(connection.threadId);
        if (isSettled) return;
        // An answer may be on its way while its connection counts as idle already.
        idle = state === 'idle' ? idle + 1 : 0;
        if (state === 'silent' || idle === 2 || Date.now() > latest) {
          connection.destroy();
          // Otherwise the server keeps its locks for hours.
          if (state !== 'silent') void ask(`KILL ${connection.threadId}`).catch(() => undefined);
          reject(Object.assign(new Error('The database does not answer'), { code: 'PROTOCOL_CONNECTION_LOST' }));
        } else {
          timer = setTimeout(() => void look(), patience);
        }
      };
      timer = setTimeout(() => void look(), patience);
    });
    try {
      return await Promise.race([answer, silence]);
    } finally {
      isSettled = true;
      clearTimeout(timer);
    }
  };

  async function stateOf(threadId: number): Promise<'busy' | 'idle' | 'silent'> {
    try {
      const threads = await ask('SHOW PROCESSLIST');
      const thread = threads.find(({ Id }) => Id === threadId);
      return thread && thread.Command !== 'Sleep' ? 'busy' : 'idle';
    } catch (error) {
      // One that refuses another connection is there.
      return error instanceof Error && 'code' in error && /^ER_/.test(String(error.code)) ? 'busy' : 'silent';
    }
  }

  async function ask(sql: string): Promise<mysql.RowDataPacket[]> {
    const timeout = patience / 2;
    const asking = await mysql.createConnection({ ...server, connectTimeout: timeout });
    try {
      const [rows] = await asking.query<mysql.RowDataPacket[]>({ sql, timeout });
      return rows;
    } finally {
      asking.destroy();
    }
  }
}
