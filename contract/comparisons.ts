import type { CompanionType } from './uploads.ts';
import type { Done } from './replies.ts';
import type { ResultCounts, ResultStatus } from './results.ts';

/** Declarations beside the import of the same company and period, below /api. */
export interface ComparisonRoutes {
  /** A form with the file `declarationFile`, `importId` and perhaps `declarationType`. */
  'POST /declaratii/compare': DeclarationComparisonResult;
  /** Newest first. */
  'GET /declaratii/comparisons/:importId': ComparisonSummary[];
  'GET /declaratii/comparison/:id': ComparisonDetail;
  'DELETE /declaratii/comparison/:id': Done;
  /** Takes the declaration that has replaced the compared one; the new comparison takes the place of the old. */
  'POST /declaratii/comparison/:id/again': { id: number };
  /** The query `rowIndex` names the row by its place among all results of the comparison. */
  'GET /declaratii/comparison/:id/partners': ComparisonPartners;
  /** The query `mismatchOnly=1` leaves out partners that are classed alike. */
  'GET /declaratii/comparison/:id/ai-mismatch': AiMismatchResult;
}

export interface CorrelationRoutes {
  'GET /correlatie/matching': MatchingImports;
  'GET /correlatie/:d394Id/:saftId': D394CorrelationResult;
}

/** One figure of a declaration beside what the audit file leads to. */
export interface ComparisonCheck {
  verificare: string;
  valoare_declaratie: number | null;
  valoare_saft: number | null;
  /** What is declared, less what the audit file says. */
  diferenta: number | null;
  status: ResultStatus;
  /** Of a VAT return only: the row as printed, as the XML names it, and its caption. */
  d300_rand?: string;
  d300_element?: string;
  d300_label?: string | null;
  /** 2 for the base, 3 for the VAT. */
  coloana?: 2 | 3;
  surse_saft?: string | null;
  /**
   * A tax code whose row in the return is not certain: what stands under it may explain a difference. Of very many, the last
   * row has all others together, under "…".
   */
  cod_taxa?: string;
  /** Why the comparison failed. */
  detalii?: string;
}

export interface DeclarationHeader {
  cui?: string;
  den?: string;
  luna?: string;
  an?: string;
  /** L for a month, T a quarter, S half a year, A a year; a D390 is always monthly. */
  tip_D394?: string;
  tip_decont?: string;
}

export interface DeclarationComparisonResult {
  tip: string;
  /** The whole return as it was read. */
  d300_data?: object;
  d394_data?: DeclarationHeader & { total_plata?: string };
  d390_data?: DeclarationHeader;
  saft_cui?: string | null;
  saft_perioada?: string | null;
  company_tax_type?: string | null;
  company_on_cash_vat?: boolean;
  comparatii: ComparisonCheck[];
  summary: ResultCounts;
  /** The comparison failed; its only row says so too. */
  error?: string;
}

/** Why a comparison's differences may be none. */
export interface ComparisonNotices {
  /** The declaration is of another company or period than the import: nothing can agree. */
  foreign: string | null;
  /** A later upload of the declaration says otherwise than what was compared. */
  is_replaced: boolean;
  /** It was made with the file that the import has replaced, and the declaration is not stored. */
  of_earlier_file: boolean;
}

interface StoredComparison extends ComparisonNotices {
  id: number;
  declaration_type: CompanionType;
  declaration_filename: string | null;
  total_checks: number;
  ok_count: number;
  warning_count: number;
  error_count: number;
  created_at: string;
}

export interface ComparisonSummary extends StoredComparison {
  /** The latest of its declaration, no foreign one and no failure: what it found counts for the import. */
  is_current: boolean;
  /** Why the comparison failed. */
  _error?: string;
}

export interface ComparisonDetail extends StoredComparison {
  user_id: number;
  import_id: number | null;
  declaration_data: DeclarationHeader;
  results: ShownCheck[];
  company_on_cash_vat: boolean;
}

/** With its place in the stored list, by which the breakdown is asked for. */
export type ShownCheck = ComparisonCheck & { rowIndex: number };

