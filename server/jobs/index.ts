/*
 * Holds the one list of jobs, which serves both the clock and the operators, and starts the work
 * that recurs by itself. On the web the list goes to the clock of the scheduler; a desktop
 * installation instead fetches invoices at its start and once a day. A job's `name` is also its
 * key: `byHand.ts` stores and looks up runs by it, and `initCronJobs` picks out one job by it, so
 * a new name has to be changed there too.
 */
import { runInBackground } from '../base/work/background.ts';
import { startClock, type Job } from '../base/work/scheduler.ts';
import { settings } from '../config/settings.ts';
import { sendFollowups } from '../services/accounts/followups.ts';
import { syncInWindow } from '../services/registries/anafCache/index.ts';
import { finishAccountDeletions } from '../services/intake/accountDeletion.ts';
import { syncEverybody } from '../services/intake/efacturaSync.ts';
import { checkDosareUrmarite } from '../services/monitoring/dosareUrmarite.ts';
import { sendDigests } from '../services/monitoring/digest.ts';
import { runMoDaily } from '../services/monitoring/moMonitor.ts';
import { checkNewRegister } from '../services/monitoring/onrcEvents.ts';
import { checkPartnerStatuses } from '../services/monitoring/partnerWatch.ts';
import { forgetOldVisits } from '../services/support/siteVisits.ts';

/** What runs by itself, in Romanian time, and by hand with `npm run job -- name`. */
export const jobs: Job[] = [
  {
    name: 'site-visits',
    at: '15 4 * * *',
    what: 'șterge vizitele site-ului mai vechi de un an',
    work: forgetOldVisits,
  },
  {
    name: 'account-deletions',
    at: '45 4 * * *',
    what: 'termină ștergerile de conturi rămase neterminate',
    work: finishAccountDeletions,
  },
  {
    name: 'e-factura',
    at: '0 6 * * *',
    what: 'aduce facturile din e-Factura ale tuturor firmelor și le compară cu evidența',
    work: syncEverybody,
  },
  {
    name: 'court-cases',
    at: '0 7 * * *',
    what: 'caută modificări în dosarele urmărite și le trimite pe e-mail',
    work: checkDosareUrmarite,
  },
  {
    name: 'partner-digests',
    at: '0 8 * * *',
    what: 'trimite raportul partenerilor monitorizați celor care îl așteaptă azi',
    // Wrapped, so that `sendDigests` gets no arguments whatever `work` is called with.
    work: () => sendDigests(),
  },
  {
    name: 'follow-ups',
    at: '30 9 * * *',
    what: 'întreabă utilizatorii noi cum se descurcă, la 3, 10 și 30 de zile',
    work: sendFollowups,
  },
  {
    name: 'partners',
    at: '0 10 * * *',
    what: 'întreabă ANAF despre partenerii monitorizați și anunță ce s-a schimbat',
    work: checkPartnerStatuses,
  },
  {
    name: 'trade-register',
    at: '5,35 * * * *',
    what: 'compară partenerii monitorizați cu registrul comerțului, o dată după fiecare încărcare a lui',
    work: checkNewRegister,
  },
  {
    name: 'gazette',
    at: '0 11 * * *',
    what: 'caută firmele urmărite în Monitorul Oficial, Partea a IV-a',
    // The summary is logged only after success. An error passes on to whoever runs the job, which
    // can then record the run as failed.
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
  // Leaves the job out of the clock alone: it stays in `jobs`, so operators can still ask for it.
  // The setting is read once here, and a later change has no effect until the next start.
  startClock(jobs.filter(({ name }) => name !== 'anaf-mirror' || settings.anafSync.scheduled));
  console.log('[Cron] Scheduled jobs initialized');
}

/** Once, at the start of a desktop installation: it has no clock, since nobody leaves it running for the night. */
export function keepInvoicesCurrent(): void {
  const synchronise = () => runInBackground('eFactura', syncEverybody);
  // The interval first fires after a whole day, which a desktop program may not live to see, so
  // the first round begins at once.
  synchronise();
  // Counted from the start of the program, not from an hour of the day. Without `unref` the timer
  // alone would keep the process alive.
  setInterval(synchronise, 24 * 3_600_000).unref();
}
