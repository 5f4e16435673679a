import type { Done } from './replies.ts';

/** A company that the user has looked up. */
export interface CompanySearch {
  id: number;
  cui: string;
  /** "-" when it was searched without a name. */
  denumire: string | null;
  searched_at: string;
}

/** The answer of GET /api/cif-history, newest first. */
export interface CompanySearchPage {
  items: CompanySearch[];
  total: number;
  page: number;
  limit: number;
}

/** What the user has looked up, below /api. */
export interface CompanySearchRoutes {
  'GET /cif-history': CompanySearchPage;
  'POST /cif-history': { ok: true };
  'DELETE /cif-history/:id': { ok: true };
  'DELETE /cif-history': { ok: true };
}

/** Partners whose balance the user expects to be zero at the end of every month, below /api. */
export interface ZeroBalanceRoutes {
  /** By name. */
  'GET /parteneri-sold-zero': (ZeroBalancePartner & { created_at: string })[];
  'POST /parteneri-sold-zero': ZeroBalancePartner;
  'DELETE /parteneri-sold-zero/:id': Done;
}

export interface ZeroBalancePartner {
  id: number;
  cui: string;
  denumire: string | null;
}
