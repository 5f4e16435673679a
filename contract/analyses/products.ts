import type { Download, EventStream } from '../replies.ts';

/** What a firm buys and sells, by product; `cui` names the firm. */
export interface ProductRoutes {
  /** `cont`, `from`, `to`, `q` and `limit` narrow it: see `ProductQuery`. */
  'GET /analiza-produse': ProductAnalysis;
  /** How far the reading of the invoices is that the analysis needs; once it ends, the analysis is quick. */
  'GET /analiza-produse/progres': EventStream<ProductProgress>;
  'GET /analiza-produse/pdf': Download;
}

export interface ProductProgress {
  /** Of the periods that had to be read, in percent. */
  percent: number;
  done?: true;
}

export interface ProductQuery {
  /** The first digits of the invoice lines' accounts. */
  cont?: string;
  /** The first and the last month, "YYYY-MM". */
  from?: string;
  to?: string;
  /** Narrows the two lists of products only. */
  q?: string;
  /** The length of these lists. */
  limit?: string;
}

/** Amounts are in lei, without VAT; shares are parts of 1 unless they say percent. */
export interface ProductAnalysis {
  cui: string;
  company_name: string;
  imports: number;
  /** In order, as everywhere here "YYYY-MM". */
  months: string[];
  totals: Sides;
  /** Before the search. */
  productCounts: Sides;
  topSales: SoldProduct[];
  topPurchases: ProductEntry[];
  monthlyTotals: ({ luna: string } & Sides)[];
  abc: { a: number; b: number; c: number; total: number };
  partners: { clients: PartnerEntry[]; suppliers: PartnerEntry[] };
  marja: Margin[];
  alerts: ProductAlerts;
  oportunitati: ProductOpportunities;
}

export interface Sides {
  sales: number;
  purchases: number;
}

export type Monthly = Record<string, { amount: number; qty: number }>;

export interface ProductEntry {
  /** The name as it is compared. */
  key: string;
  name: string;
  amount: number;
  qty: number;
  /** VAT. */
  tax: number;
  lines: number;
  /** Lines that take something back. */
  negLines: number;
  avgPrice: number | null;
  pmin: number | null;
  pmax: number | null;
  taxCodes: string[];
  partnersCount: number;
  topPartners: { name: string; amount: number; share: number }[];
  monthly: Monthly;
}

export interface SoldProduct extends ProductEntry {
  abc: AbcClass;
}

export type AbcClass = 'A' | 'B' | 'C';

export interface PartnerEntry {
  name: string;
  amount: number;
  share: number;
  productsCount: number;
  firstLuna: string | null;
  lastLuna: string | null;
  monthly: Monthly;
  topProducts: { name: string; amount: number; qty: number; avgPrice: number | null; share: number }[];
}

export interface Margin {
  name: string;
  avgBuy: number;
  avgSell: number;
  markupPct: number;
  salesAmount: number;
}

export interface ProductAlerts {
  subCost: { name: string; avgSell: number; avgBuy: number; diffPct: number; salesAmount: number }[];
  tvaInconsistent: { name: string; taxCodes: string[]; amount: number; side: 'vânzări' | 'achiziții' }[];
  dispersie: { name: string; pmin: number; pmax: number; factor: number; amount: number }[];
  /** The share is in percent. */
  concentrare: { name: string; partner: string; share: number; amount: number }[];
  retururi: { name: string; negLines: number; lines: number; rate: number; amount: number }[];
  preturiPreferentiale: {
    name: string;
    partner: string;
    clientPrice: number;
    avgPrice: number;
    devPct: number;
    amount: number;
  }[];
}

export interface ProductOpportunities {
  economii: {
    name: string;
    saving: number;
    minSupplier: string;
    minPrice: number;
    avgPaid: number | null;
    amount: number;
  }[];
  /** Of all savings, also those that the list has no room for. */
  totalEconomii: number;
  singleSourcing: { name: string; supplier: string; amount: number }[];
  clientiPierduti: {
    name: string;
    partner: string;
    lastLuna: string;
    monthsActive: number;
    amount: number;
  }[];
}
