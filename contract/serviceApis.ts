import type { AltmanYear } from './bilant.ts';

/** What other systems ask, each with a key of the server's own. */

/** Below /api/equillon: lists of company codes, a row for every entry. */
export interface EquillonRoutes {
  'POST /administratori': { ok: true; total: number; rezultate: AskedCode<CompanyPeople>[] };
  'POST /caen-autorizate': {
    ok: true;
    total: number;
    data_sursa_onrc: RegisterLoad | null;
    rezultate: AskedCode<CompanyActivities>[];
  };
}

export type AskedCode<Found> =
  | { cif: string; cui: null; gasit: false; eroare: 'CIF invalid' }
  | { cif: string; cui: string; gasit: false }
  | ({ cif: string; cui: string; gasit: true } & Found);

export interface CompanyPeople {
  denumire: string;
  stare: RegisterState;
  /** Without those whom a court has named. */
  administratori: Representative[];
  reprezentanti: Representative[];
}

export interface Representative {
  nume: string;
  /** In small letters. */
  calitate: string | null;
}

export interface CompanyActivities {
  denumire: string;
  stare: RegisterState;
  nr_inmatriculare: string;
  data_inmatriculare: string | null;
  inmatriculare_aleasa: 'activa' | 'recenta';
  total_inmatriculari: number;
  caen_autorizate: { cod: string; denumire: string | null; versiune: number | null }[];
  data_sursa_onrc: RegisterLoad | null;
}

export type RegisterState = 'funcțiune' | 'radiată' | 'altă stare';

/** Which load of the trade register an answer comes from. */
export interface RegisterLoad {
  set_onrc: string;
  importat_la: string;
}

/** Below /api/private. */
export interface PrivateRoutes {
  /** `?lite=1` leaves the statements out. */
  'GET /firma/:cif': CompanyProfile;
  'GET /firma-compat/:cif': OlderRecords;
  'POST /partner/provision': { user_id: number; api_key: string; created: boolean };
  'POST /partner/sso-link': { url: string; expires_in_seconds: number };
}

export interface CompanyProfile {
  cui: string;
  denumire: string | null;
  adresa: string | null;
  judet: string | null;
  localitate: string | null;
  cod_caen_principal: string | null;
  nr_inmatriculare: string | null;
  data_inmatriculare: string | null;
  stare_anaf: string | null;
  stare_tva: 'PLATITOR' | 'NEPLATITOR' | null;
  stare_tva_la_incasare: 'DA' | 'NU' | null;
  stare_inactivi: 'INACTIV' | 'ACTIV';
  stare_split_tva: 'DA' | 'NU';
  stare_onrc: string;
  onrc_disponibil: boolean;
  reprezentant_legal: {
    nume: string;
    calitate: string | null;
    localitate: string | null;
    judet: string | null;
  }[];
  date_financiare?: ProfileFigures | null;
  pre_insolventa?: PreInsolvency;
  sursa: {
    anaf: boolean;
    onrc: boolean;
    bilant_ani_disponibili: number[] | null;
    lite: boolean;
    data_interogare: string;
  };
  surse_fara_raspuns: string[];
}

export interface ProfileFigures {
  an: number;
  venituri_totale: number;
  cifra_afaceri: number;
  profit_net: number;
  numar_angajati: number;
  capitaluri_proprii: number;
  datorii_totale: number;
  active_imobilizate: number;
  active_circulante: number;
  altman_z_score: number | null;
  altman_zona: AltmanYear['zona'] | null;
}

export interface PreInsolvency {
  /** What the signals come to. */
  scor: number;
  /** Null where no register has told anything of the company. */
  nivel: 'CRITIC' | 'RIDICAT' | 'MEDIU' | 'SCĂZUT' | 'MINIM' | null;
  color: 'danger' | 'warning' | 'success' | null;
  semnale: { severitate: 'critical' | 'danger' | 'warning'; puncte: number; text: string }[];
}

/** The company as an older service wrote it. */
export interface OlderRecords {
  DataActualizarii: string;
  Lista: Record<string, string | null>[];
  /** Only where nobody could say whether the company exists. */
  surse_fara_raspuns?: string[];
}

/** Below /og. */
export interface PreviewRoutes {
  'GET /firma/:cui.png': Blob;
}
