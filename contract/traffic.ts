/** How the system is reached and used, below /api and for administrators alone. */
export interface TrafficRoutes {
  /** Of the last `zile` days. */
  'GET /admin/vizite': {
    zile: number;
    total: number;
    /** Different network addresses. */
    unici: number;
    surse: { sursa: string; n: number }[];
    pagini: { path: string | null; n: number }[];
    recente: SiteVisit[];
  };
  /** Other sites with the company search. */
  'GET /admin/widget-installs': {
    count: number;
    totalHits: number;
    totalSearches: number;
    installs: WidgetInstall[];
  };
  /** Who did the most in the period, by the journal. */
  'GET /admin/usage': { period: UsagePeriod; users: UserActivity[] };
}

export interface SiteVisit {
  ts: string;
  path: string | null;
  referrer: string | null;
  utm: string | null;
  ip: string | null;
  sursa: string;
}

export interface WidgetInstall {
  domain: string;
  first_seen: string;
  last_seen: string;
  hits: number;
  searches: number;
  last_url: string | null;
}

/** From the beginning of the Romanian day, month or year. */
export const usagePeriods = ['today', 'month', 'year'] as const;
export type UsagePeriod = (typeof usagePeriods)[number];

export interface UserActivity {
  id: number;
  email: string;
  name: string | null;
  actiuni: number;
  uploaduri: number;
  exporturi: number;
  ultima: string;
  /** When the period began, by the Romanian clock. */
  de_la: string;
}
