/* What the tax authority says of companies: its answers as they come, and what the system makes of them. */

/** The answer of the VAT-payer service. */
export interface AnafAnswer {
  found: AnafEntry[];
  /** Codes that the service does not know. */
  notFound: number[];
  /** Answered from the mirror, because the service is down. */
  _source?: 'cache';
  /** By code, of which day the mirror tells ("YYYY-MM-DD"). */
  _days?: Record<string, string>;
  /** Codes of which nobody said anything: the service left them out, or the mirror does not hold them either. */
  _missing?: string[];
}

/** One company. Blocks and fields may be missing; dates begin with "YYYY-MM-DD", an empty one is none. */
export interface AnafEntry {
  date_generale?: AnafGeneral;
  inregistrare_scop_Tva?: AnafVatRegistration;
  inregistrare_RTVAI?: AnafCashVat;
  stare_inactiv?: AnafInactivity;
  inregistrare_SplitTVA?: { statusSplitTVA?: boolean };
  adresa_sediu_social?: Partial<Record<`s${AddressPart}`, string>>;
  adresa_domiciliu_fiscal?: Partial<Record<`d${AddressPart}`, string>>;
  /** What the registration state comes to, where the system says it: 1 active, 0 not, null when none is given. */
  stare_activa?: 0 | 1 | null;
}

type AddressPart =
  | 'denumire_Strada'
  | 'numar_Strada'
  | 'denumire_Localitate'
  | 'denumire_Judet'
  | 'cod_Postal'
  | 'detalii_Adresa';

/** What the lookup of one code replies; `verificat_la` is of which day it is known while the service is silent. */
export type AnafLookup = (({ found: true } & AnafEntry) | { found: false; cui: string }) & {
  verificat_la?: string;
};

export interface AnafGeneral {
  cui: number;
  denumire?: string;
  adresa?: string;
  nrRegCom?: string;
  telefon?: string;
  codPostal?: string;
  cod_CAEN?: string;
  data_inregistrare?: string;
  stare_inregistrare?: string;
  forma_juridica?: string;
  forma_organizare?: string;
  forma_de_proprietate?: string;
  organFiscalCompetent?: string;
  iban?: string;
  act?: string;
  statusRO_e_Factura?: boolean;
  cifra_de_afaceri?: string | number;
  cifraDeAfaceriDeclarata?: string | number;
}

export interface AnafVatRegistration {
  scpTVA?: boolean;
  /** Newest first. */
  perioade_TVA?: AnafVatPeriod[];
}

export interface AnafVatPeriod {
  data_inceput_ScpTVA?: string;
  data_sfarsit_ScpTVA?: string;
  mesaj_ScpTVA?: string;
}

export interface AnafCashVat {
  statusTvaIncasare?: boolean;
  dataInceputTvaInc?: string;
  dataSfarsitTvaInc?: string;
  dataAnulareTvaInc?: string;
}

export interface AnafInactivity {
  statusInactivi?: boolean;
  dataInactivare?: string;
  dataReactivare?: string;
  /** In the register of inactive taxpayers. */
  dataPublicare?: string;
}

/** A status for people: "DA — din 2015-07-01". */
export interface AnafStatusText {
  status: boolean;
  text: string;
}

/** The "anaf" block of a firm in replies. */
export interface AnafBlock {
  cui: number | null;
  denumire: string | null;
  /** The fiscal domicile; the registered office is `sediu_social`. */
  adresa: string | null;
  nr_reg_com: string | null;
  telefon: string | null;
  cod_postal: string | null;
  cod_caen: string | null;
  data_inregistrare: string | null;
  stare_inregistrare: string | null;
  forma_juridica: string | null;
  forma_organizare: string | null;
  forma_proprietate: string | null;
  organ_fiscal: string | null;
  iban: string | null;
  act_autorizare: string | null;
  platitor_tva: boolean;
  tva: string;
  tva_la_incasare: string;
  split_tva: boolean;
  inactiv: boolean;
  stare_inactivitate: string;
  ro_e_factura: boolean | null;
  sediu_social: AnafEntry['adresa_sediu_social'] | null;
  domiciliu_fiscal: AnafEntry['adresa_domiciliu_fiscal'] | null;
}
