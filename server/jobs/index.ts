import { startClock, type Job } from '../base/work/scheduler.ts';
import { syncInWindow } from '../services/registries/anafCache/index.ts';
import { finishAccountDeletions } from '../services/intake/accountDeletion.ts';
import { checkDosareUrmarite } from '../services/monitoring/dosareUrmarite.ts';
import { runMoDaily } from '../services/monitoring/moMonitor.ts';

/** What runs by itself, in Romanian time, and by hand with `npm run job -- name`. */
export const jobs: Job[] = [
  {
    name: 'account-deletions',
    at: '45 4 * * *',
    what: 'termină ștergerile de conturi rămase neterminate',
    work: finishAccountDeletions,
  },
  {
    name: 'court-cases',
    at: '0 7 * * *',
    what: 'caută modificări în dosarele urmărite și le trimite pe e-mail',
    work: checkDosareUrmarite,
  },
  {
    name: 'gazette',
    at: '0 11 * * *',
    what: 'caută firmele urmărite în Monitorul Oficial, Partea a IV-a',
    work: async () => console.log('[Cron] MO Partea IV:', JSON.stringify(await runMoDaily())),
  },
  {
    name: 'anaf-mirror',
    at: '*/15 * * * *',
    what: 'între orele setate, completează oglinda datelor ANAF până la sfârșitul intervalului',
    work: syncInWindow,
  },
];

/** Once, at the start of the web setting. */
export function initCronJobs(): void {
  startClock(jobs);
  console.log('[Cron] Scheduled jobs initialized');
}
