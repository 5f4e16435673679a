import { setTimeout as wait } from 'node:timers/promises';
import type { Application } from './application.ts';
import { busyAccount } from './largeImport.ts';

/** What the client's pages ask for, each with a number that the reader's turns count up. */
const pages: ((turn: number) => string[])[] = [
  () => ['summary'],
  () => ['verificari?compact=true&page=1&limit=20000'],
  () => ['conturi?withBalance=true'],
  (turn) => [`fisa-cont/${busyAccount}?page=${turn % 200}&limit=500`],
  (turn) => [`jurnal-lines?page=${turn * 37}&limit=100`],
  (turn) => [`jurnal-lines?page=${turn * 91}&limit=100`],
  (turn) => [
    `facturi?tip=purchase&page=${turn}&limit=50`,
    ...['facturi?tip=sales&page=1&limit=50', 'furnizori', 'plati/incasari?limit=50', 'plati/plati?limit=50'],
  ],
  (turn) => [`plati/plati?page=${turn}&limit=50`],
  () => ['bilant'],
  () => ['cash-flow'],
  () => ['furnizori-raport'],
  () => ['clienti-raport'],
];
const readers = 30;
const minute = 60_000;

export interface UserFigures {
  pageWait: number;
  busyImport: number;
}

/**
 * An office reads a large import for a minute, each of its people a page every 2 to 4 seconds, while two others have
 * audit files read all the time: 95 of 100 pages come within `pageWait` milliseconds, and an import takes
 * `busyImport` times as long as alone.
 */
export async function measureUsers(
  application: Application,
  importId: number,
  file: string,
): Promise<UserFigures> {
  const open = (reader: number, turn: number) =>
    Promise.all(
      (pages[turn % pages.length]?.(turn) ?? []).map(async (path) => {
        // Users of the same account have addresses of their own.
        const reply = await application.call(reader * 4, `imports/${importId}/${path}`);
        await reply.arrayBuffer();
      }),
    );
  // What the first visit of a page has the server work out is kept for the others.
  for (const turn of pages.keys()) await open(0, turn);

  const alone = await importTime(application, file, 1);
  let isOver = false;
  const waits: number[] = [];
  const reading = Array.from({ length: readers }, async (_, reader) => {
    await wait(reader * 100);
    for (let turn = reader; !isOver; turn += 1) {
      const start = performance.now();
      await open(reader, turn);
      waits.push(performance.now() - start);
      // Never all together, and the same in every run.
      await wait(2000 + ((turn * 619 + reader * 211) % 2000));
    }
  });
  const end = performance.now() + minute;
  const uploading = [2, 3].map(async (user) => {
    const times: number[] = [];
    while (performance.now() < end) times.push(await importTime(application, file, user));
    return times;
  });
  const uploaded = Promise.all(uploading).finally(() => (isOver = true));
  const [times] = await Promise.all([uploaded, ...reading]);
  const imports = times.flat();
  return {
    pageWait: waits.sort((a, b) => a - b)[Math.floor(waits.length * 0.95)] ?? Infinity,
    busyImport: imports.reduce((sum, time) => sum + time, 0) / imports.length / alone,
  };
}

/** Infinite when it does not end within ten minutes. */
async function importTime(application: Application, file: string, user: number): Promise<number> {
  const start = performance.now();
  const done = application.reached(await application.upload(file, user), 'done', user);
  return Promise.race([done.then(() => performance.now() - start), wait(600_000, Infinity)]);
}
