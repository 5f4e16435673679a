import type { Download, Leaving } from './replies.ts';

/** The signatures through which e-invoices are fetched; below /api, behind the module's gate. */
export interface EfacturaConnectionRoutes {
  'GET /efactura/status': EfacturaStatus;
  /** `enabled`: whether audit files are compared with the e-invoices. */
  'POST /efactura/verify-settings': { enabled: boolean };
  /** `cont_id` of the signature to authorise again, or a `label` for a new one. The browser goes to `url`. */
  'POST /efactura/connect': { url: string };
  /** For desktop installations, which keep them in memory. */
  'GET /efactura/desktop-credentials': EfacturaClient;
  'GET /efactura/desktop-available': { available: boolean };
  /** For the desktop's certificate window, which gives back the `code` that is posted to /desktop-connect. */
  'POST /efactura/desktop-authorize-url': { url: string };
  'POST /efactura/desktop-connect': { ok: true; cont: number };
  'PUT /efactura/conturi/:id': { ok: true };
  'DELETE /efactura/conturi/:id': { ok: true };
  /** `dest`: the page to come back to. The browser goes to `url` and shows its certificate once more. */
  'GET /efactura/whoami-link': { url: string };
}

/** The synchronised companies and their archived invoices; below /api, behind the same gate. */
export interface EfacturaArchiveRoutes {
  'POST /efactura/firms': { ok: true };
  'PUT /efactura/firms/:id': { ok: true };
  /** Takes a company out of the synchronisation; its invoices stay. */
  'DELETE /efactura/firms/:id': { ok: true };
  /** `mode`: "full" fetches what the tax authority still lists, "fresh" only what comes from now on. */
  'POST /efactura/initial-sync': InitialSync;
  /** Answers at the end, which can take many minutes; `cif` for one company alone. */
  'POST /efactura/sync': { results: SyncResult[] };
  /** Queries `page`, `limit`, `cif`, `directie` and `search`. */
  'GET /efactura/invoices': EfacturaList;
  /** With `format=xml` the invoice's own file. */
  'GET /efactura/invoices/:id': ArchivedInvoice;
  'GET /efactura/invoices/:id/pdf': Download;
}

/** What is opened without a sign-in; below /api/public. */
export interface EfacturaPublicRoutes {
  /** Where the tax authority's sign-in ends; leads into the application. */
  'GET /efactura/callback': Leaving;
  /** Reached through the proxy that asks for a certificate; leads back into the application. */
  'GET /efactura/whoami': Leaving;
  /** For whoever holds the link. */
  'GET /efactura/pdf/:token': Download;
}

export interface EfacturaStatus {
  /** The server has what the tax authority gave it at registration. */
  configured: boolean;
  /** At least one signature. */
  connected: boolean;
  conturi: Signature[];
  /** Of the first signature. */
  connected_at: string | null;
  access_expires_at: string | null;
  verify_enabled: boolean;
  firms: SyncedFirm[];
  /** Archived messages. */
  counts: { total: number; primite: number; emise: number; erori: number };
  /** Invoices that the tax authority listed and did not hand out for 7 days, newest first, 50 at most. */
  nedescarcate: UnfetchedInvoice[];
}

/** With these words begins whatever is told of a signature that only its certificate opens again. */
export const reconnectText = 'Reconectați semnătura';

/** The tokens of one certificate. */
export interface Signature {
  id: number;
  label: string;
  /** The label was made up and names nobody. */
  label_auto: boolean;
  connected_at: string | null;
  access_expires_at: string | null;
  /** From then on only the certificate can renew the access. */
  refresh_expires_at: string | null;
  /** Already now: the tax authority has ended the access, or what is stored of it cannot be read. */
  lost: boolean;
  cert_nume: string | null;
  cert_serie: string | null;
  cert_emitent: string | null;
}

export interface SyncedFirm {
  id: number;
  /** Digits alone. */
  cif: string;
  denumire: string | null;
  /** 0 once its synchronisation has ended: nothing new is fetched until the next import of the company. */
  enabled: number;
  /** The signature that serves it; null for the user's first. */
  cont_id: number | null;
  cont_label: string | null;
  last_sync_at: string | null;
  /** Also names invoices that could not be downloaded in a synchronisation that came to its end. */
  last_sync_error: string | null;
  /** Right now. */
  syncing: boolean;
}

export type UnfetchedInvoice = Pick<
  EfacturaRow,
  'id' | 'cif' | 'anaf_id' | 'directie' | 'data_mesaj' | 'partner_cif'
>;

export interface InitialSync {
  mode: 'full' | 'fresh';
  /** The user's companies, and how many of them are new. */
  firms: number;
  firms_added: number;
  /** Invoices are being fetched; `status` says for which companies. */
  started: boolean;
}

export type SyncResult = FirmSync | { cif: string; error: string };

export interface FirmSync {
  cif: string;
  /** Messages listed: those new in the archive, those in it already, and downloads that failed. */
  found: number;
  new: number;
  skipped: number;
  /** The next synchronisation tries them again. */
  errors: number;
}

export type Direction = 'primita' | 'emisa' | 'eroare' | 'mesaj';

export interface EfacturaList {
  total: number;
  page: number;
  limit: number;
  rows: EfacturaRow[];
}

/** One archived message. An invoice has a number unless its file is missing or holds no invoice. */
export interface EfacturaRow {
  id: number;
  /** The synchronised company. */
  cif: string;
  anaf_id: string;
  directie: Direction;
  /** YYYYMMDDhhmm, in Romanian time. */
  data_mesaj: string;
  invoice_number: string | null;
  issue_date: string | null;
  /** The other party. */
  partner_cif: string | null;
  partner_name: string | null;
  currency: string | null;
  /** Negative for credit notes. */
  total_fara_tva: number;
  total_tva: number;
  total: number;
  detalii: string;
}

export interface ArchivedInvoice {
  meta: Pick<EfacturaRow, 'id' | 'cif' | 'directie' | 'anaf_id' | 'data_mesaj'> & { id_solicitare: string };
  detaliu: InvoiceContent;
}

/** An e-invoice as its XML has it; amounts are as written, also in credit notes. */
export interface InvoiceContent {
  tip: 'Factură' | 'Notă de credit (storno)';
  numar: string;
  data_emiterii: string;
  data_scadentei: string;
  moneda: string;
  furnizor: InvoiceParty;
  client: InvoiceParty;
  iban: string;
  note: string;
  linii: InvoiceLine[];
  tva: InvoiceVat[];
  totaluri: {
    valoare_linii: number;
    baza: number;
    tva: number;
    total: number;
    de_plata: number;
    reduceri: number;
    avans: number;
  };
}

export interface InvoiceParty {
  nume: string;
  /** Without "RO". */
  cif: string;
  adresa: string;
  tara: string;
}

export interface InvoiceLine {
  id: string;
  denumire: string;
  descriere: string;
  cantitate: number;
  um: string;
  pret_unitar: number;
  valoare: number;
  cota_tva: number | null;
}

export interface InvoiceVat {
  baza: number;
  tva: number;
  cota: number;
  categorie: string;
  /** Why no VAT is charged. */
  scutire: string;
}

/** What the tax authority gave the operator at registration. */
export interface EfacturaClient {
  clientId: string;
  clientSecret: string;
  redirectUri: string;
}
