/*
 * Fetches the e-invoice client's credentials with the user's remote token and writes them into the
 * shared `settings.efactura`. Each failure throws before that write, so the settings stay as they
 * were.
 */
import type { EfacturaClient } from '../../../contract/efactura.ts';
import { settings } from '../../config/settings.ts';
import { textOf } from '../../utils/records.ts';
import { getRemoteToken, remoteApiRequest } from '../accounts/webAccount.ts';
import { isConfigured } from './authorisation.ts';

/** A desktop installation has no registration of its own: it asks the web service, and keeps the answer in memory. */
export async function loadDesktopEfacturaCredentials(userId: number): Promise<void> {
  if (!settings.desktop || isConfigured()) return;
  const token = await getRemoteToken(userId);
  if (!token) {
    throw new Error('Sesiunea cu serverul lipsește — deconectează-te și autentifică-te din nou.');
  }
  const { status, body } = await remoteApiRequest('/api/efactura/desktop-credentials', 'GET', { token });
  // Comes before the general check, which would show the server's own error instead of asking for
  // a new login.
  if (status === 401) {
    throw new Error('Sesiunea cu serverul a expirat — deconectează-te și autentifică-te din nou.');
  }
  const { clientId, clientSecret, redirectUri } = body as Partial<Record<keyof EfacturaClient, unknown>>;
  // Success needs a client id, too: a 200 without one throws, and with no error text the message
  // ends in "(HTTP 200)".
  if (status < 200 || status > 299 || !textOf(clientId)) {
    throw new Error(textOf(body.error) || `Serverul nu a livrat credențialele (HTTP ${status}).`);
  }
  // Changes the existing object in place, so its other fields stay.
  Object.assign(settings.efactura, {
    clientId: textOf(clientId),
    clientSecret: textOf(clientSecret),
    redirectUri: textOf(redirectUri),
  });
}
