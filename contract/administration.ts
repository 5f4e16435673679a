import type { Download, Done, Paging } from './replies.ts';

/** Accounts as administrators see them, below /api; no key, hash or token is among it. */
export interface AdminUserRoutes {
  /** The newest first. */
  'GET /admin/users': { users: ListedUser[] } & Paging;
  'GET /admin/users/export': Download;
  'GET /admin/users/:id': UserDetail;
  'PUT /admin/users/:id': Done;
  'GET /admin/stats': SystemCounts;
}

export interface ListedUser extends SignUpSource {
  id: number;
  email: string;
  name: string | null;
  company_name: string | null;
  cui: string | null;
  role: string;
  is_active: 0 | 1;
  has_api_key: boolean;
  created_at: string;
  updated_at: string;
  last_login: string | null;
  last_activity: string | null;
  imports_count: number;
  failed_imports_count: number;
  /** D394 and D390. */
  d394_imports_count: number;
  firme_count: number;
}

/** Where somebody came from who made an account. */
export interface SignUpSource {
  signup_referrer: string | null;
  signup_landing: string | null;
  signup_utm: string | null;
}

export interface UserDetail {
  user: Pick<
    ListedUser,
    'id' | 'email' | 'name' | 'company_name' | 'cui' | 'role' | 'is_active' | 'created_at' | 'updated_at'
  > & { email_notifications: 0 | 1; api_key_last6: string | null };
  /** The default firm first, then by name. */
  firme: { cui: string; denumire: string | null }[];
  imports: {
    id: number;
    company_name: string | null;
    cui: string | null;
    perioada: string | null;
    status: string;
    errors_count: number;
    warnings_count: number;
    ok_count: number;
    data_import: string;
  }[];
  d394Imports: {
    id: number;
    company_name: string | null;
    cui: string | null;
    luna: number | null;
    an: number | null;
    tip_declaratie: string;
    data_import: string;
  }[];
  /** The 50 latest entries of the journal. */
  activity: {
    action: string;
    entity_type: string | null;
    details: string | null;
    ip_address: string | null;
    created_at: string;
  }[];
}

export interface SystemCounts {
  totalUsers: number;
  activeUsers: number;
  totalImports: number;
  totalD394: number;
  recentUsers: Pick<ListedUser, 'id' | 'email' | 'name' | 'company_name' | 'created_at'>[];
  recentActivity: object[];
}

/**
 * Where a visitor came from, by the campaign in the address and the page before; null when neither says so. The
 * service's own pages are "(intern)".
 */
export function visitorSource(utm: string | null, referrer: string | null, ownHost: string): string | null {
  const campaign = utm?.match(/utm_source=([^&]+)/)?.[1];
  if (campaign) return decoded(campaign);
  if (utm?.includes('gclid=')) return 'google-ads';
  if (utm?.includes('fbclid=')) return 'facebook-ads';
  if (!referrer || !URL.canParse(referrer)) return null;
  const host = new URL(referrer).hostname.replace(/^www\./, '');
  const known = knownSites.find(([part]) => host.includes(part));
  if (known) return known[1];
  return ownHost && (host === ownHost || host.endsWith(`.${ownHost}`)) ? '(intern)' : host;
}

const knownSites = [
  ['google.', 'google'],
  ['facebook.', 'facebook'],
  ['fb.', 'facebook'],
  ['instagram.', 'instagram'],
  ['linkedin.', 'linkedin'],
  ['youtube.', 'youtube'],
  ['bing.', 'bing'],
] as const;

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
