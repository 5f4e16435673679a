import type { ResultSubject, StoredResult, VerificationResult } from '../../../contract/results.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';

/** Where a stored result keeps its subject. The kind is "" where it has none. */
export const subjectColumns = ['subject_kind', 'subject_code', 'subject_id', 'subject_line'] as const;

export interface ResultRow extends Omit<StoredResult, 'subject' | 'facts'> {
  /** Null in results from before these columns. */
  subject_kind: ResultSubject['kind'] | '' | null;
  subject_code: string | null;
  subject_id: number | null;
  subject_line: number | null;
  facts?: string | null;
}

export function withSubject(row: ResultRow): StoredResult {
  const { subject_kind, subject_code, subject_id, subject_line, facts: _facts, ...result } = row;
  if (subject_kind === null) return { ...result, subject: subjectInWords(result) };
  if (subject_kind === '') return { ...result, subject: null };
  const id = subject_id === null ? {} : { id: subject_id };
  const line = subject_line === null ? {} : { line: subject_line };
  return { ...result, subject: { kind: subject_kind, code: subject_code ?? '', ...id, ...line } };
}

/**
 * Reads the subject from the wording that results had when they told it in no other way. No wording is
 * added here: a finding brings its subject.
 */
export function subjectInWords(result: Omit<VerificationResult, 'subject'>): ResultSubject | null {
  if (result.status === 'ok') return null;
  const section = /Structura (\w+)$/.exec(result.referinta_legala ?? '')?.[1] ?? '';
  for (const { field, pattern, kind = sections[section] } of wordings) {
    const code = kind && pattern.exec(result[field] ?? '')?.[1];
    if (code) return { kind, code: asStored(code) };
  }
  return null;
}

/** What the parts of the file hold that checks of single lines refer to. */
const sections: Record<string, ResultSubject['kind'] | undefined> = {
  GeneralLedgerEntries: 'transaction',
  PurchaseInvoices: 'purchase',
  SalesInvoices: 'sales',
};

/** A document with its date, where it has one: "F-12/2025-03-05". */
const dated = String.raw`(.+?)(?:/(?:\d{4}-\d\d-\d\d[^ :]*|\d\d\.\d\d\.\d{4})?)?`;

const ofInvoice = String.raw`(?: linia \S+: |: contul )`;

/** In this order, for some texts begin or end with words of the file. */
const wordings: { field: 'regula' | 'detalii'; pattern: RegExp; kind?: ResultSubject['kind'] }[] = [
  { field: 'regula', pattern: /^Debit ≠ Credit: tranzacția (.+)$/, kind: 'transaction' },
  { field: 'regula', pattern: /^Factura cumpărare (.+) - \d+ apariții$/, kind: 'purchase' },
  { field: 'regula', pattern: /^Factura vânzare (.+) - \d+ apariții$/, kind: 'sales' },
  { field: 'regula', pattern: /^Valoare lei eronată debit: cont (\S+), /, kind: 'account' },
  { field: 'regula', pattern: new RegExp(`: ${dated}(?: linia \\S+)?$`) },
  { field: 'detalii', pattern: /^(?:Jurnal – )?Tranzacția (.+?), cont /, kind: 'transaction' },
  { field: 'detalii', pattern: new RegExp(`^Factur[aă] cumpărare ${dated}${ofInvoice}`), kind: 'purchase' },
  { field: 'detalii', pattern: new RegExp(`^Factur[aă] vânzare ${dated}${ofInvoice}`), kind: 'sales' },
  { field: 'detalii', pattern: new RegExp(`^Fact\\. ${dated}: `), kind: 'purchase' },
  { field: 'detalii', pattern: /^Cont (\S+): lipsesc /, kind: 'account' },
  {
    field: 'regula',
    pattern: /(?: cont| fără cont 121:|^Cont neînchis:) (?:activ |pasiv |bifuncțional )?(\S+)$/,
    kind: 'account',
  },
];

function asStored(code: string): string {
  return decodeXmlReferences(code).replaceAll('&', '&amp;').replaceAll('<', '&lt;');
}
