/** In order of severity. */
export type ResultStatus = 'eroare' | 'avertisment' | 'info' | 'ok';

/** One check result. `regula` is plain text, `detalii` is HTML that the server wrote. */
export interface VerificationResult {
  categorie: string;
  regula: string;
  cod_regula: string | null;
  status: ResultStatus;
  detalii: string | null;
  valoare_asteptata: number | null;
  valoare_gasita: number | null;
  diferenta: number | null;
  referinta_legala: string | null;
  /** What it finds fault with; none where it speaks of sums, or of nothing wrong. */
  subject?: ResultSubject | null;
  /** Of some rules; it stays on the server. */
  facts?: ResultFacts;
}

/** What statistics and valuations take from a result: they never read its sentences. */
export interface ResultFacts {
  /** The account that a faulty line is posted on. */
  account?: string;
  partner?: { code: string; name: string };
  /** In percent. */
  share?: number;
}

/**
 * The code is written as it is stored, `id` is the row's own: codes may recur in a file. An `eInvoice` stands in the
 * user's archive, not in the file.
 */
export interface ResultSubject {
  kind: 'account' | 'transaction' | 'purchase' | 'sales' | 'payment' | 'supplier' | 'customer' | 'eInvoice';
  code: string;
  id?: number;
  /** The row of the faulty line, where the fault is one line's. */
  line?: number;
}

/** A result as it is stored for an import. */
export interface StoredResult extends VerificationResult {
  id: number;
  import_id: number;
  created_at: string;
  xml_snippet: string | null;
  subject: ResultSubject | null;
}

export type RiskLevel = 'ridicat' | 'mediu' | 'scăzut';

export interface ResultCounts {
  total: number;
  erori: number;
  avertismente: number;
  ok: number;
}
