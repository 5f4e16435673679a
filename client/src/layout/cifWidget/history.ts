import type { CompanySearch } from '../../../../contract/partners.ts';
import { apiClient } from '../../api/client.ts';

/*
 * The companies that were looked up: the browser remembers each once, the server every search.
 */

const key = 'cv_cif_widget_history';
const most = 100;

export function localHistory(): CompanySearch[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(key) ?? '[]');
    return Array.isArray(kept) ? (kept as CompanySearch[]) : [];
  } catch {
    return [];
  }
}

/** Puts a company first, here and on the server; neither failing holds anybody up. */
export function remember(cui: string, denumire: string): void {
  const entry = { id: Date.now(), cui, denumire: denumire || '-', searched_at: new Date().toISOString() };
  keep([entry, ...localHistory().filter((one) => one.cui !== cui)].slice(0, most));
  apiClient.saveCifHistory(cui, denumire).catch(ignored);
}

export function forget({ id, cui }: CompanySearch): void {
  keep(localHistory().filter((one) => one.cui !== cui));
  apiClient.deleteCifHistory(id).catch(ignored);
}

export function forgetAll(): void {
  keep([]);
  apiClient.clearCifHistory().catch(ignored);
}

function keep(history: CompanySearch[]): void {
  try {
    if (history.length > 0) localStorage.setItem(key, JSON.stringify(history));
    else localStorage.removeItem(key);
  } catch {
    // Without storage the server's list serves alone.
  }
}

function ignored(): void {
  // The search itself has worked; only the list of earlier ones lacks it or keeps it.
}
