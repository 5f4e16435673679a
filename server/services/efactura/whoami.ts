import { signLink } from '../../base/tokens.ts';
import { settings } from '../../config/settings.ts';
import { hexSerial, nameByCertificate } from './signatures.ts';

/**
 * The tax authority's tokens do not say who holds a certificate; the browser can. It is sent to an address of its own,
 * where the proxy asks for the certificate and hands its subject and serial number on (`server/nginx/certificat.conf`).
 */

/** Null where the server has no such address. */
export function buildWhoamiLink(userId: number, returnPath = usualPath): string | null {
  const { url, proxySecret } = settings.whoami;
  if (!url || !proxySecret) return null;
  return `${url}/whoami?t=${signLink('whoami', { uid: userId, d: returnPath }, 600)}`;
}

export const usualPath = '/app/setari';

/** What became of a look at a certificate, as the page that follows is told. */
export type WhoamiOutcome = 'ok' | 'nomatch' | 'nocert';

/** Names the user's signatures of this certificate after its holder. */
export async function nameSignatures(
  userId: number,
  certificate: { subject: string; serial: string },
): Promise<WhoamiOutcome> {
  const holder = dnCn(certificate.subject);
  const serial = hexSerial(certificate.serial);
  if (!holder || !serial) return 'nocert';
  return (await nameByCertificate(userId, serial, holder)) > 0 ? 'ok' : 'nomatch';
}

/** The CN of a distinguished name as RFC 2253 writes it: commas escaped, and letters beyond English as "\C8\98". */
export function dnCn(name: string): string {
  const [, value = ''] = /(?:^|,)\s*CN=((?:\\.|[^\\,])*)/i.exec(name) ?? [];
  return value
    .replace(/(?:\\[\da-f]{2})+/gi, (bytes) =>
      Buffer.from(bytes.replaceAll('\\', ''), 'hex').toString('utf8'),
    )
    .replace(/\\(.)/g, '$1')
    .trim();
}
