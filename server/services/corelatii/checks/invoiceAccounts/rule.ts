import type { Database, Value } from '../../../../config/database.ts';
import { escHtml } from '../../../../utils/html.ts';
import type { Results } from '../../results.ts';
import { plainNumber } from '../shared.ts';
import type { InvoiceLine, JournalLine, Posting } from './lines.ts';

/** The verification that the rules are part of. */
export interface Run {
  db: Database;
  importId: number;
  results: Results;
  company: Company | null;
}

export interface Company {
  cui: string | null;
  company_tax_type: string | null;
}

/** One rule of the book: which lines break it, and what the accountant reads. */
export interface Rule {
  code: string;
  category: 'Conturi eronate' | 'TaxCode eronat';
  /** Postings are journal lines too, read quicker: for rules that may object to nearly all of them. */
  postings?: Objection<Posting>;
  journal?: Objection<JournalLine>;
  purchases?: Objection<InvoiceLine>;
  sales?: Objection<InvoiceLine>;
  /** What the lines give together, once all are read. */
  summary?: () => Finding[];
  allClear: { title: string; details: string; law?: string };
}

export interface Objection<Line> {
  /** The condition in the database. It calls invoice lines `line` and their invoices `invoice`. */
  where: string;
  parameters?: Value[];
  /** Lines that are equal in these fields are one finding. */
  once?: (keyof Line)[];
  /** Tells the lines that are right after all, given the rest of their transactions. */
  explained?: (lines: Line[]) => Promise<(line: Line) => boolean>;
  /** None where a closer look finds nothing wrong. */
  finding: (line: Line) => Finding | null;
}

export interface Finding {
  title: string;
  details: string;
  found?: number;
  law: string;
}

/** Details are HTML: texts of the file are escaped, numbers written in plain form. */
export function escaped(parts: TemplateStringsArray, ...values: (string | number)[]): string {
  return parts.reduce((text, part, i) => {
    const value = values[i - 1] ?? '';
    return text + (typeof value === 'number' ? plainNumber(value) : escHtml(value)) + part;
  });
}

/** An objection to the invoices of both kinds. */
export function toInvoices(objection: Objection<InvoiceLine>) {
  return { purchases: objection, sales: objection };
}

/** Part of a sentence that is left out where the file has no value for it. */
export function optional(before: string, value: string, after = ''): string {
  return value === '' ? '' : before + value + after;
}
