import type { AnafBlock } from './anaf.ts';
import type { AltmanYear, BilantIndicators, FinancialRisk } from './bilant.ts';
import type { ComparisonCheck } from './comparisons.ts';
import type { DeclarationCheckCounts, DeclarationImport, StoredDeclarationResult } from './declarations.ts';
import type { Firma } from './firms.ts';
import type { ImportRow } from './imports.ts';
import type { MonitoredPartner } from './monitoring.ts';
import type { PortfolioRoutes } from './portfolio.ts';
import type { ResultCounts, StoredResult } from './results.ts';
import type { OnrcBatchEntry } from './tradeRegister.ts';
import type { DeclarationType, ImportStats } from './uploads.ts';

/** Below /api/v1, with the account's API key: what it has stored, as programs read it. */
export interface ExternalRecordRoutes {
  /** Newest first, at most 100 of the `total`. */
  'GET /imports': { total: number; imports: ListedImport[] };
  'GET /imports/:id': ImportRow;
  'GET /imports/:id/verificari': { verificari: ListedResult[] };
  'GET /imports/:id/report-links': ReportLinks;
  'GET /imports/:id/balanta': { conturi: ListedAccount[] };
  'GET /d394': { total: number; imports: ListedDeclaration[] };
  'GET /d394/:id/verificari': { tip_declaratie: string; verificari: ListedDeclarationResult[] };
  'GET /firme': { firme: Pick<Firma, 'id' | 'cui' | 'denumire' | 'is_default'>[] };
  /** The query names company, year and month. */
  'GET /raport-firma': CompanyReport;
  'GET /comparatii/:id': ListedComparison;
  'GET /monitorizare-parteneri': { parteneri: ListedPartner[] };
}

/** All firms of the account side by side. */
export interface ExternalPortfolioRoutes {
  'GET /portofoliu': PortfolioRoutes['GET /portofoliu'];
  /** The query names a year and a month, or neither. */
  'GET /sinteza-firme': FirmsSynthesis | (FirmsSynthesis & AsAtMonth);
}

type FirmsSynthesis = Pick<
  PortfolioRoutes['GET /sinteza-firme'],
  'sold_casa_legal' | 'firme' | 'surse_fara_raspuns'
>;

interface AsAtMonth {
  an: number;
  luna: number;
  /** Firms without books that end in that month. */
  fara_date: { cui: string; denumire: string }[];
}

export interface ExternalRegistryRoutes {
  'GET /firma/:cui': PublicCompany;
  'POST /onrc/verify-cuis': { ok: true; count: number; results: OnrcBatchEntry[] };
}

export interface ExternalUploadRoutes {
  /** A form with one `file`. */
  'POST /upload/saft': { success: true; import: ImportRow; stats: ImportStats; verificari: ResultCounts };
  /** Both take either declaration. */
  'POST /upload/d394': DeclarationUploaded;
  'POST /upload/d390': DeclarationUploaded;
  /** A form with up to ten `files`, which are checked after the reply. */
  'POST /upload/declaratii': BatchStarted;
  'GET /job/:id/raport': JobReport | JobAtWork;
  'GET /job/:id': JobResult | (JobAtWork & Pick<BatchStarted, 'fisiere'>);
}

/** Below /api/public. */
export interface PublicVerificationRoutes {
  'POST /verify-saft': VerifiedFile;
  'GET /verify-saft/:id/pdf': Blob;
  'GET /vreport/:token': Blob;
}

export type ListedImport = Pick<
  ImportRow,
  | 'id'
  | 'cui'
  | 'company_name'
  | 'perioada'
  | 'period_start'
  | 'period_start_year'
  | 'period_end'
  | 'period_end_year'
  | 'status'
  | 'errors_count'
  | 'warnings_count'
  | 'ok_count'
  | 'data_import'
>;

export type ListedResult = Pick<
  StoredResult,
  | 'categorie'
  | 'cod_regula'
  | 'regula'
  | 'status'
  | 'detalii'
  | 'valoare_asteptata'
  | 'valoare_gasita'
  | 'diferenta'
  | 'referinta_legala'
>;

export interface ListedAccount {
  account_id: string;
  description: string | null;
  opening_debit_balance: number;
  opening_credit_balance: number;
  closing_debit_balance: number;
  closing_credit_balance: number;
}

export type ListedDeclaration = Pick<
  DeclarationImport,
  'id' | 'cui' | 'company_name' | 'luna' | 'an' | 'tip_declaratie' | 'status' | 'data_import'
>;

export type ListedDeclarationResult = Pick<
  StoredDeclarationResult,
  | 'categorie'
  | 'cod_regula'
  | 'regula'
  | 'status'
  | 'detalii'
  | 'referinta_legala'
  | 'cui_partener'
  | 'den_partener'
  | 'stare_anaf'
  | 'total_baza'
  | 'total_tva'
>;

