import type { RiskLevel } from './results.ts';

export type ImportStatus = 'processing' | 'imported' | 'verified' | 'error';

/** One uploaded audit file of a user, with all its columns. */
export interface ImportRow {
  id: number;
  user_id: number;
  filename: string;
  cui: string | null;
  company_name: string | null;
  perioada: string | null;
  period_start: number | null;
  period_start_year: number | null;
  period_end: number | null;
  period_end_year: number | null;
  currency: string | null;
  tax_accounting_basis: string | null;
  software: string | null;
  data_import: string;
  status: ImportStatus;
  total_accounts: number;
  total_journal_entries: number;
  total_invoices: number;
  /** Those of them that the company issued. */
  total_sales_invoices: number;
  total_payments: number;
  errors_count: number;
  warnings_count: number;
  ok_count: number;
  /** What its comparisons with D300, D390 and D394 say is wrong; null where there are none. */
  comparison_errors: number | null;
  file_path: string | null;
  risk_score: number | null;
  risk_level: RiskLevel | null;
  company_tax_type: string | null;
  company_email: string | null;
  header_comment: string | null;
  segment_index: number | null;
  total_segments: number | null;
  /** Those of `toldSections` whose element the file lacks, with commas between them. */
  missing_sections: string | null;
  /** `UnreadAmounts` as JSON; null where all could be read. */
  unread_amounts: string | null;
  /** What is still going on with it, or was cut off by a stop of the server. */
  unfinished: 'run' | 'deletion' | null;
  /** Declarations that came along and were not read, such as "D394 d394.xml". */
  unread_declarations: string | null;
}

/** Refuses what is made of a whole file, or of its checks, until there is one: the same request answers then. */
export const importUnderWay = 'Importul este încă în lucru. Încercați din nou după ce se încheie.';
export const checksUnderWay =
  'Verificările importului sunt încă în curs. Încercați din nou după ce se încheie.';

/** For what an import is too early; null where it has come that far. Half a file would pass for the books. */
export function tooEarly(
  { status, unfinished }: Pick<ImportRow, 'status' | 'unfinished'>,
  { checked }: { checked: boolean },
): string | null {
  if (status === 'processing') return importUnderWay;
  // Before the first checks have ended all would seem in order.
  return checked && status === 'imported' && unfinished ? checksUnderWay : null;
}

/** A stop has cut off its reading: nothing of the file is left. The last row that is stored counts them all. */
export function wasCutOff({ status, total_accounts }: Pick<ImportRow, 'status' | 'total_accounts'>): boolean {
  return status === 'error' && total_accounts === 0;
}

/** Texts of an audit file that should be amounts. They count as far as they begin with a number. */
export interface UnreadAmounts {
  count: number;
  /** The first few, with the element in which each stands. */
  examples: { place: string; text: string }[];
}
