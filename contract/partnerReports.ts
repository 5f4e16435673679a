import type { CustomerRow, SupplierRow } from './importViews.ts';

/**
 * What an import's partners invoiced and were paid, below /api. A partner stands in the file once per
 * account of theirs, and each of these rows carries the figures of the whole partner.
 */
export interface PartnerReportRoutes {
  'GET /imports/:id/furnizori-raport': SupplierReportRow[];
  'GET /imports/:id/clienti-raport': CustomerReportRow[];
  'GET /imports/:id/furnizori/:supplierId/detalii': PartnerDetails;
  'GET /imports/:id/clienti/:customerId/detalii': PartnerDetails;
}

export interface SupplierReportRow extends SupplierRow {
  /** Without VAT. */
  cumparari: number;
  /** How many invoice numbers. */
  cumparari_note: number;
  plati_total: number;
  /** How many payment references. */
  plati_note: number;
}

export interface CustomerReportRow extends CustomerRow {
  vanzari: number;
  vanzari_note: number;
  incasari_total: number;
  incasari_note: number;
}

export interface PartnerDetails {
  facturi: PartnerInvoice[];
  /** Of a customer the receipts. */
  plati: PartnerPayment[];
  gle: PartnerEntry[];
}

export interface PartnerInvoice {
  invoice_no: string;
  invoice_date: string | null;
  invoice_type: string | null;
  account_id: string | null;
  baza: number;
  total_tva: number;
  total: number;
}

export interface PartnerPayment {
  payment_ref_no: string | null;
  transaction_date: string | null;
  description: string | null;
  suma_platita: number;
}

/** A journal line that names the partner, or whose transaction does. */
export interface PartnerEntry {
  transaction_id: string;
  transaction_date: string | null;
  explicatia: string | null;
  account_id_deb: string;
  /** The accounts of the transaction's other lines, with commas between them: the first hundred, then how many more. */
  account_id_cre: string | null;
  suma_d: number;
  suma_c: number;
}
