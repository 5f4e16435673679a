import { setTimeout as wait } from 'node:timers/promises';
import { getDatabase } from '../server/config/database.ts';
import { startServer } from '../server/index.ts';
import { progressEmitters } from '../server/services/intake/progress.ts';
import { generateToken } from '../server/base/tokens.ts';
import { measureFirmPeriods } from './firmPeriods.ts';
import { measureGroupReport } from './groups.ts';
import { measureViews, type User } from './views.ts';

/** The application's own server in a process of its own, with a watch on its event loop. */

export interface Report {
  steps: Moment[];
  /** Stretches of more than 20 ms in which nothing else was served. */
  holds: { from: number; to: number }[];
  /** In megabytes, since the start of the process. */
  peakMemory: number;
}
export interface Moment {
  step: string;
  at: number;
  peakMemory: number;
}
export interface Ready {
  port: number;
  /** Of the user who uploads, and of one who works meanwhile. */
  tokens: [string, string];
}

const report = { steps: [] as Moment[], holds: [] as Report['holds'] };
/** The system's own count of the highest begins with what the parent process took. */
let peakMemory = 0;

const addEmitter = progressEmitters.set.bind(progressEmitters);
progressEmitters.set = (importId, emitter) => {
  emitter.subscribe(({ step }) => {
    report.steps.push({ step, at: performance.now(), peakMemory });
  });
  return addEmitter(importId, emitter);
};

const { PORT } = await startServer();
const users = [await user('ana@exemplu.ro'), await user('ion@exemplu.ro')] as const;
process.send?.({ port: Number(PORT), tokens: users.map(({ token }) => token) });
process.on('message', (question) => void answer(question));
await watchEventLoop();

async function answer(question: unknown): Promise<void> {
  process.send?.(question === 'views' ? await measureLargeBooks() : { ...report, peakMemory });
}

async function measureLargeBooks() {
  const base = `http://127.0.0.1:${PORT}`;
  const views = await measureViews(base, users[0]);
  // The other user's: the export that is measured next takes the first one's only import.
  const groupReport = await measureGroupReport(base, users[1]);
  return { ...views, groupReport, firmPeriods: await measureFirmPeriods(base, users[1]) };
}

/** Whom an earlier server on the same database may have left there. */
async function user(email: string): Promise<User> {
  const db = getDatabase();
  const known = await db.get<{ id: number }>('SELECT id FROM users WHERE email = ?', [email]);
  const add = () =>
    db.run("INSERT INTO users (email, password_hash, email_verified) VALUES (?, '', 1)", [email]);
  const id = known?.id ?? (await add()).lastInsertRowid;
  return { id, token: generateToken({ id, email, role: 'user' }) };
}

async function watchEventLoop(): Promise<never> {
  for (let from = performance.now(); ;) {
    await wait(5);
    const to = performance.now();
    peakMemory = Math.max(peakMemory, process.memoryUsage.rss() / 1024 ** 2);
    if (to - from > 25) report.holds.push({ from, to });
    from = to;
  }
}
