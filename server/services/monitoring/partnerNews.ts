import type { MonitoredPartner } from '../../../contract/monitoring.ts';
import { runInBackground } from '../../base/work/background.ts';
import { requireSent } from '../../base/mail/emailService.ts';
import { getDatabase, type Statements, type Value } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { groupedBy, placeholders } from '../../utils/lists.ts';
import { sendAnafAlertEmail } from './mails.ts';
import { newsOfRun, type NoticeText } from './news.ts';
import { updatePartner } from './watchlist.ts';

/** A partner as one of its watchers has it. */
export interface WatchedPartner extends MonitoredPartner {
  user_id: number;
  /** The watcher's. */
  email: string;
}

/** What a register says of a partner now. */
export interface SeenPartner {
  /** All columns that change with it. */
  values: Record<string, Value>;
  /** A sentence for each change that its watcher hears of. */
  changes: string[];
}

/** How a register's changes are told; the title also opens the subjects of the mails. */
export interface Notice extends NoticeText {
  tag: string;
  /** The columns whose changes are told. */
  compared: readonly (keyof WatchedPartner)[];
}

/** Those of one user, or of all. */
export async function partnersOfActiveUsers(userId?: number): Promise<WatchedPartner[]> {
  return getDatabase().all<WatchedPartner>(
    `SELECT m.*, u.email FROM monitorizare_parteneri m JOIN users u ON u.id = m.user_id
     WHERE u.is_active = 1 ${userId === undefined ? '' : 'AND m.user_id = ?'} ORDER BY m.user_id, m.id`,
    userId === undefined ? [] : [userId],
  );
}

/**
 * Stores what each partner has become, with one notification for each user; `mailNews` tells the rest. A partner that
 * fails is logged, and compared again by the next run. Answers how many changed.
 */
export async function tellChanges(
  partners: WatchedPartner[],
  notice: Notice,
  seen: (partner: WatchedPartner) => SeenPartner | null | Promise<SeenPartner | null>,
): Promise<number> {
  const news = newsOfRun(notice);
  for (const partner of partners) {
    try {
      const now = await seen(partner);
      if (!now) continue;
      if (now.changes.length === 0) await updatePartner(partner, now.values, { compared: notice.compared });
      else await news.keep(partner.user_id, (statements) => record(partner, now, notice, statements));
    } catch (error) {
      console.error(`[${notice.tag}] ${partner.cui}, user ${partner.user_id}:`, messageOf(error));
    }
  }
  for (const [userId, changed] of news.counts()) {
    console.log(`[${notice.tag}] ${notice.title}, user ${userId}: ${changed} partners changed`);
  }
  return news.counts().reduce((sum, [, changed]) => sum + changed, 0);
}

async function record(
  partner: WatchedPartner,
  { values, changes }: SeenPartner,
  { title, compared }: Notice,
  statements: Statements,
): Promise<boolean> {
  const name = String(values.company_name ?? partner.company_name ?? '') || partner.cui;
  // Another run has told it meanwhile, or the partner is not watched any more.
  if (!(await updatePartner(partner, values, { compared, statements }))) return false;
  for (const change of changes) {
    await statements.run(
      `INSERT INTO monitorizare_history (user_id, cui, company_name, change_type, mail_title, created_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
      [partner.user_id, partner.cui, name, change.slice(0, 100), title, databaseTime()],
    );
  }
  return true;
}

interface Waiting {
  id: number;
  user_id: number;
  cui: string;
  company_name: string;
  change_type: string;
  mail_title: string;
  email: string;
}

/** News older than these days are left to the digest. */
const mailedFor = 7;

/** After so many minutes the run that took a mail was cut off before it was sent. */
const takenFor = 10;

/**
 * One mail for each partner that changed, also for what earlier runs could not mail: one may have been cut off, or have
 * met a dead mail server.
 */
export async function mailNews(): Promise<void> {
  const waiting = await getDatabase().all<Waiting>(
    `SELECT h.id, h.user_id, h.cui, h.company_name, h.change_type, h.mail_title, u.email
     FROM monitorizare_history h JOIN users u ON u.id = h.user_id
     WHERE h.mail_title IS NOT NULL AND h.created_at >= ? AND u.is_active = 1 ORDER BY h.id`,
    [databaseTime(new Date(Date.now() - mailedFor * 86_400_000))],
  );
  const mails = groupedBy(waiting, ({ user_id, cui, mail_title }) => `${user_id} ${cui} ${mail_title}`);
  const counts = { sent: 0, refused: 0 };
  for (const news of mails.values()) {
    const [{ email, company_name, cui, mail_title }] = news as [Waiting, ...Waiting[]];
    const changes = news.map(({ change_type }) => change_type);
    // Taken before it is sent: two runs that mail at once must not both tell it.
    if (!(await take(news))) continue;
    const sent = await sendAnafAlertEmail(email, company_name, cui, changes, mail_title);
    counts[sent ? 'sent' : 'refused'] += 1;
    await mark(news, sent ? 'mail_title = NULL' : 'mail_taken = NULL');
  }
  requireSent(counts.sent, counts.sent + counts.refused);
}

/** For a caller for whom somebody waits. */
export function mailNewsLater(): void {
  runInBackground('Email', mailNews);
}

/** False when another run was quicker. */
async function take(news: Waiting[]): Promise<boolean> {
  const { changes } = await getDatabase().run(
    `UPDATE monitorizare_history SET mail_taken = ?
     WHERE id IN (${placeholders(news)}) AND mail_title IS NOT NULL AND (mail_taken IS NULL OR mail_taken < ?)`,
    [databaseTime(), ...news.map(({ id }) => id), databaseTime(new Date(Date.now() - takenFor * 60_000))],
  );
  return changes > 0;
}

async function mark(news: Waiting[], change: string): Promise<void> {
  await getDatabase().run(
    `UPDATE monitorizare_history SET ${change} WHERE id IN (${placeholders(news)})`,
    news.map(({ id }) => id),
  );
}
