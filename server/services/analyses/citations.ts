import type { Subject } from './documents.ts';

/**
 * What the plain details of a finding without a subject speak of: the first transaction, document, account and
 * partner. Whether the import has them remains to be seen.
 */
export function citedIn(details: string): Subject[] {
  return citations.flatMap(({ kinds, patterns }) => {
    const code = patterns.map((pattern) => pattern.exec(details)?.[1]?.trim()).find(Boolean);
    return code ? kinds.map((kind) => ({ kind, code })) : [];
  });
}

const citations: { kinds: Subject['kind'][]; patterns: RegExp[] }[] = [
  {
    kinds: ['transaction'],
    patterns: [/tranzac[tț]i[ae]\s+([\w-]+)/i, /TransactionID[:\s]+([\w-]+)/i],
  },
  {
    // Of two invoices with one number, that of a supplier is the likelier to be in doubt.
    kinds: ['purchase', 'sales'],
    patterns: [/factur[aă]\s+([\w/-]+)/i, /document\s+([\w/-]+)/i, /InvoiceNo[:\s]+([\w/-]+)/i],
  },
  { kinds: ['account'], patterns: [/\bcont(?:ul)?\s+(\d{3,4})/i] },
  { kinds: ['supplier'], patterns: [/furnizor(?:ul)?\s+([^,;\n]+)/i] },
  { kinds: ['customer'], patterns: [/client(?:ul)?\s+([^,;\n]+)/i] },
];
