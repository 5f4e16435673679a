import type { CompanySearch } from '../../../../contract/partners.ts';
import { apiClient } from '../../api/client.ts';
import { companySearches, keepSearches } from '../../stores/companySearches.ts';

/*
 * The companies that were looked up: the browser remembers each once, the server every search.
 */

const most = 100;

/** Puts a company first, here and on the server; neither failing holds anybody up. */
export function remember(cui: string, denumire: string): void {
  const entry = { id: Date.now(), cui, denumire: denumire || '-', searched_at: new Date().toISOString() };
  keepSearches([entry, ...companySearches().filter((one) => one.cui !== cui)].slice(0, most));
  apiClient.saveCifHistory(cui, denumire).catch(ignored);
}

export function forget({ id, cui }: CompanySearch): void {
  keepSearches(companySearches().filter((one) => one.cui !== cui));
  apiClient.deleteCifHistory(id).catch(ignored);
}

export function forgetAll(): void {
  keepSearches([]);
  apiClient.clearCifHistory().catch(ignored);
}

function ignored(): void {
  // The search itself has worked; only the list of earlier ones lacks it or keeps it.
}
