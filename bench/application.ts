import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, openAsBlob, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { ProgressEvent } from '../contract/uploads.ts';
import { uploadsTo } from '../test/setup/uploads.ts';
import type { Question, Ready, Report } from './questions.ts';

export const folder = mkdtempSync(join(tmpdir(), 'corvanta-bench-'));
/** What must end with the measurements, the latest first. */
export const stops: (() => unknown)[] = [() => rmSync(folder, { recursive: true, force: true })];

/** Each ends a server, if it still runs. */
const servers: (() => Promise<void>)[] = [];

/** What a failed measurement has left running would slow down those after it, and keep its database. */
export async function stopApplications(): Promise<void> {
  for (const stop of servers.splice(0)) await stop();
}

export type Application = Awaited<ReturnType<typeof startApplication>>;

/**
 * The server in its own process, built as its operators run it, and its users, who upload nothing larger than `file`.
 */
export async function startApplication(environment: Record<string, string>, file?: string) {
  const server = fork(join(import.meta.dirname, '../build/bench/server.js'), {
    // Else it would have this process's loader.
    execArgv: [],
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    env: {
      ...process.env,
      ...environment,
      PORT: '0',
      JWT_SECRET: 'of the measurements',
      UPLOADS_DIR: join(folder, 'uploads'),
      // Thousands of invented partners are nobody's business outside.
      ANAF_BASE_URL: '',
      VIES_BASE_URL: '',
      ONRC_DB_HOST: '',
      ONRC_DB_PASS: '',
      ONRC_REMOTE_URL: 'http://127.0.0.1:2',
      // The web setting takes no larger files.
      DESKTOP_MODE: file && statSync(file).size > 100 * 1024 ** 2 ? '1' : '',
    },
  });
  const ended = new Promise((resolve) => server.once('exit', resolve));
  const stop = async () => {
    server.kill('SIGKILL');
    await ended;
  };
  servers.push(stop);
  const first = await Promise.race([once(server, 'message'), ended.then(() => null)]);
  if (!first) throw new Error('Serverul s-a oprit înainte să fie gata');
  const failed = () => {
    throw new Error('Serverul s-a oprit');
  };
  const [{ port, tokens }] = first as [Ready];
  const base = `http://127.0.0.1:${port}`;
  /** Every user has an address of his own: one may send only so many requests. */
  const call = async (user: number, path: string, request: RequestInit = {}) => {
    const headers = {
      Authorization: `Bearer ${tokens[user % tokens.length]}`,
      'X-Forwarded-For': `10.0.0.${user}`,
    };
    const reply = await fetch(`${base}/api/${path}`, { ...request, headers });
    if (!reply.ok) throw new Error(`${path}: ${reply.status} ${await reply.text()}`);
    return reply;
  };

  return {
    call,
    async upload(path: string, user = 0): Promise<number> {
      const body = new FormData();
      body.set('saftFile', await openAsBlob(path), 'd406.xml');
      const { importId } = (await (await call(user, 'upload', { method: 'POST', body })).json()) as {
        importId: number;
      };
      return importId;
    },
    reached(importId: number, step: string, user = 0): Promise<void> {
      const { follow } = uploadsTo(base, tokens[user] ?? '');
      return new Promise((resolve, reject) => {
        const hear = (event: ProgressEvent) => {
          if (event.step === 'error') reject(new Error(event.message));
          else if (event.step === step) resolve();
        };
        const missing = new Error(`Importul s-a încheiat fără pasul ${step}`);
        follow(importId, hear).then(() => reject(missing), reject);
      });
    },
    async remove(importId: number): Promise<void> {
      await call(0, `imports/${importId}`, { method: 'DELETE' });
    },
    async exportJournal(): Promise<void> {
      const [large] = (await (await call(0, 'imports')).json()) as { id: number }[];
      const workbook = await call(0, `imports/${large?.id}/export/jurnal`);
      for await (const piece of workbook.body ?? []) void piece;
    },
    async verifyAgain(importId: number): Promise<void> {
      await call(0, `imports/${importId}/reverify`, { method: 'POST' });
    },
    /** The longest that the second user waits for an answer while the first one's work goes on. */
    async longestWaitDuring(work: () => Promise<void>): Promise<number> {
      let working = true;
      let longest = 0;
      await call(1, 'imports/firme-switcher');
      const ask = async () => {
        while (working) {
          const start = performance.now();
          await call(1, 'imports/firme-switcher');
          longest = Math.max(longest, performance.now() - start);
          // A long deletion must not use up the requests that one address may send.
          await wait(30);
        }
      };
      await Promise.all([work().finally(() => (working = false)), ask()]);
      return longest;
    },
    async ask<T>(question: Question): Promise<T> {
      const answer = once(server, 'message');
      server.send(question);
      const [content] = (await Promise.race([answer, ended.then(failed)])) as [T];
      return content;
    },
    /** The longest hold of the event loop while this is done. */
    async longestHoldDuring(work: () => Promise<unknown>): Promise<number> {
      const before = await this.ask<Report>('report');
      await work();
      const { holds } = await this.ask<Report>('report');
      return longestHold(holds.slice(before.holds.length));
    },
    hasEnded: () => server.exitCode !== null || server.signalCode !== null,
    stop,
  };
}

export function longestHold(holds: Report['holds'], from = 0, to = Infinity): number {
  const during = holds.filter((hold) => hold.to > from && hold.from < to);
  return Math.max(0, ...during.map((hold) => hold.to - hold.from));
}
