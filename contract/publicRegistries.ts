import type { AnafEntry, AnafLookup } from './anaf.ts';
import type { BilantReply } from './bilant.ts';
import type { DosarRecord, DosarSearch } from './courts.ts';
import type { EuRegistryAnswer, EuRegistryCountry } from './euRegistries.ts';
import type { MoPublication } from './gazette.ts';
import type { Download } from './replies.ts';
import type {
  OnrcAdminMatch,
  OnrcAdresaOptiuni,
  OnrcAdresaRow,
  OnrcBatchEntry,
  OnrcCaenFirmRow,
  OnrcCaenNote,
  OnrcCaenRow,
  OnrcConnections,
  OnrcFirmaDetail,
  OnrcGeoFirma,
  OnrcGeoFirme,
  OnrcGeoJudet,
  OnrcMeta,
  OnrcRepFirmRow,
  OnrcSearchRow,
  OnrcTopAdresa,
} from './tradeRegister.ts';
import type { VatCheck } from './vies.ts';

/* What anybody may look up without signing in, below /api/public. */

/** The trade register. */
export interface PublicTradeRegisterRoutes {
  'GET /onrc/meta': Ok<{ meta: OnrcMeta | null }>;
  'POST /onrc/verify-cui-batch': Found<OnrcBatchEntry>;
  'POST /onrc/related-parties-admin': Found<OnrcAdminMatch>;
  'GET /onrc/search': Found<OnrcSearchRow>;
  'GET /onrc/firme-adresa': Found<OnrcAdresaRow> & { adresa: AskedAddress };
  'GET /onrc/top-adrese': Found<OnrcTopAdresa> | Ok<{ results: []; indisponibil: string }>;
  'GET /onrc/top-adrese/:id/firme': Found<AddressFirm> & { adresa: OnrcTopAdresa };
  'GET /onrc/firma/cui/:cui': FirmSheet;
  'GET /onrc/firma/inm/:cod': Ok<RegisteredFirm>;
  'GET /onrc/firma/conexiuni/:ref': Ok<OnrcConnections>;
  'GET /onrc/reprezentant': Found<OnrcRepFirmRow>;
  'GET /onrc/geo/judete': Ok<{ judete: { judet: string; total: number }[] }>;
  'GET /onrc/geo/judet/:judet': Ok<OnrcGeoJudet>;
  'GET /onrc/geo/firme': Ok<Omit<OnrcGeoFirme, 'firme'> & { firme: CountyFirm[] }>;
  'GET /onrc/geo/adresa-optiuni': Ok<OnrcAdresaOptiuni>;
  'GET /onrc/caen': Found<OnrcCaenRow>;
  'GET /onrc/caen/:cod/firme': Found<OnrcCaenFirmRow>;
  'GET /onrc/caen/:cod/note': Ok<{ note: OnrcCaenNote }>;
}

/** The Official Gazette, the courts, and the registries of other countries. */
export interface PublicRecordRoutes {
  'GET /mo/firma/:cui': Ok<{ items: MoPublication[] }>;
  'GET /mo/page-image': Download;
  'GET /just/dosare': Found<DosarRecord> & Pick<DosarSearch, 'query' | 'total' | 'surse_fara_raspuns'>;
  'GET /vies': Ok<VatCheck>;
  'GET /vies/pdf': Download;
  'GET /eu/countries': Ok<{ countries: EuRegistryCountry[] }>;
  'GET /eu/registries': Ok<EuRegistryAnswer>;
}

/** The tax authority. */
export interface PublicTaxAuthorityRoutes {
  'GET /anaf/lookup/:cui': AnafLookup;
  'GET /anaf/bilant/:cui': BilantReply;
  'GET /anaf/report/:cui/pdf': Download;
}

/** Maps, which browsers fetch by themselves. */
export interface PublicMapRoutes {
  'GET /harta': MapServices;
}

/** Addresses; an empty one is not set up. */
export interface MapServices {
  /** Of a tile, with {z}, {x} and {y}. */
  tiles: string;
  /** Whose map it is, as HTML. */
  attribution: string;
  /** Finds the place of an address. */
  geocoding: string;
  /** A map site that shows the address in its query "q". */
  webMap: string;
}

/** The published statements of every company. */
export interface PublicStatementRoutes {
  'GET /sf/cauta': StatementSearch;
  'GET /sf/istoric/:cui': StatementHistory;
}

type Ok<Reply> = { ok: true } & Reply;

type Found<Row> = Ok<{ count: number; results: Row[] }>;

/** The parts by which an address was searched; null for one that was left out. */
export type AskedAddress = Record<
  'judet' | 'localitate' | 'strada' | 'nr' | 'bloc' | 'scara' | 'apartament',
  string | null
>;

/** How the tax authority sees a firm: today, or on the last day of which its mirror tells while it is silent. */
export type AnafState = { verificat_la: string } & (
  | ({ found: true } & AnafEntry)
  /** With `error` nothing is known: the tax authority did not answer. */
  | { found: false; error?: string }
);

/** Without a company code there is nothing to ask the tax authority about. */
export type RegisteredFirm = OnrcFirmaDetail & { anaf?: AnafState };

export type FirmSheet = Ok<RegisteredFirm | UnregisteredFirm>;

/** Public bodies, associations, professionals: the tax authority knows them, the trade register does not. */
export interface UnregisteredFirm extends Record<
  'history' | 'reprezentanti_legali' | 'caen' | 'sucursale',
  []
> {
  current: null;
  anaf_only: true;
  anaf: AnafState;
}

/** With the latest statements that it filed. */
export interface AddressFirm extends OnrcAdresaRow {
  bilant?: { an: number; cifra_afaceri: number; profit_net: number; datorii: number } | null;
}

/** With the main activity of its latest statements: the register marks none. */
export interface CountyFirm extends OnrcGeoFirma {
  caen_principal?: { cod: string; denumire: string | null; an: number };
}

export type StatementOrder =
  | 'cifra_afaceri'
  | 'profit_net'
  | 'nr_salariati'
  | 'venituri_totale'
  | 'capitaluri'
  | 'active_total'
  | 'datorii';

/** One company's statements of one year, in whole lei; figures that the form lacks are null. */
export interface StatementYear extends Record<StatementOrder | 'cheltuieli_totale', number | null> {
  an: number;
  /** The form that was filed, such as "comercial" or "ong". */
  tip: string;
  caen: number | null;
  denumire: string | null;
  judet: string | null;
}

export interface StatementSearch {
  an: number;
  order: StatementOrder;
  dir: 'ASC' | 'DESC';
  rezultate: ({ cui: number } & Omit<
    StatementYear,
    'an' | 'cheltuieli_totale' | 'active_total' | 'datorii'
  >)[];
}

export interface StatementHistory {
  cui: string;
  /** Of the newest year. */
  denumire: string | null;
  /** Newest first. */
  ani: StatementYear[];
}
