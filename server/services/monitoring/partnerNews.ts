import type { MonitoredPartner } from '../../../contract/monitoring.ts';
import { runInBackground } from '../../base/work/background.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { groupedBy } from '../../utils/lists.ts';
import { sendAnafAlertEmail } from './mails.ts';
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
export interface Notice {
  tag: string;
  type: string;
  title: string;
  message: (partners: number) => string;
}

export async function partnersOfActiveUsers(): Promise<WatchedPartner[]> {
  return getDatabase().all<WatchedPartner>(
    `SELECT m.*, u.email FROM monitorizare_parteneri m JOIN users u ON u.id = m.user_id
     WHERE u.is_active = 1 ORDER BY m.user_id, m.id`,
  );
}

/**
 * Stores what each partner has become and tells its watcher what changed: one notification for each user, one mail
 * for each partner. A partner that fails is logged, and compared again by the next run. Answers how many changed.
 */
export async function tellChanges(
  partners: WatchedPartner[],
  notice: Notice,
  seen: (partner: WatchedPartner) => SeenPartner | null | Promise<SeenPartner | null>,
): Promise<number> {
  const mails: Parameters<typeof sendAnafAlertEmail>[] = [];
  for (const [userId, own] of groupedBy(partners, ({ user_id }) => user_id)) {
    const before = mails.length;
    for (const partner of own) {
      try {
        const now = await seen(partner);
        if (!now) continue;
        const name = String(now.values.company_name ?? partner.company_name ?? '') || partner.cui;
        await record(partner, name, now);
        if (now.changes.length === 0) continue;
        mails.push([partner.email, name, partner.cui, now.changes, notice.title]);
      } catch (error) {
        console.error(`[${notice.tag}] ${partner.cui}, user ${userId}:`, messageOf(error));
      }
    }
    if (mails.length > before) await notify(userId, mails.length - before, notice);
  }
  // The history and the notifications hold the changes: nobody waits for a mail server.
  runInBackground(notice.tag, async () => {
    for (const mail of mails) await sendAnafAlertEmail(...mail);
  });
  return mails.length;
}

/** Both or neither: a change whose history could not be written would never be told. */
async function record(
  partner: WatchedPartner,
  name: string,
  { values, changes }: SeenPartner,
): Promise<void> {
  if (changes.length === 0) return updatePartner(partner.id, values);
  await getDatabase().runTransaction(async (statements) => {
    await updatePartner(partner.id, values, statements);
    for (const change of changes) {
      await statements.run(
        `INSERT INTO monitorizare_history (user_id, cui, company_name, change_type, created_at)
         VALUES (?, ?, ?, ?, ?)`,
        [partner.user_id, partner.cui, name, change.slice(0, 100), databaseTime()],
      );
    }
  });
}

async function notify(
  userId: number,
  partners: number,
  { tag, type, title, message }: Notice,
): Promise<void> {
  try {
    await getDatabase().run(
      "INSERT INTO notifications (user_id, type, title, message, link) VALUES (?, ?, ?, ?, '/monitorizare')",
      [userId, type, title, message(partners)],
    );
    console.log(`[${tag}] ${title}, user ${userId}: ${partners} partners changed`);
  } catch (error) {
    console.error(`[${tag}] user ${userId}:`, messageOf(error));
  }
}
