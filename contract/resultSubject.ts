import type { VerificationResult } from './results.ts';
import { decodeXmlReferences } from './xmlReferences.ts';

/** What a check result finds fault with. The code is written as it is stored. */
export interface ResultSubject {
  kind: 'account' | 'transaction' | 'purchase' | 'sales';
  code: string;
}

/**
 * Reads it from the wording of the checks, so that the page can lead to the lines behind a result; null
 * where it speaks of sums or of nothing wrong.
 */
export function subjectOf(result: VerificationResult): ResultSubject | null {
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
const dated = String.raw`(.+?)(?:/(?:\d{4}-\d\d-\d\d[^ :]*)?)?`;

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
