import { addDays, daysBetween } from '../../../contract/calendar.ts';
import { countPartners, type DigestFrequency, type MonitoredPartner } from '../../../contract/monitoring.ts';
import { requireSent } from '../../base/mail/emailService.ts';
import { getDatabase } from '../../config/database.ts';
import { databaseTime, isoFromDatabase, romanianDate } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { sendMonitorizareDigest } from './mails.ts';

type Frequency = Exclude<DigestFrequency, 'none'>;

interface Reader {
  id: number;
  email: string;
  name: string | null;
  email_digest: Frequency;
  last_digest_sent: string | null;
}

/**
 * Every morning: mails each user whose digest is due his partners with alerts, and what has changed since his last one.
 * One that was refused, or that a cut-off run left out, is tried again for a week.
 */
export async function sendDigests(today = romanianDate()): Promise<void> {
  console.log('[Cron] Sending monitorizare digests...');
  const readers = await getDatabase().all<Reader>(
    `SELECT u.id, u.email, u.name, s.email_digest, s.last_digest_sent
     FROM monitorizare_auto_settings s JOIN users u ON u.id = s.user_id
     WHERE u.is_active = 1 AND s.email_digest IN ('daily', 'weekly', 'monthly') ORDER BY u.id`,
  );
  let [sent, wanted] = [0, 0];
  for (const reader of readers.filter((one) => isDue(one, today))) {
    try {
      const outcome = await sendDigest(reader, reader.email_digest);
      if (outcome !== 'nothing') wanted += 1;
      if (outcome === 'sent') sent += 1;
    } catch (error) {
      wanted += 1;
      console.error(`[Cron] Digest failed for ${reader.email}:`, messageOf(error));
    }
  }
  requireSent(sent, wanted);
}

/** Weekly ones are due on Mondays, monthly ones on the first; the first of all on no other day. */
function isDue({ email_digest, last_digest_sent }: Reader, today: string): boolean {
  const weekday = new Date(today).getUTCDay();
  const due = {
    daily: today,
    weekly: addDays(today, -((weekday + 6) % 7)),
    monthly: `${today.slice(0, 8)}01`,
  }[email_digest];
  if (last_digest_sent === null) return today === due;
  return romanianDate(new Date(isoFromDatabase(last_digest_sent))) < due && daysBetween(due, today) < 7;
}

/** The worst alerts first, for a mail has room for some only. The next digest begins where this one was read. */
async function sendDigest(reader: Reader, frequency: Frequency): Promise<'nothing' | 'refused' | 'sent'> {
  const db = getDatabase();
  const now = Date.now();
  const until = databaseTime(new Date(now));
  const since = reader.last_digest_sent ?? databaseTime(new Date(now - days[frequency] * 86_400_000));
  const partners = await db.all<MonitoredPartner>(
    `SELECT * FROM monitorizare_parteneri WHERE user_id = ?
     ORDER BY CASE WHEN status_activ = 0 THEN 0 WHEN status_inactiv = 1 THEN 1 WHEN onrc_alerta IS NOT NULL THEN 2
       ELSE 3 END, alerta DESC, company_name, id`,
    [reader.id],
  );
  if (partners.length === 0) return 'nothing';
  const changes = await db.all<{ cui: string; company_name: string | null; change_type: string }>(
    `SELECT cui, company_name, change_type FROM monitorizare_history
     WHERE user_id = ? AND created_at >= ? AND created_at < ? ORDER BY created_at DESC, id DESC`,
    [reader.id, since, until],
  );
  const alerted = partners.flatMap(({ cui, company_name, alerta }) =>
    alerta ? { cui, company_name, alerta } : [],
  );
  const { fine, unchecked } = countPartners(partners);
  const sent = await sendMonitorizareDigest(reader.email, reader.name, {
    frequency,
    total: partners.length,
    withAlerts: alerted.length,
    noAlerts: fine,
    unchecked,
    partners: alerted.slice(0, 20),
    changes: changes.slice(0, 30),
    moreChanges: Math.max(0, changes.length - 30),
  });
  if (!sent) {
    console.error(`[Cron] Digest failed for ${reader.email}: mail not sent`);
    // So that also a first one is due until it arrives.
    await noteLast(reader, since);
    return 'refused';
  }
  await noteLast(reader, until);
  console.log(`[Cron] Digest sent to ${reader.email}`);
  return 'sent';
}

async function noteLast({ id }: Reader, time: string): Promise<void> {
  await getDatabase().run('UPDATE monitorizare_auto_settings SET last_digest_sent = ? WHERE user_id = ?', [
    time,
    id,
  ]);
}

/** What the first digest looks back on. */
const days = { daily: 1, weekly: 7, monthly: 31 };
