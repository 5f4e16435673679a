/*
 * Runs one job by name, or lists them all when no name is given. Background work is awaited before
 * the connections are closed, and an ordinary failure only sets the exit code so that this closing
 * still happens.
 */
import { backgroundEnded } from '../base/work/background.ts';
import { closeDatabase } from '../config/database.ts';
import { closeOnrcPool } from '../config/tradeRegister.ts';
import { runByHand } from '../jobs/byHand.ts';
import { jobs } from '../jobs/index.ts';
import { messageOf } from '../utils/errors.ts';

// npm run job -- nume
try {
  const name = process.argv[2];
  if (name) await run(name);
  else for (const { name, at, what } of jobs) console.log(`${name}  (${at})  ${what}`);
} catch (error) {
  console.error(messageOf(error));
  process.exitCode = 1;
} finally {
  // Whatever asks a closed database opens it anew, and the program would never end.
  await backgroundEnded();
  await closeOnrcPool();
  await closeDatabase();
}

async function run(name: string): Promise<void> {
  const job = jobs.find((line) => line.name === name);
  if (!job) throw new Error(`Nu există lucrarea ${name}. Fără nume, comanda le înșiră pe toate.`);
  // An error handed to this callback ends the process at once with code 1, so neither the closing
  // message nor the finally block above is reached.
  await runByHand(job, (error) => {
    console.error(messageOf(error));
    process.exit(1);
  });
  console.log(`Lucrarea ${name} s-a încheiat.`);
}
