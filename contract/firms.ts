import type { FilePart } from './fileContents.ts';
import type { ImportRow } from './imports.ts';
import type { Flag } from './monitoring.ts';
import type { Done } from './replies.ts';

/** What a user may change of a firm, with the room that each field has. */
export const firmFields = {
  denumire: { label: 'Denumire', limit: 255 },
  adresa: { label: 'Adresă sediu', limit: 500 },
  oras: { label: 'Oraș', limit: 100 },
  judet: { label: 'Județ', limit: 100 },
  cod_postal: { label: 'Cod poștal', limit: 10 },
  cod_caen: { label: 'Cod CAEN', limit: 10 },
  forma_juridica: { label: 'Formă juridică', limit: 50 },
  nr_reg_comert: { label: 'Nr. Registrul Comerțului', limit: 50 },
  telefon: { label: 'Telefon', limit: 20 },
  email: { label: 'Email', limit: 255 },
  reprezentant_legal: { label: 'Reprezentant legal', limit: 255 },
} as const;

export type FirmField = keyof typeof firmFields;
export const firmFieldNames = Object.keys(firmFields) as FirmField[];

/** A company whose books a user keeps. */
export interface Firma extends Record<FirmField, string | null> {
  id: number;
  cui: string;
  is_default: 0 | 1;
  created_at: string;
  /** All as the tax authority last told; null when it was never heard of the firm. */
  platitor_tva: Flag;
  stare_inactiv: Flag;
  /** In its words, and what it comes to: 0 when struck off, suspended or the like. */
  stare_inregistrare: string | null;
  stare_activa: Flag;
  /** Of when this is: earlier than the last question when it was not answered. */
  anaf_updated_at: string | null;
}

/** With what its imports came to. */
export interface ListedFirma extends Firma {
  import_count: number;
  last_import: string | null;
  /** Percent of all results that are "ok"; null when there are none. */
  conform_rate: number | null;
}

export interface FirmaStats {
  firma: Firma;
  stats: {
    totalImports: number;
    /** D390 too. */
    totalD394: number;
    totalErrors: number;
    totalWarnings: number;
    totalOk: number;
    /** 0 when there are no results. */
    avgConformRate: number;
    /** Both of the import with the latest period. */
    lastImportDate: string | null;
    lastPeriod: string | null;
  };
  /** The latest period first. */
  imports: FirmaImport[];
}

export interface FirmaImport extends FilePart {
  id: number;
  perioada: string;
  erori: number;
  /** What its declarations say otherwise; null where none was compared. */
  eroriDeclaratii: number | null;
  avertismente: number;
  ok: number;
  total: number;
  /** 100 when it has no results. */
  conformRate: number;
  dataImport: string;
  status: ImportRow['status'];
}

/** `verificat_la` is of which day the firm is known when the tax authority does not answer ("YYYY-MM-DD"). */
export type FirmaRefresh =
  { success: true; firma: Firma; verificat_la?: string } | { success: false; message: string };

/** What goes on without the firm, unless its deletion ends it. */
export interface FirmTies {
  /** In the archive, where they stay. */
  eInvoices: number;
  /** New ones are fetched every day. */
  synchronised: boolean;
  /** Keys with which the client's AI service reads the firm's data. */
  connectors: number;
}

/** Below /api. */
export interface FirmRoutes {
  'GET /firme': ListedFirma[];
  'POST /firme': Firma;
  'POST /firme/auto-populate': { added: number; firme: Firma[] };
  'PUT /firme/:id/default': Done;
  'POST /firme/:id/refresh-anaf': FirmaRefresh;
  'GET /firme/:id/stats': FirmaStats;
  'PUT /firme/:id': Firma;
  'GET /firme/:id/ties': FirmTies;
  /** With `end=true` its synchronisation and its connectors end, too. */
  'DELETE /firme/:id': Done;
}
