import type { SmtpSettings } from '../../../contract/account.ts';
import type { Database } from '../../config/database.ts';
import type { SmtpConfig } from '../../base/mail/emailService.ts';
import { encryptSecret, readableSecret } from '../../base/secrets.ts';

/** A user's own mail server: complete for sending, or without the password for its owner to see. */

export interface SmtpChange {
  enabled: boolean;
  host: string;
  port: number | null;
  secure: boolean;
  user: string;
  /** Empty keeps the stored password. */
  pass: string;
  from: string;
}

export const encryptPassword = encryptSecret;

/** Null when there is none or it cannot be read. */
export function decryptPassword(enc: string | null | undefined): string | null {
  return readableSecret(enc, '[SMTP] Failed to decrypt password:');
}

/** Null when the user's own server is off or incomplete: the system's server sends then. */
export async function getUserSmtpConfig(
  db: Database,
  userId: number,
): Promise<(SmtpConfig & { enabled: true }) | null> {
  const row = await readRow(db, userId);
  if (!row?.smtp_enabled) return null;
  const pass = decryptPassword(row.smtp_pass_enc);
  if (!row.smtp_host || !row.smtp_user || !pass) return null;
  return {
    enabled: true,
    host: row.smtp_host,
    port: row.smtp_port || 587,
    secure: Boolean(row.smtp_secure),
    user: row.smtp_user,
    pass,
    from: row.smtp_from || row.smtp_user,
  };
}

export async function getUserSmtpConfigSafe(db: Database, userId: number): Promise<SmtpSettings> {
  const row = await readRow(db, userId);
  return {
    enabled: Boolean(row?.smtp_enabled),
    host: row?.smtp_host ?? '',
    port: row?.smtp_port || 587,
    secure: Boolean(row?.smtp_secure),
    user: row?.smtp_user ?? '',
    from: row?.smtp_from ?? '',
    hasPassword: Boolean(row?.smtp_pass_enc),
  };
}

export async function getStoredSmtpPassword(db: Database, userId: number): Promise<string | null> {
  return decryptPassword((await readRow(db, userId))?.smtp_pass_enc);
}

export async function saveUserSmtpConfig(db: Database, userId: number, cfg: SmtpChange): Promise<void> {
  await db.run(
    `UPDATE users SET smtp_enabled = ?, smtp_host = ?, smtp_port = ?, smtp_secure = ?, smtp_user = ?,
       smtp_pass_enc = COALESCE(?, smtp_pass_enc), smtp_from = ? WHERE id = ?`,
    [
      cfg.enabled ? 1 : 0,
      cfg.host || null,
      cfg.port,
      cfg.secure ? 1 : 0,
      cfg.user || null,
      encryptPassword(cfg.pass),
      cfg.from || null,
      userId,
    ],
  );
}

export async function clearUserSmtpConfig(db: Database, userId: number): Promise<void> {
  await db.run(
    `UPDATE users SET smtp_enabled = 0, smtp_secure = 0, smtp_host = NULL, smtp_port = NULL, smtp_user = NULL,
       smtp_pass_enc = NULL, smtp_from = NULL WHERE id = ?`,
    [userId],
  );
}

interface SmtpRow {
  smtp_enabled: number | null;
  smtp_host: string | null;
  smtp_port: number | null;
  smtp_secure: number | null;
  smtp_user: string | null;
  smtp_pass_enc: string | null;
  smtp_from: string | null;
}

async function readRow(db: Database, userId: number): Promise<SmtpRow | null> {
  return db.get<SmtpRow>(
    `SELECT smtp_enabled, smtp_host, smtp_port, smtp_secure, smtp_user, smtp_pass_enc, smtp_from
     FROM users WHERE id = ?`,
    [userId],
  );
}
