import type { Download } from './replies.ts';
import { isActiveCode, isNegativeState, onrcStateText, type OnrcState } from './tradeRegister.ts';

/** The most codes that are checked at once. */
export const mostBulkEntries = 500;

/** What the user may choose to know of each company: key, label, whether it is chosen at first, group. */
export const bulkFieldCatalogue = [
  { key: 'caen_principal', label: 'CAEN principal', usual: true, group: 'baza' },
  { key: 'caen_autorizate', label: 'Coduri CAEN autorizate (ONRC)', usual: true, group: 'baza' },
  { key: 'stare_tva', label: 'Stare TVA (plătitor + TVA la încasare)', usual: true, group: 'baza' },
  { key: 'inactivitate', label: 'Inactivitate fiscală', usual: true, group: 'baza' },
  { key: 'sediu_social', label: 'Sediul social (ONRC)', usual: true, group: 'baza' },
  { key: 'domiciliu_fiscal', label: 'Domiciliul fiscal (ANAF)', usual: true, group: 'baza' },
  { key: 'forma_juridica', label: 'Formă juridică', usual: true, group: 'baza' },
  { key: 'reprezentanti', label: 'Reprezentanți', usual: true, group: 'baza' },
  { key: 'nr_reg_com', label: 'Nr. Reg. Comerț', usual: false, group: 'anaf' },
  { key: 'data_inregistrare', label: 'Data înregistrare ANAF', usual: false, group: 'anaf' },
  { key: 'organ_fiscal', label: 'Organ fiscal competent', usual: false, group: 'anaf' },
  { key: 'ro_efactura', label: 'Înregistrat RO e-Factura', usual: false, group: 'anaf' },
  { key: 'judet_localitate', label: 'Județ / Localitate sediu', usual: false, group: 'onrc' },
  { key: 'vechime', label: 'Vechime firmă (ani)', usual: false, group: 'onrc' },
  { key: 'cifra_afaceri', label: 'Cifra de afaceri (ultimul an disponibil)', usual: false, group: 'fin' },
  { key: 'profit_pierdere', label: 'Profit / Pierdere', usual: false, group: 'fin' },
  { key: 'capitaluri', label: 'Total capitaluri', usual: false, group: 'fin' },
  { key: 'nr_salariati', label: 'Nr. mediu salariați', usual: false, group: 'fin' },
  { key: 'datorii', label: 'Total datorii', usual: false, group: 'fin' },
  { key: 'venituri_cheltuieli', label: 'Venituri / Cheltuieli totale', usual: false, group: 'fin' },
  { key: 'marja_profit', label: 'Marjă profit netă (%)', usual: false, group: 'fin' },
  { key: 'grad_indatorare', label: 'Grad de îndatorare (%)', usual: false, group: 'fin' },
  { key: 'risc_financiar', label: 'Scor de risc financiar', usual: false, group: 'fin' },
  { key: 'trend_ca', label: 'Trend cifră de afaceri', usual: false, group: 'fin' },
  { key: 'altman', label: 'Scor Z Altman', usual: false, group: 'fin' },
] as const;

export type BulkField = (typeof bulkFieldCatalogue)[number]['key'];

/** These need the filed statements, year by year: a second and more for each company. */
export const FINANCIAL_KEYS: readonly string[] = bulkFieldCatalogue
  .filter(({ group }) => group === 'fin')
  .map(({ key }) => key);

/** One company code; the date as of which the tax authority is asked is "YYYY-MM-DD", today's when absent. */
export interface BulkEntry {
  cui: string;
  data: string | null;
}

/** What is known of one code. Fields of a source that was not asked or did not answer are absent. */
export interface BulkCheckRow extends Partial<BulkTradeRegister>, Partial<BulkFinancials> {
  cui: string;
  _status: 'ok' | 'CIF incorect' | 'CIF inexistent';
  /** Set on a code that stands for no company. */
  _invalid?: true;
  data_interogare: string;
  denumire: string;
  /** The fiscal domicile. */
  adresa: string;
  stare_inregistrare: string;
  scpTVA: boolean;
  tva_la_incasare: boolean;
  inactiv_fiscal: boolean;
  cod_CAEN?: string;
  nrRegCom?: string;
  data_inregistrare?: string;
  organ_fiscal?: string;
  forma_juridica?: string;
  data_inceput_tva?: string;
  data_sfarsit_tva?: string;
  mesaj_tva?: string;
  data_start_tva_inc?: string;
  data_end_tva_inc?: string;
  /** The later of decision and publication. */
  data_inactivare?: string;
  data_inactivare_decizie?: string;
  data_publicare_inactiv?: string;
  data_reactivare?: string;
  split_tva?: boolean;
  ro_efactura?: boolean;
  vechime_ani?: number;
}

export interface BulkTradeRegister {
  /** Null for a code that the trade register does not know. */
  onrc_stare: string | null;
  onrc_stare_cod: number | null;
  onrc_is_active: boolean;
  onrc_has_negative: boolean;
  onrc_sediu: string;
  caen_autorizate: string;
  caen_autorizate_list: { cod: string; denumire: string | null }[];
  reprezentanti: string;
  reprezentanti_list: { nume: string; calitate: string | null }[];
  onrc_cod_inmatriculare: string;
  onrc_data_inmatriculare: string;
  onrc_judet: string;
  onrc_localitate: string;
}

export type RegisterState = Pick<
  BulkTradeRegister,
  'onrc_stare' | 'onrc_stare_cod' | 'onrc_is_active' | 'onrc_has_negative'
>;

/** The state of a firm as its row has it; null for a code that the trade register does not know. */
export function registerStateOf(
  firm: { stari: OnrcState[]; stare_cod: number | null } | null,
): RegisterState {
  const { stari, stare_cod } = firm ?? { stari: [], stare_cod: null };
  return {
    // The register may hold a firm without saying how it stands.
    onrc_stare: firm && (onrcStateText(stari) || 'stare necunoscută'),
    onrc_stare_cod: stare_cod,
    onrc_is_active: stari.some(({ cod }) => isActiveCode(cod)),
    onrc_has_negative: firm !== null && isNegativeState(firm),
  };
}

/** Of the latest statement filed; amounts in lei. */
export interface BulkFinancials {
  fin_an: number;
  cifra_afaceri_an: number;
  cifra_afaceri: number;
  profit_net: number;
  pierdere_neta: number;
  profit_pierdere: number;
  capitaluri: number;
  nr_salariati: number;
  datorii: number;
  venituri_totale: number;
  cheltuieli_totale: number;
  /** Percent of the turnover; null without one. */
  marja_profit: number | null;
  /** Percent of the equity, negative as that is; null without one. */
  grad_indatorare: number | null;
  ca_trend_an: number;
  ca_trend_pct: number;
  ca_trend_dir: 'up' | 'down' | 'flat';
  risc_financiar: string;
  risc_financiar_scor: number | null;
  risc_financiar_color: string;
  scor_z_altman: number | null;
  scor_z_zona: string;
  scor_z_an: number;
}

export interface BulkCheckReply {
  results: BulkCheckRow[];
  /** What could not be found out; `batch` names the codes, joined by commas. */
  errors: { batch: string; error: string }[];
  total: number;
}

/** Below /api. */
export interface BulkCheckRoutes {
  'POST /verificare-bulk': BulkCheckReply;
  'POST /verificare-bulk/export': Download;
}