/** The partners behind one row. A note says why there are none, or why the declared side is missing. */
export interface PartnerBreakdownResult {
  kind: string | null;
  label: string;
  declType: string;
  partners: PartnerBreakdownLine[];
  totals: PartnerBreakdownTotals | null;
  note: string | null;
}

export interface ComparisonPartners extends PartnerBreakdownResult {
  row: ComparisonCheck;
}

/** Whole lei. */
interface BothSides {
  nr_decl: number;
  nr_saft: number;
  baza_decl: number;
  baza_saft: number;
  tva_decl: number;
  tva_saft: number;
  diff_baza: number;
  diff_tva: number;
  diff_total: number;
}

export interface PartnerBreakdownLine extends BothSides {
  cif: string;
  partener: string;
  /** The partner's code in the import, which leads to his invoices; null where the import lacks him. */
  partner_id: string | null;
  diff_raw: number;
  /** The difference is what rounding to whole lei leaves; it counts as none. */
  ignored: boolean;
}

export interface PartnerBreakdownTotals extends BothSides {
  nr: number;
  nr_ignored: number;
  diff_total_raw: number;
}

/** How purchases are declared: on invoicing (A), on payment (AI), both, or not at all. */
export type VatClass = 'A' | 'AI' | 'mixed' | 'none';

export interface AiMismatchItem {
  cif: string;
  partener: string;
  decl_class: VatClass;
  saft_class: VatClass;
  mismatch: boolean;
  /** What to correct; empty where nothing is. */
  sugestie: string;
  d394: Record<'A_nr' | 'A_baza' | 'A_tva' | 'AI_nr' | 'AI_baza' | 'AI_tva', number>;
  saft: Record<
    'normal_nr' | 'normal_baza' | 'normal_tva' | 'cashvat_nr' | 'cashvat_baza' | 'cashvat_tva',
    number
  >;
}

export interface AiMismatchResult {
  items: AiMismatchItem[];
  summary: {
    total_parteneri: number;
    mismatch_count: number;
    decl_a_saft_cashvat: number;
    decl_ai_saft_normal: number;
    mixed: number;
  };
  company_on_cash_vat: boolean;
  note?: string;
}

export interface CorrelatedDeclaration {
  id: number;
  cui: string | null;
  company_name: string | null;
  luna: number | null;
  an: number | null;
  tip_declaratie: string | null;
  /** The kind of its period. */
  tip_d394: string | null;
}

export interface CorrelatedImport {
  id: number;
  cui: string | null;
  company_name: string | null;
  perioada: string | null;
  period_start: number | null;
  period_start_year: number | null;
  period_end: number | null;
  period_end_year: number | null;
}

export interface CorrelationPair {
  d394: CorrelatedDeclaration;
  saft: CorrelatedImport;
  label: string;
}

export interface MatchingImports {
  d394Imports: CorrelatedDeclaration[];
  saftImports: CorrelatedImport[];
  /** Of the same company and period. */
  perechi: CorrelationPair[];
}

type GradedStatus = Exclude<ResultStatus, 'info'>;

/** Differences have no sign here. Rows about one VAT account have a base alone. */
export interface CorrelationIndicator {
  categorie: string;
  d394_baza: number;
  saft_baza: number;
  diff_baza: number;
  d394_tva: number | null;
  saft_tva: number | null;
  diff_tva: number | null;
  d394_nr: number | null;
  saft_nr: number | null;
  /** "info" where the books hold more than the declaration tells. */
  status: ResultStatus;
}

export interface CorrelationRate {
  cota: number;
  d394_baza: number;
  saft_baza: number;
  diff_baza: number;
  d394_tva: number;
  saft_tva: number;
  diff_tva: number;
  /** Invoices. */
  saft_nr: number;
  status: GradedStatus;
}

export interface D394CorrelationResult {
  d394Import: CorrelatedDeclaration;
  saftImport: CorrelatedImport;
  comparatie: CorrelationIndicator[];
  cotaBreakdown: CorrelationRate[];
  summary: {
    totalDiferente: number;
    erori: number;
    avertismente: number;
    ok: number;
    status: GradedStatus;
  };
}
