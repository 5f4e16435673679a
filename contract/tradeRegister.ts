/** Firms as the trade register knows them. Texts are as it delivers them: an absent one is null or empty. */

type Text = string | null;

/** A state (1000 to 1999) or mention (from 2000) of a registration. */
export interface OnrcState {
  cod: number;
  denumire: Text;
}

export const ACTIVE_STATE_CODES = [1048];
/** Moved its seat to another county; a newer registration goes on. */
export const TRANSFER_STATE_CODES = [1053, 1097];

export const isActiveCode = (code: number | null) => code !== null && ACTIVE_STATE_CODES.includes(code);
export const isTransferCode = (code: number | null) => code !== null && TRANSFER_STATE_CODES.includes(code);

/** Those of the firm itself: a seizure of shares and the like are mentions. */
export const companyStates = (stari: OnrcState[]) => stari.filter(({ cod }) => cod >= 1000 && cod < 2000);

/** Mentions tell of a firm only where nothing else does. */
export function ownStates(stari: OnrcState[]): OnrcState[] {
  const states = companyStates(stari);
  return states.length > 0 ? states : stari;
}

/** A firm that moves to another county is struck off where it was, and goes on. */
export function statesOfFirm(stari: OnrcState[]): OnrcState[] {
  const isMoving = stari.some(({ cod }) => isTransferCode(cod));
  return isMoving ? stari.filter(({ cod }) => cod !== struckOff) : stari;
}

const struckOff = 1084;

/** An idle firm has only paused, or has no state at all. */
export type StateProblem = 'struckOff' | 'insolvent' | 'idle';

/**
 * What is wrong with a registered firm, as its states themselves say: an insolvent one may go on trading, one that
 * is struck off may not. Either stands beside "funcțiune" too. Nobody else judges a firm by its states.
 */
export function problemOfState({ stari }: { stari: OnrcState[] }): StateProblem | null {
  const states = ownStates(statesOfFirm(stari));
  const others = states.filter(({ cod }) => !isTransferCode(cod));
  const names = others.map(({ cod, denumire }) => denumire || (unnamedStates[cod] ?? ''));
  if (names.some((name) => /radi(at|er)|dizolv|lichid|faliment/i.test(name))) return 'struckOff';
  if (names.some((name) => /insolven|reorganiz/i.test(name))) return 'insolvent';
  return states.some(({ cod }) => isGoingOn(cod)) ? null : 'idle';
}

const isGoingOn = (code: number) => isActiveCode(code) || isTransferCode(code);

/** What codes mean that the register's own list of names lacks. */
const unnamedStates: Record<number, string> = {
  1049: 'dizolvare',
  1052: 'lichidare',
  1070: 'faliment',
  [struckOff]: 'radiată',
  1107: 'insolvență',
};

/** Whether a firm is called one "in stare negativă", and shown in red. */
export const isNegativeState = (firm: { stari: OnrcState[] }) =>
  ['struckOff', 'insolvent'].includes(problemOfState(firm) ?? '');

/** One name stands for a firm in good order; one that trades on while insolvent is called by all its states. */
export function onrcStateText(stari: OnrcState[]): string {
  const shown = problemOfState({ stari }) ? statesOfFirm(stari) : stari.filter(({ cod }) => isGoingOn(cod));
  return shown
    .map(({ cod, denumire }) => denumire || (isActiveCode(cod) ? 'funcţiune' : `cod ${cod}`))
    .join(', ');
}

/** Who winds a firm up or watches over it for the court does so for hundreds, and ties none to another. */
export function isPractitioner(calitate: string | null | undefined): boolean {
  return /lichidator|judiciar|curator/i.test(calitate ?? '');
}

/** The state that stands for all of a registration's. */
export interface OnrcHeadline {
  stare_cod: number | null;
  stare_denumire: Text;
}

export interface OnrcStates extends OnrcHeadline {
  /** Each once, oldest first. */
  stari: OnrcState[];
  /** All that has to be known of them, in words; null where there is none. */
  stare: Text;
  is_active: boolean;
  /** Struck off or insolvent. */
  is_negative: boolean;
}

