import type { ImportRow } from './imports.ts';
import type { Download } from './replies.ts';

/**
 * The D390 and the D394 that an import's invoices make, below /api. Each request works them out anew;
 * amounts are whole lei.
 */
export interface GeneratedDeclarationRoutes {
  'GET /imports/:id/d390/preview': DerivedD390;
  'POST /imports/:id/d390/xml': Download;
  'POST /imports/:id/d390/pdf': Download;
  'GET /imports/:id/d394/preview': DerivedD394;
  'POST /imports/:id/d394gen/xml': Download;
  'POST /imports/:id/d394gen/pdf': Download;
}

/** The operations that a D390 tells apart, in the order in which they are shown. */
export const TIP_LABELS = {
  L: 'Livrări intracomunitare de bunuri',
  A: 'Achiziții intracomunitare de bunuri',
  P: 'Prestări servicii intracomunitare',
  S: 'Achiziții servicii intracomunitare',
  T: 'Livrări ulterioare (operațiuni triunghiulare)',
  R: 'Alte operații',
} as const;

export type D390Type = keyof typeof TIP_LABELS;
export const d390Types = Object.keys(TIP_LABELS) as D390Type[];

export interface D390Operation {
  tip: D390Type;
  tara: string;
  /** The partner's VAT number without its country; may be empty. */
  codO: string;
  denO: string;
  /** Below zero when credit notes outweigh the invoices. */
  baza: number;
}

export interface DerivedD390 {
  import: ImportRow;
  operations: D390Operation[];
  rezumat: Record<`baza${D390Type}` | 'total_baza' | 'nrOPI', number>;
}

/** The operations that a D394 tells apart. */
export const TIP_OPERATIE_LABELS = {
  L: 'Livrări',
  A: 'Achiziții',
  AI: 'Achiziții cu TVA la încasare',
  V: 'Vânzări taxare inversă',
  C: 'Cumpărări taxare inversă',
  N: 'Neexigibil',
} as const;

export type D394Type = keyof typeof TIP_OPERATIE_LABELS;
export const d394Types = Object.keys(TIP_OPERATIE_LABELS) as D394Type[];

export interface D394Operation {
  tip: D394Type;
  /** 1 a firm, 3 a person. */
  tip_partener: number;
  /** The VAT rate, one of those that the form knows. */
  cota: number;
  cuiP: string;
  denP: string;
  /** Of partners abroad only. */
  taraP?: string;
  nrFact: number;
  baza: number;
  tva: number;
}

export interface DerivedD394 {
  import: ImportRow;
  operations: D394Operation[];
  rezumat1: D394Rates[];
  informatii: D394Information;
  totals: D394Totals;
}

/** What the operations of one kind of partner come to at one rate. */
export type D394Rates = Record<
  'tip_partener' | 'cota' | `${'facturi' | 'baza'}${D394Type}` | `tva${Exclude<D394Type, 'V' | 'N'>}`,
  number
>;

export interface D394Information extends Record<
  | `nrCui${1 | 2 | 3 | 4}`
  | 'nr_BF_i1'
  | 'incasari_i1'
  | 'incasari_i2'
  | 'nrFacturi_terti'
  | 'nrFacturi_benef'
  | 'nrFacturi'
  | 'nrFacturiL_PF'
  | 'nrFacturiLS_PF'
  | 'val_LS_PF'
  | 'solicit',
  number
> {
  /** By rate; one without operations is missing. */
  tvaCol: Record<number, number>;
  tvaDed: Record<number, number>;
}

export interface D394Totals {
  totalOps: number;
  /** Collected less deductible VAT. */
  totalPlata: number;
  totalTvaCol: number;
  totalTvaDed: number;
  totalFacturiL: number;
  totalFacturiA: number;
  totalBazaL: number;
  totalBazaA: number;
  nrParteneri: number;
}

type Written = string | number;

/** What the declarant adds; whatever is missing is left empty or comes from the import. */
export type D390FormData = Partial<
  Record<
    | 'luna'
    | 'an'
    | 'nume_declar'
    | 'prenume_declar'
    | 'functie_declar'
    | 'adresa'
    | 'telefon'
    | 'fax'
    | 'mail',
    Written
  >
>;

export type D394FormData = Partial<
  Record<
    | 'luna'
    | 'an'
    /** L monthly, T quarterly, S half-yearly, A yearly. */
    | 'tip_D394'
    /** 1 when the firm pays VAT as it is paid itself. */
    | 'sistemTVA'
    | 'caen'
    | 'adresa'
    | 'telefon'
    | 'fax'
    | 'mail'
    | 'cifR'
    | 'denR'
    | 'nume_declar'
    | 'functie_reprez'
    | 'functie_declar'
    | 'adresaR'
    | 'telefonR'
    | 'mailR'
    /** 1 the taxpayer, 2 somebody with a mandate, 3 a tax consultant. */
    | 'tip_intocmit'
    | 'den_intocmit'
    | 'cif_intocmit'
    | 'calitate_intocmit'
    | 'functie_intocmit'
    | 'optiune'
    | 'prsAfiliat',
    Written
  >
>;
