import { counted } from '../../../contract/counts.ts';
import type { TaxFlags } from '../../../contract/monitoring.ts';
import {
  mailNews,
  mailNewsLater,
  partnersOfActiveUsers,
  tellChanges,
  type Notice,
  type WatchedPartner,
} from './partnerNews.ts';
import { standingsOf } from './standing.ts';
import { listWatched, standingIn } from './watchlist.ts';

const anafNotice: Notice = {
  tag: 'Cron',
  type: 'anaf_alert',
  title: 'Alertă ANAF',
  message: (partners) =>
    `Status modificat pentru ${counted(partners, 'partener monitorizat', 'parteneri monitorizați')}.`,
  compared: ['status_activ', 'activitate_suspendata', 'status_tva', 'status_inactiv', 'status_tva_incasare'],
};

/** Asks the tax authority about every watched partner and tells the users what has changed since the last time. */
export async function checkPartnerStatuses(): Promise<void> {
  console.log('[Cron] Checking ANAF partner statuses...');
  const partners = await partnersOfActiveUsers();
  if (partners.length === 0) return;
  const { answered, unanswered } = await checkPartners(partners, 'Cron ANAF Batch');
  console.log(`[Cron] ANAF check complete. ${partners.length} partners checked, ${unanswered} unanswered.`);
  await mailNews();
  if (answered === 0 && unanswered > 0) throw new Error('ANAF nu a răspuns despre niciun partener.');
}

/** The same for the partners of one user, who waits for it. What he finds out so is news, too: no later run sees it. */
export async function recheckPartners(userId: number) {
  const partners = await partnersOfActiveUsers(userId);
  const { unanswered } = await checkPartners(partners, 'Monitorizare Batch Error');
  mailNewsLater();
  return { checked: partners.length, unanswered, results: await listWatched(userId) };
}

/** Partners about whom nobody answers stay as they are. */
async function checkPartners(partners: WatchedPartner[], tag: string) {
  const { entryOf, checkOf, ...counts } = await standingsOf(
    partners.map(({ cui }) => cui),
    tag,
  );
  await tellChanges(partners, anafNotice, (partner) => {
    const entry = entryOf(partner);
    // Whom it knew once and now does not is left as he was.
    if (entry === undefined || (entry === null && partner.status_inactiv !== null)) return null;
    const now = standingIn(entry, partner);
    return { values: { ...now, ...checkOf(partner.cui) }, changes: changesBetween(partner, now) };
  });
  return counts;
}

/** What was unknown before is no change. */
export function changesBetween(before: TaxFlags, now: TaxFlags): string[] {
  const changed = sentences.flatMap(([flag, becameOne, becameZero]) => {
    if (before[flag] === null || now[flag] === null || before[flag] === now[flag]) return [];
    return now[flag] === 1 ? becameOne : becameZero;
  });
  return [...changeOfActivity(before, now), ...changed];
}

function changeOfActivity(before: TaxFlags, now: TaxFlags): string[] {
  if (before.status_activ === null || now.status_activ === null) return [];
  if (now.status_activ === 1) return before.status_activ === 1 ? [] : ['A redevenit ACTIV'];
  // Of those that were not active already it was not always known why.
  const isSame =
    before.activitate_suspendata === null || before.activitate_suspendata === now.activitate_suspendata;
  if (before.status_activ === 0 && isSame) return [];
  return [now.activitate_suspendata ? 'Și-a SUSPENDAT activitatea' : 'A fost RADIAT / dezactivat'];
}

const sentences: [flag: keyof TaxFlags, becameOne: string, becameZero: string][] = [
  ['status_tva', 'A redevenit platitor TVA', 'Nu mai este platitor TVA'],
  ['status_inactiv', 'A devenit INACTIV fiscal', 'Nu mai este INACTIV fiscal'],
  ['status_tva_incasare', 'Aplică TVA la încasare', 'Nu mai aplică TVA la încasare'],
];