/** One registration; a firm that moved to another county has several under one company code. */
export interface OnrcFirmaRow {
  id: number;
  denumire: string;
  cui: Text;
  cod_inmatriculare: string;
  data_inmatriculare: Text;
  euid: Text;
  forma_juridica: Text;
  adr_tara: Text;
  adr_judet: Text;
  adr_localitate: Text;
  adr_den_strada: Text;
  adr_nr_strada: Text;
  adr_bloc: Text;
  adr_scara: Text;
  adr_etaj: Text;
  adr_apartament: Text;
  adr_cod_postal: Text;
  adr_sector: Text;
  adr_completare: Text;
  web: Text;
  tara_firma_mama: Text;
}

/** `is_negative` tells of this registration alone: the firm may have left it. */
export interface OnrcFirmaRecord extends OnrcFirmaRow, OnrcStates {
  /** It has moved away: a newer registration goes on. */
  is_transfer: boolean;
  adresa_completa: string;
}

export interface OnrcReprezentantLegal {
  persoana_imputernicita: string;
  calitate: Text;
  data_nastere: Text;
  localitate_nastere: Text;
  judet_nastere: Text;
  tara_nastere: Text;
  localitate: Text;
  judet: Text;
  tara: Text;
}

/** Of a sole trader or a family business. */
export interface OnrcReprezentantIf {
  nume: string;
  calitate: Text;
  data_nastere: Text;
  localitate_nastere: Text;
  judet_nastere: Text;
  tara_nastere: Text;
}

export interface OnrcCaen {
  cod_caen: string;
  ver_caen: Text;
  denumire_caen: Text;
}

export interface OnrcSucursala {
  tip_unitate: Text;
  denumire_sucursala: Text;
  euid: Text;
  cod_fiscal: Text;
  tara: Text;
}

/** The sheet of a firm. */
export interface OnrcFirmaDetail {
  /** The month of the register that says all this, such as "2026.06"; null where nobody noted it. */
  data_export: string | null;
  current: OnrcFirmaRecord;
  /** Every registration of the company code, `current` too. */
  history: OnrcFirmaRecord[];
  stari: OnrcState[];
  is_active: boolean;
  has_negative_status: boolean;
  reprezentanti_legali: OnrcReprezentantLegal[];
  reprezentanti_if: OnrcReprezentantIf[];
  caen: OnrcCaen[];
  sucursale: OnrcSucursala[];
}

/** Who leads a firm: its legal representatives, or the holders of a sole trade or family business. */
export function leadersOf({
  reprezentanti_legali,
  reprezentanti_if,
}: Pick<OnrcFirmaDetail, 'reprezentanti_legali' | 'reprezentanti_if'>): OnrcReprezentantLegal[] {
  const holders = reprezentanti_if.map(({ nume, ...holder }) => ({
    persoana_imputernicita: nume,
    ...holder,
    localitate: null,
    judet: null,
    tara: null,
  }));
  return [...reprezentanti_legali, ...holders];
}

export type OnrcSearchType = 'auto' | 'cui' | 'nume' | 'reprezentant';

type FirmaBrief = Pick<
  OnrcFirmaRow,
  'id' | 'cui' | 'cod_inmatriculare' | 'denumire' | 'data_inmatriculare' | 'adr_judet' | 'adr_localitate'
>;

export interface OnrcSearchRow extends FirmaBrief, OnrcStates {
  is_active_flag: number;
  /** The name by which it was found, where it had that one before it moved to another county. */
  fosta_denumire?: string;
  /** Of a search by name. */
  exact_boost?: number;
  score?: number;
  /** Of a search by representative. */
  persoana_imputernicita?: string;
  calitate?: Text;
  data_nastere?: Text;
  localitate_nastere?: Text;
}

/** What a list of company codes is answered with, one for each. */
export type OnrcBatchEntry = OnrcBatchFound | OnrcBatchMissing;

export interface OnrcBatchFound extends OnrcBatchState {
  found: true;
  denumire: string;
  cod_inmatriculare: string;
  data_inmatriculare: Text;
  sediu: string;
  judet: Text;
  localitate: Text;
  reprezentanti: OnrcPersoana[];
}

export interface OnrcBatchMissing extends OnrcBatchState {
  found: false;
  denumire: null;
  cod_inmatriculare: null;
  sediu: null;
}

interface OnrcBatchState {
  /** Digits alone. */
  cui: string;
  stare_onrc: Text;
  stare_cod: number | null;
  stari: OnrcState[];
  is_active: boolean;
  has_negative_status: boolean;
  caen: { cod: string; denumire: Text }[];
}

