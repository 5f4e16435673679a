import type { Done, Download } from './replies.ts';

/** An uploaded D394 or D390 declaration. */
export interface DeclarationImport {
  id: number;
  user_id: number;
  filename: string;
  cui: string | null;
  company_name: string | null;
  luna: number | null;
  an: number | null;
  tip_d394: string | null;
  sistem_tva: string | null;
  total_plata_a: number | null;
  total_parteneri: number | null;
  /** ISO time. */
  data_import: string;
  /** "imported" once it has been read, "verified" once its checks have ended. */
  status: string;
  errors_count: number;
  warnings_count: number;
  ok_count: number;
  info_count: number;
  /** Older rows have none: they are D394. */
  tip_declaratie: 'D394' | 'D390' | null;
  /** ISO time of the last check; a D390 has none. */
  verified_at: string | null;
  /** In the list, of one that is read or checked for the first time: one whose work broke off has the same status. */
  at_work?: boolean;
}

/** A file that could not be read leaves a row without anything of the declaration. */
export function wasRead({ status }: Pick<DeclarationImport, 'status'>): boolean {
  return status === 'imported' || status === 'verified';
}

/** One declared operation. Of a D390, `tip_partener` is the partner's country and `cui_partener` his operator code. */
export interface DeclarationOperation {
  id: number;
  import_id: number;
  tip: string;
  tip_partener: string | null;
  cota: number | null;
  cui_partener: string | null;
  den_partener: string | null;
  nr_fact: number | null;
  baza: number | null;
  tva: number | null;
  tip_document: string | null;
}

/** What a check says of a declaration, or of one of its partners. */
export interface DeclarationCheckResult extends Partial<PartnerOfResult> {
  categorie: string;
  regula: string;
  cod_regula: string;
  status: 'eroare' | 'avertisment' | 'info' | 'ok';
  /** Plain text. */
  detalii: string;
  /** Empty when the rule has none. */
  referinta_legala: string;
}

export interface PartnerOfResult {
  cui_partener: string | null;
  den_partener: string | null;
  stare_declaratie: string | null;
  stare_anaf: string | null;
  tip_rol: string | null;
  total_baza: number | null;
  total_tva: number | null;
}

export interface StoredDeclarationResult
  extends Omit<DeclarationCheckResult, keyof PartnerOfResult>, PartnerOfResult {
  id: number;
  import_id: number;
}

/** The VIES answer about one partner of a D390, as of the day on which it was asked. */
export interface ViesHistoryEntry {
  id: number;
  cod_tara: string;
  cod_operator: string;
  vat_complet: string;
  den_partener: string;
  den_vies: string | null;
  valid: 0 | 1 | null;
  status: 'valid' | 'invalid' | 'eroare';
  eroare: string | null;
  nr_operatiuni: number;
  baza_totala: number;
  data_verificare: string;
}

export interface DeclarationCheckCounts {
  /** With what is told for information. */
  total: number;
  erori: number;
  avertismente: number;
  ok: number;
}

export interface UploadedDeclaration {
  success: true;
  import: DeclarationImport;
  stats: { parteneri: number; operatiuni: number; luna?: string; an?: string };
  verificari: DeclarationCheckCounts;
}

export interface ViesReverifyResult {
  checked: number;
  resolved: number;
  stillError: number;
  history: ViesHistoryEntry[];
}

/** Declarations that are uploaded by themselves, below /api. */
export interface DeclarationRoutes {
  'POST /d394/upload': UploadedDeclaration;
  'GET /d394/imports': DeclarationImport[];
  'GET /d394/imports/:id': DeclarationImport;
  'DELETE /d394/imports/:id': Done;
  'GET /d394/imports/:id/operatiuni': DeclarationOperation[];
  'GET /d394/imports/:id/verificari': StoredDeclarationResult[];
  'GET /d394/imports/:id/vies-istoric': ViesHistoryEntry[];
  'POST /d394/imports/:id/vies-istoric/reverify-errors': ViesReverifyResult;
  'POST /d394/imports/:id/reverify': DeclarationCheckCounts & { verificari: DeclarationCheckResult[] };
  'GET /d394/imports/:id/export': Download;
  'GET /d394/imports/:id/verificari/pdf': Download;
}
