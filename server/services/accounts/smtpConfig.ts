import { setTimeout as delay } from 'node:timers/promises';
import type { SmtpSettings } from '../../../contract/account.ts';
import { noMailServer, verifySmtpConfig, type SmtpConfig } from '../../base/mail/emailService.ts';
import { publicAddressOf } from '../../base/outside/publicAddress.ts';
import { encryptSecret, readableSecret } from '../../base/secrets.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { Refusal } from '../../utils/refusal.ts';
import { changeAccount } from './accounts.ts';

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
export async function getUserSmtpConfig(userId: number): Promise<(SmtpConfig & { enabled: true }) | null> {
  const row = await readRow(userId);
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

export async function getUserSmtpConfigSafe(userId: number): Promise<SmtpSettings> {
  const row = await readRow(userId);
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

/** The stored password, encrypted, for the server that it belongs to and no other. It may listen on several ports. */
export async function getStoredSmtpPassword(
  userId: number,
  { host, user }: Pick<SmtpChange, 'host' | 'user'>,
): Promise<string | null> {
  const row = await readRow(userId);
  return row?.smtp_host === host && row.smtp_user === user ? row.smtp_pass_enc : null;
}

/** An empty password keeps the stored one, as long as the server stays the same. */
export async function saveUserSmtpConfig(userId: number, cfg: SmtpChange): Promise<void> {
  const password = encryptPassword(cfg.pass) ?? (await getStoredSmtpPassword(userId, cfg));
  await changeAccount(userId, {
    smtp_enabled: cfg.enabled ? 1 : 0,
    smtp_host: cfg.host || null,
    smtp_port: cfg.port,
    smtp_secure: cfg.secure ? 1 : 0,
    smtp_user: cfg.user || null,
    smtp_pass_enc: password,
    smtp_from: cfg.from || null,
  });
}

/**
 * Connects and logs in without sending anything. On the web service nobody learns from it what listens
 * where: every failure but a refused login reads the same and takes the same time. Answers the settings
 * that lead where it has looked.
 */
export async function trySmtpConfig(cfg: SmtpConfig): Promise<SmtpConfig> {
  if (settings.desktop) return verified(cfg, await verifySmtpConfig(cfg));
  const patience = delay(5_000 * settings.outside.timeScale, undefined, { ref: false });
  const reached = await reachedSmtpConfig(cfg);
  const outcome =
    reached === null ? { ok: false as const, error: noMailServer } : await verifySmtpConfig(reached);
  if (!outcome.ok && !outcome.refusedLogin) await patience;
  return verified(reached ?? cfg, outcome);
}

/** The settings that mail is sent with: on the web service none that lead to the service's own machine. */
export async function reachedSmtpConfig(cfg: SmtpConfig): Promise<SmtpConfig | null> {
  if (settings.desktop) return cfg;
  const host = await publicAddressOf(cfg.host);
  return host === null ? null : { ...cfg, host, servername: cfg.host };
}

function verified(cfg: SmtpConfig, outcome: Awaited<ReturnType<typeof verifySmtpConfig>>): SmtpConfig {
  if (!outcome.ok) throw new Refusal(400, `Conexiune eșuată: ${outcome.error}`);
  return cfg;
}

export async function clearUserSmtpConfig(userId: number): Promise<void> {
  await changeAccount(userId, {
    smtp_enabled: 0,
    smtp_host: null,
    smtp_port: null,
    smtp_secure: 0,
    smtp_user: null,
    smtp_pass_enc: null,
    smtp_from: null,
  });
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

async function readRow(userId: number): Promise<SmtpRow | null> {
  return getDatabase().get<SmtpRow>(
    `SELECT smtp_enabled, smtp_host, smtp_port, smtp_secure, smtp_user, smtp_pass_enc, smtp_from
     FROM users WHERE id = ?`,
    [userId],
  );
}