export interface OnrcPersoana {
  nume: string;
  calitate: Text;
  /** Set where the register leaves it out: nobody can tell the person from namesakes. */
  fara_data_nasterii?: true;
}

/** A person who represents both a company and one of its partners. */
export interface OnrcAdminMatch {
  cui_partener: string;
  denumire_partener: string;
  cod_inmatriculare_partener: string;
  admin_nume: string;
  admin_data_nastere: Text;
  admin_localitate_nastere: Text;
  calitate_self: Text;
  calitate_partner: Text;
}

/** A firm and one person's capacity in it. */
export interface OnrcRepFirmRow extends FirmaBrief, OnrcStates {
  persoana_imputernicita: string;
  calitate: Text;
  data_nastere: Text;
  localitate_nastere: Text;
  judet_nastere: Text;
  tara_nastere: Text;
}

export interface OnrcCaenRow {
  cod: string;
  denumire: string;
  versiune_caen: number;
  sectiunea: Text;
  diviziunea: Text;
  grupa: Text;
  score?: number;
}

export type OnrcCaenFirmRow = Omit<FirmaBrief, 'data_inmatriculare'> & OnrcStates;

export interface OnrcCaenNote {
  cod: string;
  denumire: Text;
  versiune_caen_denumire: number | null;
  sectiunea: Text;
  diviziunea: Text;
  grupa: Text;
  versiune_caen_note: number | null;
  include: Text;
  include_de_asemenea: Text;
  exclude: Text;
}

export interface OnrcConnections {
  /** Who is in most firms stands first. */
  persoane: OnrcConnectedPerson[];
  total_firme: number;
  total_persoane: number;
  /** Representatives without a birth date: their name alone would match strangers. */
  skipped_fara_dob: number;
  /** Liquidators and the like: their other firms have nothing to do with this one. */
  skipped_lichidatori: number;
}

export interface OnrcConnectedPerson {
  nume: string;
  data_nastere: Text;
  calitate: Text;
  firme: {
    cui: Text;
    cod_inmatriculare: string;
    denumire: string;
    judet: Text;
    localitate: Text;
    data_inmatriculare: Text;
    stare: Text;
    is_active: boolean;
    is_negative: boolean;
  }[];
}

export interface OnrcAdresaRow extends FirmaBrief, OnrcStates {
  adr_den_strada: Text;
  adr_nr_strada: Text;
  adr_bloc: Text;
  adr_scara: Text;
  adr_etaj: Text;
  adr_apartament: Text;
  adr_sector: Text;
  administratori: OnrcPersoana[];
  adresa_completa: string;
}

/** An address, down to the flat, with the firms ever registered there. */
export interface OnrcTopAdresa {
  id: number;
  adr_judet: Text;
  adr_localitate: Text;
  adr_den_strada: Text;
  adr_nr_strada: Text;
  adr_bloc: Text;
  adr_scara: Text;
  adr_apartament: Text;
  nr_firme: number;
}

export type AdresaNivel = 'strada' | 'nr' | 'bloc' | 'scara' | 'ap';

export interface OnrcAdresaOptiuni {
  /** The next level to choose at; null when the address ends here. */
  nivel: AdresaNivel | null;
  /** `variante` are the written forms of one value; all of them go back as the filter. */
  optiuni: { v: string; n: number; variante?: string[] }[];
  /** Levels that these addresses don't use. */
  sarite: AdresaNivel[];
}

export interface OnrcGeoJudet {
  judet: string;
  total_active: number;
  total_localitati: number;
  localitati: { localitate: string; active_count: number }[];
}

export interface OnrcGeoFirma {
  cui: Text;
  cod_inmatriculare: string;
  denumire: string;
  localitate: Text;
  adresa: string;
  /** One of its activities: the register marks no main one. */
  caen_obiect: { cod: string; denumire: Text; total: number } | null;
  administratori: string;
}

export interface OnrcGeoFirme {
  firme: OnrcGeoFirma[];
  hasMore: boolean;
  page: number;
}

/** The last load. */
export interface OnrcMeta {
  /** The data set's label, such as "2026.04". */
  data_export: string;
  imported_at: string;
  rows_firme: number;
  rows_stari: number;
  rows_repr: number;
  rows_caen: number;
}
