/** Below /api. */
export interface SuspectInvoiceRoutes {
  'GET /imports/:id/facturi-fictive': SuspectInvoices;
}

export interface SuspectInvoices {
  company: string | null;
  perioada: string | null;
  summary: {
    total_facturi_analizate: number;
    facturi_suspecte: number;
    nivel_ridicat: number;
    nivel_mediu: number;
    nivel_atentie: number;
    valoare_totala_suspecta: number;
  };
  /** The highest scores first, at most 500 of them. */
  facturi: SuspectInvoice[];
}

export interface SuspectInvoice {
  /** Of its row: numbers recur. */
  id: number;
  invoice_no: string;
  invoice_date: string | null;
  /** "UNKNOWN" for invoices without a supplier. */
  supplier_id: string;
  supplier_name: string;
  /** With VAT, as far as the supplier charges it. */
  gross_total: number;
  score: number;
  nivel: 'ridicat' | 'mediu' | 'atenție';
  signals: { semnal: string; puncte: number }[];
}
