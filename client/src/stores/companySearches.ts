import type { CompanySearch } from '../../../contract/partners.ts';

const key = 'cv_cif_widget_history';

/** The companies that were looked up in this browser, the latest first. */
export function companySearches(): CompanySearch[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(key) ?? '[]');
    return Array.isArray(kept) ? (kept as CompanySearch[]) : [];
  } catch {
    return [];
  }
}

export function keepSearches(history: CompanySearch[]): void {
  try {
    if (history.length > 0) localStorage.setItem(key, JSON.stringify(history));
    else localStorage.removeItem(key);
  } catch {
    // Without storage the server's list serves alone.
  }
}
