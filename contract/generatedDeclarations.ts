import type { CodPR, D394PartnerKind, D394Type } from './d394Form.ts';
import type { ImportRow } from './imports.ts';
import type { Download } from './replies.ts';

/**
 * The D390 and the D394 that an import's invoices make, below /api. Each request works them out anew;
 * amounts are whole lei.
 */
export interface GeneratedDeclarationRoutes {
  /** Of the import's last month. */
  'GET /imports/:id/d390/preview': DerivedD390;
  /** With what the form says, a `D390FormData`: the XML that it makes holds the same. */
  'POST /imports/:id/d390/preview': DerivedD390;
  'POST /imports/:id/d390/xml': Download;
  'POST /imports/:id/d390/pdf': Download;
  /** As it is proposed. */
  'GET /imports/:id/d394/preview': DerivedD394;
  /** With what the form says, a `D394FormData`: the XML that it makes holds the same. */
  'POST /imports/:id/d394/preview': DerivedD394;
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
  /** The partner's VAT number without its country, right or wrong; "" without one. */
  codO: string;
  denO: string;
  /** Below zero when credit notes outweigh the invoices. */
  baza: number;
}

export interface DerivedD390 {
  import: ImportRow;
  operations: D390Operation[];
  rezumat: Record<`baza${D390Type}` | 'total_baza' | 'nrOPI', number>;
  /** Sales that may be triangular trade, which their tax code does not tell. Those chosen stand among the operations, too. */
  posibilT: D390Possible[];
  /** Why no XML can be made of the operations: a sentence for each partner, and what to do. Empty where it can. */
  piedici: string[];
}

export interface D390Possible extends D390Operation {
  /** By which `D390FormData.alegeri` names it. */
  key: string;
}

/** What the declarant fills in: the name on the page, and the longest text that the form takes. */
export const d390Fields = {
  nume_declar: { label: 'Nume declarant', longest: 75 },
  prenume_declar: { label: 'Prenume declarant', longest: 75 },
  functie_declar: { label: 'Funcție', longest: 50 },
  adresa: { label: 'Adresa', longest: 1000 },
  telefon: { label: 'Telefon', longest: 15, optional: true },
  fax: { label: 'Fax', longest: 15, optional: true },
  mail: { label: 'Email', longest: 200, optional: true },
} as const satisfies Record<string, { label: string; longest: number; optional?: true }>;

export type D390Field = keyof typeof d390Fields;

/** One row of the form: a partner, a type of operation and a rate. */
export interface D394Operation {
  /** By which `D394FormData.alegeri` names it. */
  key: string;
  tip: D394Type;
  tip_partener: D394PartnerKind;
  /** The VAT rate, one of those that the form knows. */
  cota: number;
  /** "" of partners of kind 2 without a valid code. */
  cuiP: string;
  denP: string;
  /** Of those alone; missing where no address tells it, and then the form does. */
  taraP?: string;
  /** The county by its number, in Romania. */
  judP?: string;
  /** Of N alone: by what it is shown, as proposed or chosen. */
  tip_document?: number;
  /** An invoice with several rates counts at the one with most VAT. */
  nrFact: number;
  baza: number;
  tva: number;
  /** What was traded, where the form asks for it: each is a choice, see `codPRsOf`. */
  bunuri?: D394Goods[];
}

export interface D394Goods {
  /** By which `D394FormData.alegeri` names it. */
  key: string;
  /** As proposed from the text of the invoices, or chosen; "" where nobody has told, and then no XML is made. */
  codPR: CodPR | '';
  /** What one of the invoices says of it. */
  text: string;
  /** Without those that stand with other goods of the same `codPR` already. */
  nrFact: number;
  baza: number;
  tva: number;
}

/** How many partners some rows of a declaration are with: one may have several, by type and rate. */
export function partnersIn(rows: readonly (D390Operation | D394Operation)[]): number {
  const partners = rows.map((row) =>
    'cuiP' in row ? row.cuiP || row.denP : row.tara + (row.codO || row.denO),
  );
  return new Set(partners).size;
}

/** Why invoices have no place in the form. */
export const leftOutLabels = {
  scutite: 'Scutite sau neimpozabile',
  ue: 'Comerț intracomunitar, pentru D390',
  codUe: 'Cod intracomunitar, partener din afara UE',
  import: 'Importuri și exporturi',
  altStat: 'Impozitate în afara României',
  faraCod: 'TVA de la cine nu are un cod fiscal românesc valid',
  neinregistrat: 'Din zile fără înregistrare în scopuri de TVA',
  faraCota: 'TVA care nu corespunde niciunei cote',
} as const;

/** Invoices of one partner that stay out of the form. */
export interface D394LeftOut {
  /** By which `D394FormData.alegeri` names it. */
  key: string;
  motiv: keyof typeof leftOutLabels;
  fel: 'vanzari' | 'achizitii';
  cuiP: string;
  denP: string;
  nrFact: number;
  baza: number;
  /** Whether they may be purchases under a special scheme, which only the user knows: the choice "AS" takes them in. */
  poateFiAS: boolean;
}

/** From the first to the last, "YYYY-MM-DD". */
export interface RegisteredDays {
  prima: string;
  ultima: string;
}

