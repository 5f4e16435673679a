import { setTimeout as wait } from 'node:timers/promises';
import { getDatabase } from '../server/config/database.ts';
import { backgroundEnded } from '../server/base/work/background.ts';
import { startServer } from '../server/index.ts';
import { progressEmitters } from '../server/services/intake/progress.ts';
import { generateToken } from '../server/base/tokens.ts';
import { storeManyUsers } from './administration.ts';
import { measureFirmPeriods } from './firmPeriods.ts';
import { measureGroupReport } from './groups.ts';
import { storeLargeCompany, storeResults } from './largeImport.ts';
import { measurePortfolio } from './portfolio.ts';
import { measureProducts } from './products.ts';
import type { Moment, Question, Ready, Report, User } from './questions.ts';
import { measureValuation } from './valuation.ts';

/** The application's own server in a process of its own, with a watch on its event loop. */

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
const users: User[] = [];
for (const name of ['ana', 'ion', 'dan', 'eva']) users.push(await user(`${name}@exemplu.ro`));
const [ana, ion, dan] = users as [User, User, User];
process.send?.({ port: Number(PORT), tokens: users.map(({ token }) => token) } satisfies Ready);
process.on('message', (question) => {
  answer(question).catch((error: unknown) => {
    console.error(question, error);
    // Nobody waits for an answer that doesn't come.
    process.exit(1);
  });
});
await watchEventLoop();

async function answer(question: unknown): Promise<void> {
  const base = `http://127.0.0.1:${PORT}`;
  const answers: Record<Question, () => unknown> = {
    report: () => ({ ...report, peakMemory }),
    rest: backgroundEnded,
    company,
    results: async () => storeResults(getDatabase(), await company(), 137_000),
    tools: async () => {
      // Its client would count among the server's memory.
      const { measureTools } = await import('./tools.ts');
      return measureTools(ana.id, await company());
    },
    // Others' than the first user's: the export that is measured next takes his only import.
    group: () => measureGroupReport(base, ion),
    periods: () => measureFirmPeriods(base, dan),
    portfolio: async () => measurePortfolio(base, await user('maria@exemplu.ro')),
    valuation: () => measureValuation(base, dan),
    products: async () => measureProducts(base, await user('nina@exemplu.ro')),
    administration: () => storeManyUsers(users),
  };
  process.send?.((await answers[question as Question]()) ?? null);
}

/** The first user's only import, which an earlier server on the same database may have stored. */
async function company(): Promise<number> {
  const db = getDatabase();
  const known = await db.get<{ id: number }>('SELECT id FROM imports WHERE user_id = ?', [ana.id]);
  return known?.id ?? storeLargeCompany(db, ana.id, 1_000_000);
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
