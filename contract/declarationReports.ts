import type { DeclarationImport } from './declarations.ts';
import type { Download } from './replies.ts';

/** What one uploaded declaration, or several together, add up to. Amounts and percentages are not rounded. */
export interface DeclarationReport {
  balantaTva: { rows: TypeBalance[]; totalBaza: number; totalTva: number };
  sintezaTipuri: (Sums & { tip: string; cota: number; parteneri: number })[];
  distributieCote: (Sums & { cota: number; procent: number })[];
  topParteneri: PartnerVolume[];
  concentrarePareto: {
    totalParteneri: number;
    pareto80Count: number;
    pareto80Pct: number;
    rows: ParetoPartner[];
  };
  analizaTipPartener: (Sums & { tipPartener: string; label: string; parteneri: number })[];
  totals: {
    totalOps: number;
    totalParteneri: number;
    totalFacturi: number;
    tvaColectat: number;
    tvaDedus: number;
    bazaColectat: number;
    bazaDedus: number;
  };
}

export interface Sums {
  baza: number;
  tva: number;
  /** Operations. */
  count: number;
}

export interface TypeBalance extends Sums {
  tip: string;
  label: string;
}

export interface PartnerVolume {
  /** "Necunoscut" for operations without a partner's code. */
  cui: string;
  den: string;
  baza: number;
  tva: number;
  nrFact: number;
}

export interface ParetoPartner {
  cui: string;
  den: string;
  /** The sum of absolute amounts: a correction does not cancel what it corrects. */
  baza: number;
  pct: number;
  cumulativePct: number;
}

/** A company's declarations of one type, the oldest first. */
export interface DeclarationEvolution {
  cui: string;
  companyName: string | null;
  months: EvolutionMonth[];
}

export interface EvolutionMonth {
  luna: number | null;
  an: number | null;
  label: string;
  totalBaza: number;
  totalTva: number;
  parteneri: number;
  operatiuni: number;
  tipGroups: Record<string, { baza: number; tva: number }>;
  errors: number;
  warnings: number;
}

/** How the partners of a declaration compare with those of the one before. */
export interface PartnerRotationMonth {
  label: string;
  total: number;
  noi: number;
  recurenti: number;
  pierduti: number;
}

/** Below /api. */
export interface DeclarationReportRoutes {
  'POST /d394/rapoarte/multi': DeclarationReport & { imports: DeclarationImport[] };
  'GET /d394/imports/:id/rapoarte': DeclarationReport & { import: DeclarationImport };
  'GET /d394/imports/:id/rapoarte/evolutie': {
    evolutie: DeclarationEvolution | null;
    parteneriNouRecurenti: PartnerRotationMonth[] | null;
  };
  'GET /d394/imports/:id/rapoarte/pdf': Download;
}
