import { xmlFileText } from '../../utils/xmlFile.ts';

/** A text to find in the audit file, and the elements of which one must enclose it, in order. */
export interface SearchTerm {
  term: string;
  blockTypes: string[];
}

/**
 * The part of the audit file that a result speaks of, or null. The file is read once, in pieces, while
 * other requests go on, and only as far as needed.
 */
export async function locateFragment(
  filePath: string,
  result: { regula: string | null; detalii: string | null },
): Promise<string | null> {
  const terms = getSearchTerms(result);
  // "77" also stands in amounts and dates: an element that holds just the term is the one meant.
  const whole = terms.map(({ term, blockTypes }) => ({
    term: term.includes('>') ? term : `>${term}<`,
    blockTypes,
  }));
  const searches = [...whole, ...terms].map(({ term, blockTypes }) => fragmentSearch(term, blockTypes));
  let fragment: string | null = null;
  for await (const piece of xmlFileText(filePath)) {
    for (const [i, search] of searches.entries()) {
      const found = search.read(piece);
      if (found === null) continue;
      // Earlier terms say more about the result: only they can still better what was found.
      fragment = found;
      searches.length = i;
    }
    if (searches.length === 0) return fragment;
  }
  for (const search of searches) {
    const found = search.end();
    if (found !== null) return found;
  }
  return fragment;
}

/** The element of one of the types that encloses the first occurrence of the term that has one. */
export function extractXmlBlock(
  xmlContent: string,
  searchTerm: string,
  blockTypes?: string[],
): string | null {
  const search = fragmentSearch(searchTerm, blockTypes);
  return search.read(xmlContent) ?? search.end();
}

/** What a result's title and details name: an account, a company, an invoice, a transaction, a tax code. */
export function getSearchTerms(result: { regula: string | null; detalii: string | null }): SearchTerm[] {
  const text = `${result.regula ?? ''} ${result.detalii ?? ''}`;
  return namings.flatMap(({ pattern, terms }) => {
    const found = pattern.exec(text)?.[1];
    return found === undefined ? [] : terms(found);
  });
}

const invoices = ['PurchaseInvoice', 'SalesInvoice'];

/** How texts name things, and how the file does. */
const namings: { pattern: RegExp; terms: (found: string) => SearchTerm[] }[] = [
  {
    pattern: /[Cc]ont\s+(\d{3,}(?:\.\d+)*)(?![\p{L}\d_])/u,
    terms: (account) => [{ term: `AccountID>${account}<`, blockTypes: ['Account'] }],
  },
  {
    pattern: /CUI\s*[:\s]?\s*(\d{5,10})/,
    terms: (term) => [
      { term, blockTypes: [...invoices, 'SupplierOpeningBalance', 'CustomerOpeningBalance'] },
    ],
  },
  {
    pattern: /[Ff]actur[aă]\s+(?:(?:de\s+)?(?:cumpărare|achiziție|vânzare)\s+)?(\S+)/,
    terms: (found) => {
      const term = documentNumber(found);
      // A number alone stands everywhere in a file.
      return /^\d{5,}$/.test(term) ? [] : [{ term, blockTypes: invoices }];
    },
  },
  {
    pattern: /[Tt]ranzacți[ea]\s+(\S+)/,
    terms: (found) => [{ term: documentNumber(found), blockTypes: ['Transaction'] }],
  },
  {
    pattern: /TaxCode=(\S+?)[\s"),|]/,
    terms: (code) => [
      { term: `TaxCode>${code}<`, blockTypes: ['TaxTableEntry', 'TaxCodeDetails'] },
      { term: `TaxCode>${code}<`, blockTypes: ['InvoiceLine', ...invoices] },
    ],
  },
];

/** Texts write "A-12/2025-03-05:" and "1001,": the date and the punctuation are no part of the number. */
function documentNumber(text: string): string {
  return text.replace(/[,;:.]+$/, '').replace(/\/\d{4}-\d\d-\d\d$/, '');
}

const defaultTypes = [
  'Account',
  'Transaction',
  'PurchaseInvoice',
  'SalesInvoice',
  'SupplierOpeningBalance',
  'CustomerOpeningBalance',
  'Payment',
];

/** What the blocks are called inside the sections of a D406 file. */
const otherNames: Record<string, string> = {
  PurchaseInvoice: 'Invoice',
  SalesInvoice: 'Invoice',
  SupplierOpeningBalance: 'Supplier',
  CustomerOpeningBalance: 'Customer',
};

/** An opening tag counts up to this many characters before the term. */
const windowLength = 50_000;
const fragmentLength = 2000;
/** No tag of interest is longer, its namespace prefix included. */
const tagLength = 200;

/** An element around an occurrence of the term; complete once its closing tag has passed. */
interface Block {
  name: string;
  start: number;
  head: string;
  fragment: string | null;
}

/** Takes a text in pieces and answers with the fragment as soon as it is certain. */
function fragmentSearch(term: string, blockTypes: string[] = defaultTypes) {
  const names = [...new Set(blockTypes.flatMap((type) => [type, otherNames[type] ?? type]))];
  const tags = new RegExp(`<(/?)(?:\\w+:)?(${names.join('|')})>`, 'g');
  /** The part of the text that still matters; all positions are in it. */
  let text = '';
  let next = 0;
  /** Elements whose last tag before `scanned` is an opening one, and where it stands. */
  const open = new Map<string, number>();
  let scanned = 0;
  let blocks: Block[] = [];

  return {
    read: (piece: string) => search(piece, false),
    end: () => search('', true) ?? blocks.find(({ fragment }) => fragment !== null)?.fragment ?? null,
  };

  function search(piece: string, isLast: boolean): string | null {
    if (term === '') return null;
    text += piece;
    while (blocks.length === 0) {
      const found = text.indexOf(term, next);
      next = found === -1 ? Math.max(next, text.length - term.length + 1) : found;
      // The beginning of a fragment must be at hand whole.
      if (found === -1 || (!isLast && text.length < found + fragmentLength + tagLength)) {
        forget(next - windowLength);
        return null;
      }
      blocks = blocksAround(found);
      next = blocks.length === 0 ? found + 1 : found;
    }
    return closeBlocks();
  }

  function blocksAround(position: number): Block[] {
    const from = Math.max(scanned, position - windowLength, 0);
    for (const { 1: slash, 2: name = '', index } of text.slice(from, position).matchAll(tags)) {
      if (slash) open.delete(name);
      else open.set(name, from + index);
    }
    scanned = position - tagLength;
    return names.flatMap((name) => {
      const start = open.get(name);
      if (start === undefined || start < position - windowLength) return [];
      return [{ name, start, head: text.slice(start, start + fragmentLength), fragment: null }];
    });
  }

  function closeBlocks(): string | null {
    for (const { 0: tag, 1: slash, 2: name, index } of text.slice(next).matchAll(tags)) {
      const block = blocks.find((one) => one.name === name && one.fragment === null);
      if (!slash || !block) continue;
      const end = next + index + tag.length;
      const isShort = end - block.start <= fragmentLength;
      block.fragment = isShort ? text.slice(block.start, end) : `${block.head}\n... (trunchiat)`;
      if (block === blocks[0]) return block.fragment;
    }
    next = Math.max(next, text.length - tagLength);
    forget(next);
    return null;
  }

  function forget(length: number): void {
    if (length <= 0) return;
    text = text.slice(length);
    next -= length;
    scanned -= length;
    for (const [name, start] of open) open.set(name, start - length);
    for (const block of blocks) block.start -= length;
  }
}
