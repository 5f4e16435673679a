import { countPartners, type DigestFrequency, type MonitoredPartner } from '../../../contract/monitoring.ts';
import { requireSent } from '../../base/mail/emailService.ts';
import { getDatabase } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { sendMonitorizareDigest } from './mails.ts';

interface Reader {
  id: number;
  email: string;
  name: string | null;
  last_digest_sent: string | null;
}

/**
 * Mails each user who wants it this often his partners with alerts, and what has changed since his last digest. A run
 * that was cut off can be started again: who has had his digest is left out.
 */
export async function sendDigests(frequency: Exclude<DigestFrequency, 'none'>): Promise<void> {
  console.log(`[Cron] Sending ${frequency} monitorizare digests...`);
  const readers = await getDatabase().all<Reader>(
    `SELECT u.id, u.email, u.name, s.last_digest_sent
     FROM monitorizare_auto_settings s JOIN users u ON u.id = s.user_id
     WHERE u.is_active = 1 AND s.email_digest = ? AND COALESCE(s.last_digest_sent, '') < ? ORDER BY u.id`,
    [frequency, databaseTime(new Date(Date.now() - (days[frequency] / 2) * 86_400_000))],
  );
  let [sent, wanted] = [0, 0];
  for (const reader of readers) {
    try {
      const outcome = await sendDigest(reader, frequency);
      if (outcome !== 'nothing') wanted += 1;
      if (outcome === 'sent') sent += 1;
    } catch (error) {
      console.error(`[Cron] Digest failed for ${reader.email}:`, messageOf(error));
    }
  }
  requireSent(sent, wanted);
}

/** The worst alerts first, for a mail has room for some only. The next digest begins where this one was read. */
async function sendDigest(
  reader: Reader,
  frequency: Exclude<DigestFrequency, 'none'>,
): Promise<'nothing' | 'refused' | 'sent'> {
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
    return 'refused';
  }
  await db.run('UPDATE monitorizare_auto_settings SET last_digest_sent = ? WHERE user_id = ?', [
    until,
    reader.id,
  ]);
  console.log(`[Cron] Digest sent to ${reader.email}`);
  return 'sent';
}

/** What the first digest looks back on. */
const days = { daily: 1, weekly: 7, monthly: 31 };
