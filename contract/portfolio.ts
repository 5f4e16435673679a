import type { Download } from './replies.ts';

/** What the books of a firm come to, from the beginning of their latest year to their end; amounts in lei. */
export interface FirmSynthesis {
  /** As its latest file writes it. */
  cui: string;
  firma: string;
  /** The latest file. */
  import_id: number;
  /** Its last month, as "03/2025", and as the number 202503. */
  ultima_luna: string;
  ultima_luna_num: number;
  /** How many months it covers: who files by the quarter is late by quarters. */
  luni_perioada: number;
  /** Net of discounts and corrections. */
  cifra_afaceri: number;
  /** The months of that year up to then, as "2025-01", that no file covers: turnover and salaries lack them. */
  luni_lipsa: string[];
  /** Since 1 January; below zero: a loss. Where months are missing, what account 121 holds. */
  profit_pierdere: number;
  are_salariati: boolean;
  datorii_stat: number;
  /** What the latest period's payments left of the debts with which it began. */
  datorii_stat_restante: number;
  active_nete: number;
  capital_social: number;
  /** Net assets are not below half the capital, and there is a profit to distribute. */
  eligibil_dividende: boolean;
  imprumut_asociati: number;
  sold_casa: number;
  sold_casa_peste_limita: boolean;
  total_activ: number;
  /** As far as turnover and assets tell; the third criterion is the number of employees. */
  audit_obligatoriu: 'Da' | 'Posibil' | 'Nu';
  /** At the tax authority; null while it is silent, "—" for a firm that it doesn't know. */
  stare_anaf: string | null;
  stare_anaf_label: string | null;
  data_inactivare: string | null;
  /** The same of the trade register. */
  stare_onrc: string | null;
  stare_onrc_label: string | null;
  stare_onrc_negative: boolean;
  nr_importuri_ytd: number;
}

/** Lei of turnover and of assets, above which a firm meets the criterion for a statutory audit. */
export interface AuditLimits {
  cifra_afaceri: number;
  total_activ: number;
}

/** A client company with its latest file and declaration, and what that file holds. */
export interface PortfolioClient {
  /** As its latest file writes it. */
  cui: string;
  client: string;
  judet: string | null;
  oras: string | null;
  firma_id: number | null;
  /** As "3/2024". */
  ultima_luna_saft: string;
  import_id: number;
  ultima_decl: string | null;
  ultima_decl_tip: 'D390' | 'D394' | null;
  nr_note_contabile: number;
  nr_facturi_vanzare: number;
  nr_facturi_cumparare: number;
  nr_conturi_bancare: number;
  /** Null where the file holds no journal that could tell. */
  are_salariati: boolean | null;
  /** Below zero where more was paid out than there was; null where the file holds no accounts. */
  sold_casa: number | null;
  email_saft: string | null;
  /** What the user has noted; it goes before the one of the file. */
  email: string | null;
}

/** Registries whose part of the reply is missing because they were silent. */
interface Unanswered {
  surse_fara_raspuns: string[];
}

/** All firms of a user side by side, below /api. */
export interface PortfolioRoutes {
  'GET /sinteza-firme': {
    sold_casa_legal: number;
    praguri_audit: AuditLimits;
    firme: FirmSynthesis[];
    /** Those whose files hold no figures: non-residents, other charts of accounts, missing sections. */
    fara_date: { cui: string; denumire: string }[];
  } & Unanswered;
  'GET /sinteza-firme/export': Download;
  'GET /portofoliu': { clienti: PortfolioClient[] } & Unanswered;
  'PUT /portofoliu/email': { success: true; email: string | null };
}
