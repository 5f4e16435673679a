/*
 * Works out the figures on site visits, widget installs and account activity that administrators
 * see. The two long reports walk through their time in spans from monthAfterMonth and add up
 * partial results in maps, so that no single query has to cover the whole period. Sorting and
 * cutting to the top entries wait until the last span is in, since a later span can still change
 * the order.
 */
import { visitorSource } from '../../../contract/administration.ts';
import type {
  SiteVisit,
  TrafficRoutes,
  UsagePeriod,
  UserActivity,
  WidgetInstall,
} from '../../../contract/traffic.ts';
import { getDatabase } from '../../config/database.ts';
import { databaseTime, isoFromDatabase, romanianDate } from '../../utils/clock.ts';
import { startOfPeriod, monthAfterMonth } from './periods.ts';
import { ownSite } from './widgetTracker.ts';

/** Who opened the public pages in the last days, and where they came from. */
export async function siteVisits(days: number): Promise<TrafficRoutes['GET /admin/vizite']> {
  const db = getDatabase();
  const since = databaseTime(new Date(Date.now() - days * 86_400_000));
  // Visitors are told apart by address alone. A visit without one adds to the total but not to the
  // unique visitors.
  const visitors = new Set<string>();
  const sources = new Map<string, number>();
  /** By campaign and page before: addresses take their time to read. */
  const known = new Map<string, string>();
  const pages = new Map<string | null, number>();
  let total = 0;
  const count = <Key>(counts: Map<Key, number>, key: Key) => counts.set(key, (counts.get(key) ?? 0) + 1);
  // Each span includes its start and excludes its end, so a visit exactly on a border is counted
  // once. For 70 days there are three: 30 days, 30 days, and the open rest.
  for await (const span of monthAfterMonth(since)) {
    const visits = await db.all<Omit<SiteVisit, 'ts' | 'sursa'>>(
      'SELECT path, referrer, utm, ip FROM site_visits WHERE ts >= ? AND ts < ?',
      span,
    );
    total += visits.length;
    for (const { path, ip, ...origin } of visits) {
      if (ip !== null) visitors.add(ip);
      count(pages, path);
      // The zero character keeps the two parts apart: without it "ab" with "c" and "a" with "bc"
      // would share one entry.
      const key = `${origin.utm}\0${origin.referrer}`;
      const source = known.get(key) ?? sourceOf(origin);
      known.set(key, source);
      count(sources, source);
    }
  }
  // A query of its own, because the loop above does not read the times. It brings at most the 200
  // latest visits, while the totals cover them all.
  const recent = await db.all<Omit<SiteVisit, 'sursa'>>(
    'SELECT ts, path, referrer, utm, ip FROM site_visits WHERE ts >= ? ORDER BY ts DESC, id DESC LIMIT 200',
    [since],
  );
  return {
    zile: days,
    total,
    unici: visitors.size,
    surse: [...sources].map(([sursa, n]) => ({ sursa, n })).sort((a, b) => b.n - a.n),
    pagini: [...pages]
      .map(([path, n]) => ({ path, n }))
      .sort((a, b) => b.n - a.n || ((a.path ?? '') < (b.path ?? '') ? -1 : 1))
      .slice(0, 20),
    recente: recent.map((visit) => ({ ...visit, sursa: sourceOf(visit) })),
  };
}

type Origin = Pick<SiteVisit, 'utm' | 'referrer'>;

/**
 * When visitorSource names nothing, the first 40 characters of the referrer stand in. A null or
 * empty referrer ends as "(direct)".
 */
function sourceOf({ utm, referrer }: Origin): string {
  return visitorSource(utm, referrer, ownSite()) ?? (referrer ? referrer.slice(0, 40) : '(direct)');
}

/** The sites seen last come first. */
export async function widgetInstalls(): Promise<TrafficRoutes['GET /admin/widget-installs']> {
  const installs = await getDatabase().all<WidgetInstall>(
    `SELECT domain, first_seen, last_seen, COALESCE(hits, 0) AS hits, COALESCE(searches, 0) AS searches, last_url
     FROM widget_installs ORDER BY last_seen DESC, id DESC`,
  );
  // Adds up in memory over the rows already loaded, so the totals always agree with the list
  // returned beside them.
  const sum = (count: 'hits' | 'searches') => installs.reduce((total, install) => total + install[count], 0);
  return { count: installs.length, totalHits: sum('hits'), totalSearches: sum('searches'), installs };
}

/** The hundred who did the most. */
export async function usageRanking(period: UsagePeriod): Promise<TrafficRoutes['GET /admin/usage']> {
  const since = startOfPeriod(period);
  const done = new Map<number, Usage>();
  for await (const span of monthAfterMonth(since)) {
    const counted = await getDatabase().all<Usage>(
      `SELECT user_id, COUNT(*) AS actiuni, COUNT(CASE WHEN action LIKE 'upload%' THEN 1 END) AS uploaduri,
         COUNT(CASE WHEN action LIKE 'export%' THEN 1 END) AS exporturi, MAX(created_at) AS ultima
       FROM audit_log WHERE created_at >= ? AND created_at < ? GROUP BY user_id`,
      span,
    );
    for (const usage of counted) {
      // The newer row takes over the counts so far and replaces the older one: 5 actions in one
      // span and 3 in the next make 8. Its "ultima" needs no comparison, because spans run forward
      // in time and the newer row holds the later moment.
      const earlier = done.get(usage.user_id);
      for (const count of ['actiuni', 'uploaduri', 'exporturi'] as const)
        usage[count] += earlier?.[count] ?? 0;
      done.set(usage.user_id, usage);
    }
  }
  // Equal counts are ordered by the more recent activity.
  const most = [...done.values()]
    .sort((a, b) => b.actiuni - a.actiuni || (a.ultima > b.ultima ? -1 : 1))
    .slice(0, 100);
  // The leading 0 keeps the list from being empty when nobody did anything, as IN () is not
  // standard SQL.
  const users = await getDatabase().all<Pick<UserActivity, 'id' | 'email' | 'name'>>(
    `SELECT id, email, name FROM users WHERE id IN (${['0', ...most.map(({ user_id }) => user_id)].join(', ')})`,
  );
  const known = new Map(users.map((user) => [user.id, user]));
  // The stored start is in UTC and would show the evening before: 2024-05-31 21:00:00 is midnight
  // of 1 June in Romania, so this gives "2024-06-01 00:00:00".
  const de_la = `${romanianDate(new Date(isoFromDatabase(since)))} 00:00:00`;
  return {
    period,
    users: most.flatMap(({ user_id, ...usage }) => {
      // Activity whose account is no longer in the users table is dropped here, after the cut, so
      // fewer than a hundred may come back. The order is that of the ranking, not of the users
      // query.
      const user = known.get(user_id);
      return user ? [{ ...user, ...usage, de_la }] : [];
    }),
  };
}

type Usage = Pick<UserActivity, 'actiuni' | 'uploaduri' | 'exporturi' | 'ultima'> & { user_id: number };
