import type { ResultSubject } from '../../../contract/results.ts';
import { xmlParts } from '../../base/files/pdfXmlExtractor.ts';

/** A text to find in the audit file, and the elements of which one must enclose it, in order. */
export interface SearchTerm {
  term: string;
  blockTypes: string[];
  /** Elements that hold just what the text names, where it does not say how long the name is. */
  exact?: string[];
}

/**
 * The part of the audit file that a result speaks of, or null. The file is read once, in pieces, while
 * other requests go on, and only as far as needed.
 */
export async function locateFragment(
  filePath: string,
  result: { regula: string | null; detalii: string | null; subject?: ResultSubject | null },
): Promise<string | null> {
  if (result.subject?.kind === 'eInvoice') return null;
  const terms = [...(result.subject ? termsOf(result.subject) : []), ...getSearchTerms(result)];
  if (terms.length === 0) return null;
  // "77" also stands in amounts and dates: an element that holds just the term is the one meant.
  const whole = terms.flatMap(({ term, blockTypes, exact = [] }) =>
    [...exact, term.includes('>') ? term : `>${term}<`].map((element) => ({ term: element, blockTypes })),
  );
  const searches = [...whole, ...terms].map(({ term, blockTypes }) => fragmentSearch(term, blockTypes));
  let fragment: string | null = null;
  for await (const part of partsOf(filePath)) {
    for (const [i, search] of searches.entries()) {
      const found = search(part);
      if (found === null) continue;
      // Earlier terms say more about the result: only they can still better what was found.
      fragment = found;
      searches.length = i;
    }
    if (searches.length === 0) break;
  }
  return fragment;
}

/** The element of one of the types that encloses the first occurrence of the term that has one. */
export function extractXmlBlock(
  xmlContent: string,
  searchTerm: string,
  blockTypes?: string[],
): string | null {
  return fragmentSearch(searchTerm, blockTypes)({ text: xmlContent, start: 0, isLast: true });
}

/** What a result's title and details name: an account, a company, an invoice, a transaction, a tax code. */
export function getSearchTerms(result: { regula: string | null; detalii: string | null }): SearchTerm[] {
  const text = `${result.regula ?? ''} ${result.detalii ?? ''}`;
  return namings.flatMap(({ pattern, terms }) => {
    const found = pattern.exec(text)?.[1];
    return found === undefined ? [] : terms(found);
  });
}

/** Where the file itself gives a subject its code. */
function termsOf({ kind, code }: ResultSubject): SearchTerm[] {
  const [element, ...blockTypes] = elements[kind] ?? [];
  return element ? [{ term: `${element}>${code}<`, blockTypes }] : [];
}

const elements: Partial<Record<ResultSubject['kind'], [element: string, blockType: string]>> = {
  account: ['AccountID', 'Account'],
  transaction: ['TransactionID', 'Transaction'],
  purchase: ['InvoiceNo', 'PurchaseInvoice'],
  sales: ['InvoiceNo', 'SalesInvoice'],
  payment: ['PaymentRefNo', 'Payment'],
  supplier: ['SupplierID', 'SupplierOpeningBalance'],
  customer: ['CustomerID', 'CustomerOpeningBalance'],
};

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
    pattern: /[Ff]actur[aă]\s+(?:(?:de\s+)?(?:cumpărare|achiziție|vânzare):?\s+)?(\S+(?: \S+){0,3})/,
    terms: (found) => {
      const words = found.split(' ');
      const term = documentNumber(words[0] ?? '');
      // "GA 2214 din data": the series alone would lead to any invoice of that series.
      const exact = words
        .map((_, i) => `InvoiceNo>${documentNumber(words.slice(0, i + 1).join(' '))}<`)
        .reverse();
      // A number alone stands everywhere in a file.
      return /^\d{5,}$/.test(term) ? [] : [{ term, blockTypes: invoices, exact }];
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

/** Texts write "A-12/05.03.2025:" and "1001,": the date and the punctuation are no part of the number. */
function documentNumber(text: string): string {
  return text.replace(/[,;:.]+$/, '').replace(/\/(\d\d\.\d\d\.\d{4}|\d{4}-\d\d-\d\d)$/, '');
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

/** A part of a text; `start` is the place of its first character in the whole. */
interface Part {
  text: string;
  start: number;
  isLast: boolean;
}

/** Each part begins with as much of the part before it as a search looks back. */
async function* partsOf(filePath: string): AsyncGenerator<Part> {
  let text = '';
  let start = 0;
  for await (const pieces of xmlParts(filePath)) {
    const kept = text.slice(-(windowLength + fragmentLength + tagLength));
    start += text.length - kept.length;
    text = [kept, ...pieces].join('');
    yield { text, start, isLast: false };
  }
  yield { text, start, isLast: true };
}

/** An element around an occurrence of the term; complete once its closing tag has passed. */
interface Block {
  name: string;
  start: number;
  head: string;
  fragment: string | null;
}

/**
 * Takes the parts of a text in turn and answers with the fragment as soon as it is certain. All
 * positions are those in the whole text.
 */
function fragmentSearch(term: string, blockTypes: string[] = defaultTypes) {
  const names = [...new Set(blockTypes.flatMap((type) => [type, otherNames[type] ?? type]))];
  const tags = new RegExp(`<(/?)(?:\\w+:)?(${names.join('|')})>`, 'g');
  let next = 0;
  /** Elements whose last tag before `scanned` is an opening one, and where it stands. */
  const open = new Map<string, number>();
  let scanned = 0;
  let blocks: Block[] = [];

  return function search(part: Part): string | null {
    const { text, start, isLast } = part;
    if (term === '') return null;
    while (blocks.length === 0) {
      const found = text.indexOf(term, next - start);
      if (found === -1) {
        next = Math.max(next, start + text.length - term.length + 1);
        return null;
      }
      next = start + found;
      // The beginning of a fragment must be at hand whole.
      if (!isLast && text.length - found < fragmentLength + tagLength) return null;
      blocks = blocksAround(next, part);
      if (blocks.length === 0) next += 1;
    }
    return closeBlocks(part);
  };

  function blocksAround(position: number, { text, start }: Part): Block[] {
    const from = Math.max(scanned, position - windowLength, start);
    for (const { 1: slash, 2: name = '', index } of text
      .slice(from - start, position - start)
      .matchAll(tags)) {
      if (slash) open.delete(name);
      else open.set(name, from + index);
    }
    scanned = position - tagLength;
    return names.flatMap((name) => {
      const opening = open.get(name);
      if (opening === undefined || opening < position - windowLength) return [];
      const head = text.slice(opening - start, opening - start + fragmentLength);
      return [{ name, start: opening, head, fragment: null }];
    });
  }

  function closeBlocks({ text, start, isLast }: Part): string | null {
    for (const { 0: tag, 1: slash, 2: name, index } of text.slice(next - start).matchAll(tags)) {
      const block = blocks.find((one) => one.name === name && one.fragment === null);
      if (!slash || !block) continue;
      const end = next + index + tag.length;
      block.fragment =
        end - block.start <= fragmentLength
          ? text.slice(block.start - start, end - start)
          : `${block.head}\n... (trunchiat)`;
      if (block === blocks[0]) return block.fragment;
    }
    next = Math.max(next, start + text.length - tagLength);
    return isLast ? (blocks.find(({ fragment }) => fragment !== null)?.fragment ?? null) : null;
  }
}
