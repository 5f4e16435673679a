import nodemailer from 'nodemailer';
import { settings } from '../../config/settings.ts';
import { noteUnset } from '../../config/unset.ts';
import { codeOf, messageOf } from '../../utils/errors.ts';
import { isNearby } from '../outside/publicAddress.ts';
import type { Mail } from './frame.ts';

export { wrapTemplate } from './frame.ts';

/** A user's own server for one send; the password is in clear text and held for that send only. */
export interface SmtpConfig {
  host: string;
  /** The host's name for its certificate, where `host` is an address. */
  servername?: string;
  /** 587 when absent or 0. */
  port?: number | null;
  /** Implicit TLS; when not given, exactly on port 465. */
  secure?: boolean;
  user: string;
  pass: string;
  /** The user name is the sender when this is empty. */
  from?: string | null;
}

export interface Attachment {
  filename: string;
  content: Buffer;
  contentType: string;
}

export interface SendOptions {
  replyTo?: string;
  stopAddress?: string;
  attachments?: Attachment[];
  smtpConfig?: SmtpConfig;
}

/** Sends one HTML mail to one address. Null when nothing was sent; it never fails. */
export async function sendEmail(to: string, subject: string, html: string, options: SendOptions = {}) {
  const { replyTo, stopAddress, attachments, smtpConfig } = options;
  const transporter = await (smtpConfig ? buildTransporterFromConfig(smtpConfig) : getTransporter());
  if (!transporter) return null;
  try {
    const delivery = await transporter.sendMail({
      from: smtpConfig ? smtpConfig.from || smtpConfig.user : settings.smtp.from || defaultSender,
      // As records, so that a comma in an address never makes two recipients of one.
      to: { name: '', address: to },
      ...(replyTo ? { replyTo: { name: '', address: replyTo } } : {}),
      subject,
      html,
      ...(attachments?.length ? { attachments } : {}),
      headers: { 'X-PM-Message-Stream': 'outbound', ...(stopAddress && stoppedInOneClick(stopAddress)) },
    });
    console.log(inOneLine(`[Email] Sent to ${to}: ${subject} (${delivery.messageId})`));
    return delivery;
  } catch (error) {
    console.error(inOneLine(`[Email] Failed to send to ${to}:`), inOneLine(messageOf(error)));
    return null;
  }
}

/** Mail programs then send a POST to the address, without opening it. */
function stoppedInOneClick(address: string) {
  return { 'List-Unsubscribe': `<${address}>`, 'List-Unsubscribe-Post': 'List-Unsubscribe=One-Click' };
}

/** Connects and logs in without sending anything. What the other side said stays in the log. */
export async function verifySmtpConfig(
  cfg: SmtpConfig,
): Promise<{ ok: true } | { ok: false; error: string; refusedLogin?: boolean }> {
  const transporter = await buildTransporterFromConfig(cfg);
  if (!transporter) return { ok: false, error: 'Configurare SMTP incompletă' };
  try {
    await transporter.verify();
    return { ok: true };
  } catch (error) {
    console.error('[Email] Server not usable:', inOneLine(messageOf(error)));
    // Of the operator's own network nobody learns that a mail server stands there.
    if (isLackOfTls(error) && !(await isNearby(cfg.host))) return { ok: false, error: unencrypted };
    return codeOf(error) === 'EAUTH'
      ? { ok: false, error: 'serverul a refuzat utilizatorul sau parola.', refusedLogin: true }
      : { ok: false, error: noMailServer };
  }
}

/** Says of a closed port what it says of one where something else answers. */
export const noMailServer =
  'la adresa și portul indicate nu răspunde un server de email. Verificați și opțiunea SSL/TLS.';

const unencrypted =
  'conexiunea cu serverul nu a putut fi criptată (STARTTLS), așa că parola nu i-a fost trimisă. Încercați portul 465, cu opțiunea SSL/TLS.';

/** The server has greeted, but does not go on in secret. */
function isLackOfTls(error: unknown): boolean {
  return (
    codeOf(error) === 'ETLS' && error instanceof Error && 'command' in error && error.command === 'STARTTLS'
  );
}

/** Whether the system's own server is there to send through. */
export function isDefaultSmtpAvailable(): boolean {
  const { host, user, pass } = settings.smtp;
  return Boolean(host && user && pass);
}

/** Sends one of the mails that the system writes (each subject's `mails.ts`). */
export function sendMail(to: string, { subject, html, ...options }: Mail) {
  return sendEmail(to, subject, html, options);
}

/** A job whose mails were all refused has failed, though the next run sends them. Where there is no mail it has not. */
export function requireSent(sent: number, wanted: number): void {
  if (wanted > 0 && sent === 0 && isDefaultSmtpAvailable())
    throw new Error('Niciun e-mail nu a putut fi trimis.');
}

/** Addresses and servers' replies are what strangers wrote: no line of the log may look like another. */
function inOneLine(text: string): string {
  return text.replace(/\p{Cc}+/gu, ' ');
}

const defaultSender = 'Corvanta <no-reply@corvanta.ro>';

async function getTransporter() {
  const transporter = await buildTransporterFromConfig(settings.smtp);
  if (!transporter) {
    const told = '[Email] SMTP not configured — emails disabled. Set SMTP_HOST, SMTP_USER, SMTP_PASS in .env';
    // Who has named a server misses the mails.
    if (settings.smtp.host) console.warn(told);
    else noteUnset(told);
  }
  return transporter;
}

async function buildTransporterFromConfig(cfg: { [field in keyof SmtpConfig]: SmtpConfig[field] | null }) {
  const { host, user, pass } = cfg;
  if (!host || !user || !pass) return null;
  const port = cfg.port || 587;
  return nodemailer.createTransport({
    host,
    servername: cfg.servername ?? undefined,
    port,
    secure: cfg.secure ?? port === 465,
    // Passwords and reset links are for nobody on the way.
    requireTLS: !(await isNearby(host)),
    auth: { user, pass },
    forceAuth: true,
    // A request may wait for the mail it sends, so a silent server is given up early.
    connectionTimeout: 5_000,
    greetingTimeout: 5_000,
    socketTimeout: 10_000,
  });
}