export interface DerivedD394 {
  import: ImportRow;
  /** What is declared: the form's period, or all of the import. */
  perioada: { luna: number; an: number; tip_D394: string };
  operations: D394Operation[];
  rezumat1: D394Rates[];
  rezumat2: D394RateSummary[];
  serieFacturi: D394Series[];
  informatii: D394Information;
  totals: D394Totals;
  leftOut: D394LeftOut[];
  /** Purchases that may be imported goods under a wrong tax code: the choice "import" leaves them out. */
  posibilImport: D394LeftOut[];
  /** Of whom the tax authority did not answer whether they are registered: they count as if they were. */
  neverificati: { cuiP: string; denP: string }[];
  /** The journal has sales to firms, and the file none of their invoices: the declaration lacks them. */
  faraFacturiEmise: boolean;
  /** Why no XML can be made of these operations: sentences that name partners, and what to do. Empty where it can. */
  piedici: string[];
  /** Where the firm joined or left VAT within the period: on which days it was registered. Those of other days are left out. */
  zileInregistrate: RegisteredDays[] | null;
  /** The tax authority did not answer whether it did: then `ownDaysUnknown` is said. */
  firmaNeverificata: boolean;
  /** What the registers know of the firm, for fields that are still empty. */
  propuneri: Partial<Record<'caen' | 'adresa' | 'telefon' | 'taraP' | 'judP' | 'functie_reprez', string>>;
}

export const ownDaysUnknown =
  'ANAF nu a răspuns în ce zile a fost firma înregistrată în scopuri de TVA, așa că declarația are facturile din toată perioada.';

/** What the operations of one kind of partner come to at one rate, by type. */
export interface D394Rates {
  tip_partener: D394PartnerKind;
  cota: number;
  /** Of kind 2 at 0 alone. */
  document_N?: number;
  sume: Partial<Record<D394Type, { facturi: number; baza: number; tva: number }>>;
  /** By the group of goods, `bun`. */
  bunuri: Record<string, { nr: number; baza: number; tva: number }>;
}

/** The same of all partners, at one rate above 0. C stands among A. */
export type D394RateSummary = Record<'cota' | `${'nrFacturi' | 'baza' | 'tva'}${'L' | 'A' | 'AI'}`, number>;

/** Numbers of invoices that follow each other. */
export interface D394Series {
  serieI: string;
  nrI: string;
  nrF: string;
}

export interface D394Information extends Record<`nrCui${1 | 2 | 3 | 4}` | 'nrFacturi', number> {
  /** VAT of suppliers on cash VAT that was paid in the period, by rate. */
  tvaDedAI: Record<number, number>;
  /** Of a firm that is on cash VAT itself: the VAT of other suppliers paid, and of customers who paid. */
  tvaDed: Record<number, number>;
  tvaCol: Record<number, number>;
}

/** Where the form tells what fell due because invoices were paid. */
export const paidVatLabels = {
  tvaDedAI: 'Dedusă, de la furnizori cu TVA la încasare',
  tvaDed: 'Dedusă, de la ceilalți furnizori',
  tvaCol: 'Colectată, de la clienți',
} as const;

export interface PaidVatRow {
  fel: string;
  cota: number;
  tva: number;
}

/** Its sums, the highest rate first. */
export function paidVatOf(informatii: D394Information): PaidVatRow[] {
  return (Object.keys(paidVatLabels) as (keyof typeof paidVatLabels)[]).flatMap((name) =>
    Object.entries(informatii[name])
      .map(([cota, tva]) => ({ fel: paidVatLabels[name], cota: Number(cota), tva }))
      .filter(({ tva }) => tva !== 0)
      .sort((a, b) => b.cota - a.cota),
  );
}

export interface D394Totals {
  totalOps: number;
  /** The control sum of the form: numbers of partners and bases together. */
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

/** What the declarant adds; a month that is missing is the import's last. */
export interface D390FormData extends Partial<Record<'luna' | 'an' | D390Field, Written>> {
  /** "T" for the possible triangular trade that is declared, by its `key`. */
  alegeri?: Record<string, string>;
}

export interface D394FormData extends Partial<
  Record<
    | 'luna'
    | 'an'
    /** L monthly, T quarterly, S half-yearly, A yearly. */
    | 'tip_D394'
    /** 1 when the firm pays VAT as it is paid itself; as the import says where it is missing. */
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
    /** Who prepares it, a key of `intocmitLabels`: the firm itself where it is missing. */
    | 'intocmit'
    /** Of the others: name, company code or personal code, and in which capacity. */
    | 'den_intocmit'
    | 'cif_intocmit'
    | 'calitate_intocmit'
    /** 1 when partners may see the data. */
    | 'optiune'
    /** 1 when there was trade with related persons. */
    | 'prsAfiliat'
    /** Where partners without a code live whose address does not tell it: the country, and in Romania the county's number. */
    | 'taraP'
    | 'judP',
    Written
  >
> {
  /**
   * What only the user knows, by the `key` of what it is about: the `codPR` of goods, the `tip_document` of an operation,
   * "AS" for what is left out, "import" for what may be imported.
   */
  alegeri?: Record<string, string>;
}
