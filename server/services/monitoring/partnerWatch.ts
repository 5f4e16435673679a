import type { TaxFlags } from '../../../contract/monitoring.ts';
import { mailNews, partnersOfActiveUsers, tellChanges, type Notice } from './partnerNews.ts';
import { standingsOf } from './standing.ts';
import { standingIn } from './watchlist.ts';

const anafNotice: Notice = {
  tag: 'Cron',
  type: 'anaf_alert',
  title: 'Alertă ANAF',
  message: (partners) => `Status modificat pentru ${partners} partener(i) monitorizat(i).`,
};

/** Asks the tax authority about every watched partner and tells the users what has changed since the last time. */
export async function checkPartnerStatuses(): Promise<void> {
  const partners = await partnersOfActiveUsers();
  if (partners.length === 0) return;
  const codes = partners.map(({ cui }) => cui);
  const { entryOf, checkOf, unanswered } = await standingsOf(codes, 'Cron ANAF Batch');
  await tellChanges(partners, anafNotice, (partner) => {
    const entry = entryOf(partner);
    if (!entry) return null;
    const now = standingIn(entry, partner);
    return { values: { ...now, ...checkOf(partner.cui) }, changes: changesBetween(partner, now) };
  });
  console.log(`[Cron] ANAF check complete. ${partners.length} partners checked, ${unanswered} unanswered.`);
  await mailNews();
  if (unanswered >= new Set(codes.map(Number)).size)
    throw new Error('ANAF nu a răspuns despre niciun partener.');
}

/** What was unknown before is no change. */
export function changesBetween(before: TaxFlags, now: TaxFlags): string[] {
  return sentences.flatMap(([flag, becameOne, becameZero]) => {
    if (before[flag] === null || now[flag] === null || before[flag] === now[flag]) return [];
    return now[flag] === 1 ? becameOne : becameZero;
  });
}

const sentences: [flag: keyof TaxFlags, becameOne: string, becameZero: string][] = [
  ['status_activ', 'A redevenit ACTIV', 'A fost RADIAT / dezactivat'],
  ['status_tva', 'A redevenit platitor TVA', 'Nu mai este platitor TVA'],
  ['status_inactiv', 'A devenit INACTIV fiscal', 'Nu mai este INACTIV fiscal'],
  ['status_tva_incasare', 'Aplică TVA la încasare', 'Nu mai aplică TVA la încasare'],
];
