import { requireSent } from '../../base/mail/emailService.ts';
import { publicPage } from '../../base/mail/frame.ts';
import { readLink, signLink } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { databaseTime, isoFromDatabase } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { changeAccount } from './accounts.ts';
import { sendFollowupDay10, sendFollowupDay3, sendFollowupDay30Review } from './followupMails.ts';

/** Each mail goes out once, to accounts of these ages in whole days: who is missed on one day is reached on another. */
const followups = [
  { column: 'followup_day3_sent_at', from: 3, to: 7, send: sendFollowupDay3, name: 'Day3 follow-up' },
  { column: 'followup_day10_sent_at', from: 10, to: 14, send: sendFollowupDay10, name: 'Day10 follow-up' },
  {
    column: 'followup_day30_sent_at',
    from: 30,
    to: 37,
    send: sendFollowupDay30Review,
    name: 'Day30 review request',
  },
] as const;

type NewUser = { id: number; email: string; name: string | null; created_at: string } & Record<
  (typeof followups)[number]['column'],
  string | null
>;

/** Asks new users how they get along, after a few days, ten days and a month. */
export async function sendFollowups(): Promise<void> {
  console.log('[Cron] Sending onboarding follow-up emails...');
  const oldest = databaseTime(new Date(Date.now() - 38 * day));
  const users = await getDatabase().all<NewUser>(
    `SELECT id, email, name, created_at, ${followups.map(({ column }) => column).join(', ')} FROM users
     WHERE is_active = 1 AND COALESCE(role, '') <> 'admin' AND email_verified = 1 AND COALESCE(email_notifications, 1) = 1
       AND created_at > ? ORDER BY id`,
    [oldest],
  );
  let [sent, wanted] = [0, 0];
  for (const user of users) {
    const age = Math.floor((Date.now() - Date.parse(isoFromDatabase(user.created_at))) / day);
    const due = followups.find(({ column, from, to }) => !user[column] && from <= age && age <= to);
    if (!due) continue;
    wanted += 1;
    try {
      const [firstName] = (user.name ?? '').trim().split(/\s+/);
      if (!(await due.send(user.email, firstName ?? '', stopAddressOf(user.id))))
        throw new Error('mail not sent');
      sent += 1;
      await getDatabase().run(`UPDATE users SET ${due.column} = ? WHERE id = ?`, [databaseTime(), user.id]);
      console.log(`[Cron] ${due.name} sent to ${user.email} (age ${age}d)`);
    } catch (error) {
      console.error(`[Cron] Follow-up failed for ${user.email}:`, messageOf(error));
    }
  }
  requireSent(sent, wanted);
}

/** Opens the page that stops them, for this account alone and without a sign-in. */
export function stopAddressOf(userId: number): string {
  return publicPage(`/api/public/followups/stop?token=${signLink('followups', { uid: userId }, 2 * year)}`);
}

/** The account whose mails a link stops; null where the link is none of ours or has run out. */
export function readStopLink(token: unknown): number | null {
  try {
    const uid = readLink('followups', token)?.uid;
    return typeof uid === 'number' ? uid : null;
  } catch {
    return null;
  }
}

/** Turns the switch that the account's own page has for them. */
export async function stopFollowups(userId: number): Promise<void> {
  await changeAccount(userId, { email_notifications: 0 });
}

const day = 86_400_000;
const year = 365 * 24 * 3600;
