import { setTimeout as wait } from 'node:timers/promises';
import { getDatabase } from '../server/config/database.ts';
import { startServer } from '../server/index.ts';
import { progressEmitters } from '../server/services/intake/progress.ts';
import { generateToken } from '../server/base/tokens.ts';
import { measureViews } from './views.ts';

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
const peakMemory = () => process.resourceUsage().maxRSS / 1024;

const addEmitter = progressEmitters.set.bind(progressEmitters);
progressEmitters.set = (importId, emitter) => {
  emitter.subscribe(({ step }) => {
    report.steps.push({ step, at: performance.now(), peakMemory: peakMemory() });
  });
  return addEmitter(importId, emitter);
};

const { PORT } = await startServer();
const tokens = [await newUser('ana@exemplu.ro'), await newUser('ion@exemplu.ro')];
process.send?.({ port: Number(PORT), tokens });
process.on('message', (question) => void answer(question));
await watchEventLoop();

async function answer(question: unknown): Promise<void> {
  process.send?.(
    question === 'views'
      ? await measureViews(`http://127.0.0.1:${PORT}`)
      : { ...report, peakMemory: peakMemory() },
  );
}

async function newUser(email: string): Promise<string> {
  const { lastInsertRowid: id } = await getDatabase().run(
    "INSERT INTO users (email, password_hash, email_verified) VALUES (?, '', 1)",
    [email],
  );
  return generateToken({ id, email, role: 'user' });
}

async function watchEventLoop(): Promise<never> {
  for (let from = performance.now(); ;) {
    await wait(5);
    const to = performance.now();
    if (to - from > 25) report.holds.push({ from, to });
    from = to;
  }
}
