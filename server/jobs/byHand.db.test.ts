/*
 * Starts jobs and servers as processes of their own on one database and checks what they print and
 * how they exit, first without a server and then beside one. To look at a job in mid-work, the
 * tests hold back the replies of the test tax authority, do something meanwhile, and release them.
 * The authority lives as long as the file, while a server lives for one test, since each test
 * needs to begin without one.
 */
import { once } from 'node:events';
import type { ChildProcess } from 'node:child_process';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { firms } from '../../test/fixtures/firms.ts';
import { createUser } from '../../test/fixtures/importFixture.ts';
import { startAnaf } from '../../test/peers/anaf.ts';
import { startJobProcess } from '../../test/setup/jobProcess.ts';
import { startServerProcess } from '../../test/setup/serverProcess.ts';
import { getDatabase } from '../config/database.ts';
import { migrate } from '../migrate/index.ts';

let anaf: Awaited<ReturnType<typeof startAnaf>>;
let server: ChildProcess | undefined;

beforeAll(async () => {
  await migrate();
  anaf = await startAnaf();
  process.env.ANAF_BASE_URL = anaf.url;
  const db = getDatabase();
  // The `partners` job needs somebody to ask about, or `startHeldJob` would wait for a request
  // that does not come.
  const partner = [await createUser(db), firms[0]!.code];
  await db.run('INSERT INTO monitorizare_parteneri (user_id, cui) VALUES (?, ?)', partner);
});
// The variable is still undefined where a test fails before it has a server. Killing one that has
// already ended does nothing.
afterEach(() => server?.kill('SIGKILL'));
afterAll(() => anaf.close());

/** A job that waits for the tax authority until that is let go. */
async function startHeldJob() {
  anaf.fault = 'held';
  // Counted before the job starts, so that requests of earlier jobs are not taken for its own.
  // Once the count grows, the job is in the middle of its work.
  const before = anaf.asked.length;
  const job = startJobProcess('partners');
  await expect.poll(() => anaf.asked.length).toBeGreaterThan(before);
  return job;
}

it(
  'without a server a job works alone: a server and another job wait for it',
  { timeout: 180_000 },
  async () => {
    const job = await startHeldJob();
    let said = '';
    // Not awaited yet: the server listens only after `lockForServer` has the lock, and the held
    // job keeps that until the release below.
    const starting = startServerProcess((text) => (said += text));
    const next = startJobProcess('site-visits');
    await expect.poll(() => said).toContain('Serverul pornește după ce se încheie lucrarea partners.');
    await expect
      .poll(next.said)
      .toContain('Lucrarea site-visits începe după ce se încheie lucrarea partners.');
    // The word is from the line that `startServer` prints once it listens.
    expect(said).not.toContain('ascultă');

    anaf.release();
    expect(await job.ended).toEqual({
      code: 0,
      text: expect.stringContaining('Lucrarea partners s-a încheiat.'),
    });
    // Whether the server or the waiting command gets the lock first, `site-visits` must end well,
    // so its text is left open here.
    ({ server } = await starting);
    expect(await next.ended).toMatchObject({ code: 0 });
  },
);

it(
  'beside a server the server does the job, and the command tells how it ended',
  { timeout: 180_000 },
  async () => {
    ({ server } = await startServerProcess());
    const job = await startHeldJob();
    expect(job.said()).toContain('Lucrarea partners a fost predată serverului.');
    // While the first run is unfinished, `askForRun` gives null for a second one, and the command
    // fails at once instead of queueing.
    expect(await startJobProcess('partners').ended).toEqual({
      code: 1,
      text: expect.stringContaining('Lucrarea partners rulează deja.'),
    });
    anaf.release();
    expect(await job.ended).toEqual({
      code: 0,
      text: expect.stringContaining('Lucrarea partners s-a încheiat.'),
    });

    // The job now fails inside the server. The command learns the reason from the `error` column
    // of the run, which `stateOf` reads.
    anaf.fault = 'closed';
    expect(await startJobProcess('partners').ended).toEqual({
      code: 1,
      text: expect.stringContaining('Lucrarea partners a eșuat: ANAF nu a răspuns despre niciun partener.'),
    });

    const cutOff = await startHeldJob();
    // Listens before the kill, since an exit that came earlier would be missed and the wait would
    // not end.
    const stopped = once(server, 'exit');
    server.kill('SIGKILL');
    await stopped;
    // The command finds the lock free, waits 2 s and takes it. A run that is neither done nor
    // failed and no longer marked as running then counts as cut off.
    expect(await cutOff.ended).toEqual({
      code: 1,
      text: expect.stringContaining('Lucrarea partners a eșuat: serverul s-a oprit în timpul ei.'),
    });
    anaf.release();
    // The run that was cut off must not count as running any more, or this one would be refused.
    expect(await startJobProcess('partners').ended).toMatchObject({ code: 0 });
  },
);