export type ListedPartner = Pick<
  MonitoredPartner,
  | 'cui'
  | 'company_name'
  | 'nota'
  | 'last_check'
  | 'status_activ'
  | 'status_tva'
  | 'status_tva_incasare'
  | 'status_split_tva'
  | 'status_inactiv'
  | 'alerta'
  | 'created_at'
>;

/** They open without a key. */
export interface ReportLinks {
  import_id: number;
  expires_in_days: number;
  raport_saft_pdf: string;
  verificari_pdf: string;
  raport_audit_pdf: string;
}

export interface CompanyReport {
  cui: string;
  denumire: string | null;
  perioada: string;
  import_id: number;
  fisier: string;
  pdf_base64: string;
}

export interface ListedComparison {
  comparison_id: number;
  tip_declaratie: string;
  fisier: string | null;
  saft_import_id: number | null;
  creat_la: string;
  sumar: ResultCounts;
  verificari: ComparisonCheck[];
}

/** A company as the registries know it; a block without data is null. */
export interface PublicCompany {
  cui: string;
  /** YYYY-MM-DD; an earlier day when ANAF does not answer and its block is what was last known. */
  interogat_la: string;
  anaf: AnafBlock | null;
  onrc: RegisterBlock | null;
  financiar: { pe_ani: BilantIndicators[]; risc: FinancialRisk | null; altman_z: AltmanYear[] | null } | null;
  /** Their blocks say nothing of the company, or what was known on an earlier day. */
  surse_fara_raspuns: string[];
}

export interface RegisterBlock {
  denumire: string | null;
  nr_inmatriculare: string | null;
  data_inmatriculare: string | null;
  stare_oficiala: string | null;
  activa: boolean;
  stare_negativa: boolean;
  stari: string[];
  adresa: string | null;
  reprezentanti: { nume: string; calitate: string | null; domiciliu: string | null }[];
  caen_autorizat: { cod: string; denumire: string | null }[];
  sucursale: {
    tip: string | null;
    denumire: string | null;
    tara: string | null;
    cod_fiscal: string | null;
  }[];
  mutari_sediu_intre_judete: number;
}

export interface DeclarationUploaded {
  success: true;
  import: DeclarationImport;
  stats: { parteneri: number; operatiuni: number; luna?: string; an?: string };
  verificari: DeclarationCheckCounts;
}

/** One file of a batch, as it was when it came. */
export interface BatchFile {
  fisier: string;
  tip: DeclarationType | null;
  cui: string | null;
  denumire: string | null;
  perioada: string | null;
  status: 'acceptat' | 'respins';
  motiv?: string;
}

export interface BatchStarted {
  job_id: string;
  status: JobStatus;
  fisiere: BatchFile[];
  rezultat_la: string;
  mesaj: string;
}

export type JobStatus = 'in_lucru' | 'finalizat';

export interface JobAtWork {
  job_id: string;
  status: 'in_lucru';
  mesaj: string;
}

export interface JobResult {
  job_id: string;
  status: 'finalizat';
  fisiere: BatchFile[];
  rezultate: CompanyResult[];
}

/** What a batch came to for one company. */
export interface CompanyResult {
  cui: string | null;
  denumire: string | null;
  perioada: string | null;
  /** By kind: "saft", "d300", "d394" and "d390"; a second one is "saft_2". */
  documente: Record<string, JobDocument>;
  verificari: ResultCounts;
  detalii_la: string;
  status: 'finalizat' | 'finalizat_cu_erori';
  /** Which files have been replaced or deleted since; their checks are no longer in the report. */
  avertisment?: string;
}

export interface JobDocument {
  fisier: string;
  /** What it declares: "3/2025", of several months "1/2025 - 3/2025". Jobs of older versions lack it. */
  perioada?: string | null;
  status: 'finalizat' | 'eroare';
  eroare?: string;
  import_id?: number;
  /** An older import of the same company and period has gone. */
  declaratie_inlocuita?: boolean;
  d394_import_id?: number;
  comparison_id?: number;
  saft_import_id?: number;
  /** Why it was not held against an audit file. */
  corelare_omisa?: string;
}

export interface JobReport {
  job_id: string;
  status: 'finalizat';
  rapoarte: (Omit<CompanyResult, 'documente' | 'detalii_la' | 'verificari' | 'avertisment'> & {
    /** Names the files that could not be checked, too. */
    avertisment?: string;
    sumar: ResultCounts;
    verificari: ReportedCheck[];
  })[];
}

/** `sursa` tells what was checked: "SAF-T", "D394", "D300 ↔ SAF-T"; `perioada` of which month. */
export type ReportedCheck = { sursa: string; perioada: string | null } & (
  ListedResult | Omit<ListedDeclarationResult, keyof PartnerFields> | ComparisonCheck
);

type PartnerFields = Pick<
  ListedDeclarationResult,
  'cui_partener' | 'den_partener' | 'stare_anaf' | 'total_baza' | 'total_tva'
>;

export interface VerifiedFile {
  status: 'ok';
  importId: number;
  links: { rezultat: string; raportAudit: string };
  sumar: { companie: string | null; cui: string | null; perioada: string | null } & ResultCounts;
}
