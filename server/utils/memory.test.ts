/*
 * Starts a second Node process with a small heap and lets an import, a work that hoards memory and
 * a deletion compete in it. The program prints as JSON how each of them ended and which rows are
 * left, and the test reads that from its output. A process of its own is needed because the heap
 * limit holds for a whole process.
 */
import { execFile } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, it } from 'vitest';
import { auditFile } from '../../test/fixtures/auditFile.ts';
import { testFolder } from '../../test/setup/environment.ts';
import { appFolder } from '../config/folders.ts';

it('ends the longest work alone where too little memory is left, but no deletion', async () => {
  const path = join(testFolder, 'd406.xml');
  writeFileSync(path, auditFile().xml());
  // The import begins first, and the hoarding waits for its `verify_start`, so the import has been
  // at work longer when memory runs short. The two `keepEverMore` are parts of one work and share
  // one `hear`, so they add a single entry to `ends`. The deletion turns until `isOver`, which is
  // set after both have ended: it has to live through both shortages.
  const program = `
    import { createUser } from './test/fixtures/importFixture.ts';
    import { getDatabase } from './server/config/database.ts';
    import { migrate } from './server/migrate/index.ts';
    import { createImport, runImport } from './server/services/intake/uploadPipeline.ts';
    import { givingWay, turnOfEventLoop } from './server/utils/eventLoop.ts';
    import { neverEnding } from './server/utils/memory.ts';

    await migrate();
    const ends = [];
    const hear = (work) => work.catch(({ status, message }) => ends.push([status, message]));

    let isOver = false;
    const deletion = neverEnding(() => givingWay(async () => {
      while (!isOver) await turnOfEventLoop();
      return 'deleted';
    }));
    const keepEverMore = async () => {
      for (const kept = []; ;) {
        kept.push(Array.from({ length: 5e5 }, (_, place) => place + 0.5));
        await turnOfEventLoop();
      }
    };
    let begin;
    const keeping = new Promise((resolve) => (begin = resolve)).then(() =>
      hear(givingWay(() => Promise.all([keepEverMore(), keepEverMore()]))));
    const job = await createImport(await createUser(getDatabase()), 'd406.xml', ${JSON.stringify(path)});
    await hear(runImport(job, { onProgress: (step) => void (step === 'verify_start' && begin()) }));
    const left = await getDatabase().all('SELECT id FROM imports UNION ALL SELECT id FROM verificari');
    await keeping;
    isOver = true;
    console.log(JSON.stringify({ ends, left, deletion: await deletion }));
    process.exit();`;
  // With about 300 MB, arrays of half a million fractions, some 4 MB each, soon pass the three
  // quarters at which `memory.ts` asks a work to end. Should the process die of it, `execFile`
  // rejects and the test fails.
  const options = ['--max-old-space-size=300', '--import', 'tsx', '--input-type=module', '--eval', program];
  const { stdout, stderr } = await promisify(execFile)(process.execPath, options, { cwd: appFolder });
  const told = [503, 'Serverul nu are destulă memorie pentru fișier. Încercați din nou mai târziu.'];
  // Only the last line is the result; whatever is logged before it does not matter.
  expect(JSON.parse(stdout.trim().split('\n').at(-1) ?? '')).toEqual({
    ends: [told, told],
    left: [],
    deletion: 'deleted',
  });
  expect(stderr).toContain('[Memory]');
});
