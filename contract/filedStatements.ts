import type { StatementSearch, StatementYear } from './publicRegistries.ts';

/** The published statements of every company as administrators see them, below /api/admin/sf. */
export interface FiledStatementRoutes {
  'GET /admin/sf/istoric': FiledHistory;
  'GET /admin/sf/cauta': StatementSearch;
  /** The last year of which there are any; null when there are none at all. */
  'GET /admin/sf/ultimul-an': { an: number | null };
}

export interface FiledHistory {
  cui: string;
  /** Of the newest year. */
  denumire: string | null;
  /** Newest first. */
  ani: FiledYear[];
}

export interface FiledYear extends StatementYear {
  /** All that the form holds, in its order. */
  indicatori: FiledIndicator[];
}

export interface FiledIndicator {
  cod: string;
  /** The code itself where nobody says what it stands for. */
  eticheta: string;
  valoare: number;
}
