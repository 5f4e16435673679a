import type { ResultStatus, RiskLevel } from '../results.ts';

/** What the check results of one import lead to, below /api. */
export interface FindingAnalysisRoutes {
  'GET /imports/:id/risk-score': RiskScore;
  'GET /imports/:id/audit-simulation': AuditSimulation;
  'GET /imports/:id/timeline': AuditTimeline;
}

export interface RiskScore {
  /** From 0 to 100. */
  score: number;
  /** Unknown before anything was checked. */
  level: RiskLevel | 'necunoscut';
  total_verificari: number;
  erori: number;
  avertismente: number;
  ok: number;
  /** By category; what is neither an error nor a warning counts as `ok` here. */
  categorii: Record<string, { erori: number; avertismente: number; ok: number }>;
}

/** What a tax inspector would ask first. */
export interface AuditSimulation {
  company: string | null;
  cui: string | null;
  perioada: string | null;
  risk_score: number;
  risk_level: RiskLevel;
  summary: {
    total_verificari: number;
    erori: number;
    avertismente: number;
    ok: number;
    /** The differences that the findings name, added up. */
    impact_estimat_erori: number;
    impact_estimat_avertismente: number;
  };
  /** The gravest first. */
  risk_areas: RiskArea[];
  inspector_focus: InspectorFocus[];
}

export interface RiskArea {
  categorie: string;
  severitate: 'ridicată' | 'medie';
  erori: number;
  /** All that is neither an error nor in order; `informari` tells how many of them only inform. */
  avertismente: number;
  informari: number;
  recomandare: string;
  /** The first few, errors before the others. */
  detalii: AreaFinding[];
}

export interface AreaFinding {
  regula: string;
  status: ResultStatus;
  /** Plain text, cut when it is long. */
  detalii: string;
  diferenta: number | null;
  referinta_legala: string | null;
}

export interface InspectorFocus {
  zona: string;
  probabilitate_verificare: 'foarte ridicată' | 'ridicată';
  numar_probleme: number;
}

/** On which day each doubtful thing happened. */
export interface AuditTimeline {
  company: string | null;
  cui: string | null;
  perioada: string | null;
  summary: {
    total_events: number;
    /** How many of them are listed: of very many, errors come before warnings. */
    evenimente_afisate: number;
    erori: number;
    avertismente: number;
    impact_total: number;
    /** Days of the list with an error or a warning. */
    zile_cu_probleme: number;
  };
  /** In order. */
  timeline: TimelineDay[];
  undated: TimelineEvent[];
}

export interface TimelineDay {
  /** "YYYY-MM-DD". */
  data: string;
  count: number;
  erori: number;
  avertismente: number;
  events: TimelineEvent[];
}

/** A finding, with what its subject tells of it. */
export interface TimelineEvent extends AreaFinding {
  id: number;
  categorie: string;
  cod_regula: string | null;
  valoare_asteptata: number | null;
  valoare_gasita: number | null;
  data: string | null;
  suma: number | null;
  partener: string | null;
  tip_partener: 'furnizor' | 'client' | null;
  factura: string | null;
  cont: string | null;
  tranzactie: string | null;
}
