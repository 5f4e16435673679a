/*
 * Brings the supplier and the customer report into one shape, so that the same code can show
 * either. `reports` holds the wording and the loaders of each kind; its `load` fetches the rows
 * and passes them through `supplier` or `customer`, which rename the fields that differ.
 * `totalsOf` then works on the common `Partner` rows, whichever kind they came from.
 */
import type {
  CustomerReportRow,
  PartnerDetails,
  SupplierReportRow,
} from '../../../../../contract/partnerReports.ts';
import { sumOf } from '../../../../../contract/money.ts';
import { apiClient } from '../../../api/client.ts';

export type ReportKind = 'furnizori' | 'clienti';

/** One record of a supplier or customer, who has one per account. */
export interface Partner {
  id: number;
  /**
   * The supplier or customer id. Rows of one partner share it, so it cannot serve as a key for
   * rows; `totalsOf` relies on it to tell partners apart.
   */
  code: string;
  name: string | null;
  registration_number: string | null;
  account_id: string | null;
  /**
   * The four balances are of this row's account only, so they may differ between rows with the
   * same code.
   */
  opening_debit_balance: number;
  opening_credit_balance: number;
  closing_debit_balance: number;
  closing_credit_balance: number;
  /** Of all their accounts together, as the three after it. */
  invoiced: number;
  invoices: number;
  paid: number;
  payments: number;
}

/** Where the report of the suppliers and that of the customers differ. */
export const reports = {
  furnizori: {
    title: 'Raport Furnizori',
    lead: 'Centralizare furnizori cu facturi, plăți și operațiuni din registrul jurnal',
    loading: 'Se încarcă furnizori...',
    icon: '🏢',
    partners: 'Furnizori',
    code: 'Supplier ID',
    search: 'Caută furnizor (nume, CIF, ID, cont)...',
    none: 'Niciun furnizor găsit',
    choose: 'Selectează un furnizor din tab-ul Centralizare',
    invoiced: { column: 'Cumpărări', total: 'Total cumpărări', panel: 'Facturi' },
    paid: {
      column: 'Plăți',
      count: 'Nr. plăți',
      total: 'Total plăți',
      icon: '💳',
      amount: 'Suma plătită',
      none: 'Fără plăți',
    },
    closing: [
      { key: 'closing_credit_balance', label: 'SF Credit' },
      { key: 'closing_debit_balance', label: 'SF Debit' },
    ],
    // `supplier` is a function declaration and therefore hoisted, so it can be named here above
    // its definition.
    load: async (importId: string) => (await apiClient.getFurnizoriRaport(importId)).data.map(supplier),
    loadDetails: apiClient.getFurnizorDetalii,
  },
  clienti: {
    title: 'Raport Clienți',
    lead: 'Centralizare clienți cu facturi emise, încasări și operațiuni din registrul jurnal',
    loading: 'Se încarcă clienți...',
    icon: '👤',
    partners: 'Clienți',
    code: 'Customer ID',
    search: 'Caută client (nume, CIF, ID, cont)...',
    none: 'Niciun client găsit',
    choose: 'Selectează un client din tab-ul Centralizare',
    invoiced: { column: 'Vânzări', total: 'Total vânzări', panel: 'Facturi emise' },
    paid: {
      column: 'Încasări',
      count: 'Nr. înc.',
      total: 'Total încasări',
      icon: '💵',
      amount: 'Suma încasată',
      none: 'Fără încasări',
    },
    closing: [
      { key: 'closing_debit_balance', label: 'SF Debit' },
      { key: 'closing_credit_balance', label: 'SF Credit' },
    ],
    load: async (importId: string) => (await apiClient.getClientiRaport(importId)).data.map(customer),
    loadDetails: apiClient.getClientDetalii,
  },
} as const satisfies Record<ReportKind, Report>;

/**
 * What `satisfies` checks each report against, while `as const` keeps the literal texts and keys
 * in the type of `reports`.
 */
interface Report {
  /**
   * Exactly two columns, in the order given: credit comes first for suppliers, debit first for
   * customers.
   */
  closing: readonly [ClosingColumn, ClosingColumn];
  load: (importId: string) => Promise<Partner[]>;
  loadDetails: (importId: string, code: string) => Promise<{ data: PartnerDetails }>;
  /**
   * Lets the texts and groups of texts through unchecked; a missing or misspelt one is not noticed
   * here.
   */
  [text: string]: unknown;
}

interface ClosingColumn {
  key: 'closing_debit_balance' | 'closing_credit_balance';
  label: string;
}

/**
 * Takes out the fields with names of their own and leaves the rest in `row`, which must already
 * fit `Partner`. A field newly added to the contract passes through with it.
 */
function supplier({
  supplier_id,
  cumparari,
  cumparari_note,
  plati_total,
  plati_note,
  ...row
}: SupplierReportRow): Partner {
  const figures = { invoiced: cumparari, invoices: cumparari_note, paid: plati_total, payments: plati_note };
  return { ...row, code: supplier_id, ...figures };
}

/**
 * The counterpart of `supplier`: sales and receipts land in the same `invoiced` and `paid` that
 * hold purchases and payments there.
 */
function customer({
  customer_id,
  vanzari,
  vanzari_note,
  incasari_total,
  incasari_note,
  ...row
}: CustomerReportRow): Partner {
  const figures = {
    invoiced: vanzari,
    invoices: vanzari_note,
    paid: incasari_total,
    payments: incasari_note,
  };
  return { ...row, code: customer_id, ...figures };
}

/** What all partners come to; one with several accounts has several rows and counts once. */
export function totalsOf(partners: readonly Partner[]) {
  // The map keeps the last row of each code. Any row would do, since the amounts on each already
  // cover all accounts: two rows of one partner, both with 100 invoiced, add 100 and not 200.
  // Balances could not be summed this way, as those of the dropped rows would be lost.
  const each = [...new Map(partners.map((partner) => [partner.code, partner])).values()];
  return { count: each.length, invoiced: sumOf(each, 'invoiced'), paid: sumOf(each, 'paid') };
}
