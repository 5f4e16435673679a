import type { IncomingMessage } from 'node:http';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { databaseTime } from '../../utils/clock.ts';

/**
 * Counts one load of the search widget's script, or one search made through it, for the site that embeds it.
 * Returns at once; a count that fails is lost without a word, because the visitor's request matters more.
 */
export function recordWidgetEvent(request: Pick<IncomingMessage, 'headers'>, type = 'load'): void {
  const { referer, origin } = request.headers;
  count(referer || origin || '', type).catch(() => undefined);
}

async function count(address: string, type: string): Promise<void> {
  const domain = hostOf(address);
  if (!domain || ownHosts().includes(domain)) return;
  const db = getDatabase();
  const now = databaseTime();
  const url = address.slice(0, 500);
  const hits = type === 'load' ? 1 : 0;
  const searches = type === 'search' ? 1 : 0;

  const { changes } = await db.run(
    `UPDATE widget_installs
     SET last_seen = ?, hits = hits + ?, searches = searches + ?, last_url = ?
     WHERE domain = ?`,
    [now, hits, searches, url, domain],
  );
  if (changes > 0) return;
  const known = await db.get<{ today: number }>(
    'SELECT COUNT(*) AS today FROM widget_installs WHERE first_seen >= ?',
    [databaseTime(new Date(Date.now() - 86_400_000))],
  );
  if ((known?.today ?? 0) >= newSitesADay) return;
  await db.run(
    `INSERT INTO widget_installs (domain, first_seen, last_seen, hits, searches, last_url)
     VALUES (?, ?, ?, ?, ?, ?)`,
    [domain, now, now, hits, searches, url],
  );
}

/** A visitor can name any site as the one that he comes from. */
const newSitesADay = 100;

function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).hostname : '';
}

/** Pages of the web service itself, and those of somebody who tries the widget at home. */
function ownHosts(): string[] {
  const bare = ownSite();
  return [bare, `www.${bare}`, `app.${bare}`, 'localhost', '127.0.0.1'];
}

/** The web service's own host, without "www". */
export function ownSite(): string {
  return hostOf(settings.publicBaseUrl || settings.webServiceUrl).replace(/^(www|app)\./, '');
}
