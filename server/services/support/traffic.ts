import { visitorSource } from '../../../contract/administration.ts';
import type {
  SiteVisit,
  TrafficRoutes,
  UsagePeriod,
  UserActivity,
  WidgetInstall,
} from '../../../contract/traffic.ts';
import { getDatabase } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { startOfPeriod } from './periods.ts';
import { ownSite } from './widgetTracker.ts';

/** Who opened the public pages in the last days, and where they came from. */
export async function siteVisits(days: number): Promise<TrafficRoutes['GET /admin/vizite']> {
  const db = getDatabase();
  const since = [databaseTime(new Date(Date.now() - days * 86_400_000))];
  const visits = await db.get<{ total: number; visitors: number }>(
    'SELECT COUNT(*) AS total, COUNT(DISTINCT ip) AS visitors FROM site_visits WHERE ts >= ?',
    since,
  );
  const origins = await db.all<Origin & { n: number }>(
    'SELECT utm, referrer, COUNT(*) AS n FROM site_visits WHERE ts >= ? GROUP BY utm, referrer',
    since,
  );
  const sources = new Map<string, number>();
  for (const { n, ...origin } of origins) {
    const source = sourceOf(origin);
    sources.set(source, (sources.get(source) ?? 0) + n);
  }
  const recent = await db.all<Omit<SiteVisit, 'sursa'>>(
    'SELECT ts, path, referrer, utm, ip FROM site_visits WHERE ts >= ? ORDER BY ts DESC, id DESC LIMIT 200',
    since,
  );
  return {
    zile: days,
    total: visits?.total ?? 0,
    unici: visits?.visitors ?? 0,
    surse: [...sources].map(([sursa, n]) => ({ sursa, n })).sort((a, b) => b.n - a.n),
    pagini: await db.all(
      'SELECT path, COUNT(*) AS n FROM site_visits WHERE ts >= ? GROUP BY path ORDER BY n DESC, path LIMIT 20',
      since,
    ),
    recente: recent.map((visit) => ({ ...visit, sursa: sourceOf(visit) })),
  };
}

type Origin = Pick<SiteVisit, 'utm' | 'referrer'>;

function sourceOf({ utm, referrer }: Origin): string {
  return visitorSource(utm, referrer, ownSite()) ?? (referrer ? referrer.slice(0, 40) : '(direct)');
}

/** The sites seen last come first. */
export async function widgetInstalls(): Promise<TrafficRoutes['GET /admin/widget-installs']> {
  const installs = await getDatabase().all<WidgetInstall>(
    `SELECT domain, first_seen, last_seen, COALESCE(hits, 0) AS hits, COALESCE(searches, 0) AS searches, last_url
     FROM widget_installs ORDER BY last_seen DESC, id DESC`,
  );
  const sum = (count: 'hits' | 'searches') => installs.reduce((total, install) => total + install[count], 0);
  return { count: installs.length, totalHits: sum('hits'), totalSearches: sum('searches'), installs };
}

/** The hundred who did the most. */
export async function usageRanking(period: UsagePeriod): Promise<TrafficRoutes['GET /admin/usage']> {
  const since = startOfPeriod(period);
  const users = await getDatabase().all<Omit<UserActivity, 'de_la'>>(
    `SELECT users.id, users.email, users.name, done.actiuni, done.uploaduri, done.exporturi, done.ultima
     FROM (SELECT user_id, COUNT(*) AS actiuni, COUNT(CASE WHEN action LIKE 'upload%' THEN 1 END) AS uploaduri,
         COUNT(CASE WHEN action LIKE 'export%' THEN 1 END) AS exporturi, MAX(created_at) AS ultima
       FROM audit_log WHERE created_at >= ? GROUP BY user_id) done
     JOIN users ON users.id = done.user_id ORDER BY done.actiuni DESC, done.ultima DESC LIMIT 100`,
    [since],
  );
  return { period, users: users.map((user) => ({ ...user, de_la: since })) };
}
