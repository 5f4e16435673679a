import type { ImportRow } from './imports.ts';

/**
 * What an audit file holds, told by its own row. Lists, pages, documents, tools, comparisons and checks ask here and
 * nowhere else.
 */

/** Books of a month or quarter; beside them a firm files its assets by the year, and its stocks when it is asked. */
export type FileKind = 'books' | 'assets' | 'stocks';

/** Whatever else a program writes into the header's comment, or nothing, is books. */
export function kindOf({ header_comment }: Pick<ImportRow, 'header_comment'>): FileKind {
  const comment = commentOf(header_comment);
  return comment === 'A' ? 'assets' : comment === 'C' ? 'stocks' : 'books';
}

/** Stands beside the period of a file that is no books. */
export const kindNames: Record<FileKind, string> = { books: '', assets: 'Active', stocks: 'Stocuri' };

/** Which file of its period one is. */
export type FilePart = Pick<ImportRow, 'header_comment' | 'segment_index' | 'total_segments'>;

/** Stands beside the period of a file that is not all of its books. */
export function partName(file: FilePart): string {
  return kindNames[kindOf(file)] || (isSegment(file) ? segmentName(file) : '');
}

/** What such a file holds, within a sentence. */
export const contentNames = { assets: 'activele imobilizate', stocks: 'stocurile' } as const;

/** The sections of books whose absence is told; an empty one is there. */
export const toldSections = ['GeneralLedgerAccounts', 'GeneralLedgerEntries', 'SourceDocuments'] as const;
export type ToldSection = (typeof toldSections)[number];

/** Those that books lack although their kind has them. What one segment lacks stands in another. */
export function missingSections(file: KnownFile): ToldSection[] {
  if (kindOf(file) !== 'books' || isSegment(file)) return [];
  const lacking = (file.missing_sections ?? '').split(',');
  return toldSections.filter(
    (section) => lacking.includes(section) && (section === 'SourceDocuments' || !isWithoutLedger(file)),
  );
}

/** What somebody needs of a file: a rule, a page, a document, a comparison. */
export type Need = keyof typeof needs;

const needs = {
  header: [],
  /** Books of whatever sections: partners, the table of taxes. */
  books: ['books'],
  /** Invoices and payments, whatever accounts they name. */
  documents: ['books', 'documents'],
  'all documents': ['books', 'documents', 'one file'],
  /** What was bought and sold: lines whose accounts tell goods from advances and VAT. */
  trade: ['books', 'documents', 'chart'],
  /** All of it, as a declaration has it. */
  'whole trade': ['books', 'documents', 'chart', 'one file'],
  /** The accounts as the file lists them, and the journal. */
  'list of accounts': ['books', 'accounts'],
  journal: ['books', 'journal'],
  /** What balances mean. */
  balances: ['books', 'accounts', 'chart'],
  /** What balances and entries come to. */
  ledger: ['books', 'accounts', 'journal', 'chart'],
  'whole ledger': ['books', 'accounts', 'journal', 'chart', 'one file'],
  /** Documents by the meaning of their accounts. */
  'posted documents': ['books', 'accounts', 'documents', 'chart'],
  /** Sections that are compared with each other: a segment may lack one of them. */
  'all sections': ['books', 'accounts', 'journal', 'documents', 'chart', 'one file'],
} as const satisfies Record<string, readonly Part[]>;

/** The sentence that says why a file does not hold what is needed; null when it does. */
export function lackOf(file: KnownFile, need: Need): string | null {
  for (const part of needs[need]) {
    const lack = lacks[part](file);
    if (lack) return lack;
  }
  return null;
}

export function holds(file: KnownFile, need: Need): boolean {
  return lackOf(file, need) === null;
}

/** The chart of accounts by which a file is kept, where it is not the common one: nobody else reads its accounts. */
export function foreignChart({ tax_accounting_basis }: KnownFile): string | null {
  const basis = (tax_accounting_basis ?? '').trim().toUpperCase();
  const owner = { BANK: 'băncilor', INSURANCE: 'asigurătorilor', IFN: 'instituțiilor financiare nebancare' }[
    basis
  ];
  if (owner) return `Planul de conturi al ${owner} (${basis})`;
  return basis.startsWith('NORMA') ? `Planul de conturi ${basis}` : null;
}

export type KnownFile = FilePart &
  Pick<ImportRow, 'tax_accounting_basis' | 'missing_sections' | 'total_journal_entries'>;

type Part = 'books' | 'accounts' | 'journal' | 'documents' | 'chart' | 'one file';

const lacks: Record<Part, (file: KnownFile) => string | null> = {
  books(file) {
    const kind = kindOf(file);
    if (kind === 'books') return null;
    return `Fișierul cuprinde numai ${contentNames[kind]}, fără balanță și jurnal. Deschideți importul declarației lunare sau trimestriale.`;
  },
  accounts: (file) => withoutLedger(file) ?? withoutSection(file, 'GeneralLedgerAccounts'),
  journal: (file) => withoutLedger(file) ?? withoutSection(file, 'GeneralLedgerEntries'),
  documents: (file) => withoutSection(file, 'SourceDocuments'),
  chart(file) {
    const chart = foreignChart(file);
    return (
      chart &&
      `${chart} nu este suportat: situațiile, analizele și verificările pe conturi nu se fac pentru el.`
    );
  },
  'one file'(file) {
    const others = file.total_segments === 2 ? 'celălalt' : 'celelalte';
    return isSegment(file)
      ? `Fișierul este ${segmentName(file)}: restul perioadei stă în ${others}. Dacă se poate, exportați perioada într-un singur fișier.`
      : null;
  },
};

const isSegment = ({ total_segments }: FilePart) => (total_segments ?? 1) > 1;
const segmentName = ({ segment_index, total_segments }: FilePart) =>
  `segmentul ${segment_index || 1} din ${total_segments}`;

const withoutLedger = (file: KnownFile) =>
  isWithoutLedger(file)
    ? 'Fișierul unui nerezident cuprinde facturile, plățile și partenerii, fără balanță și jurnal.'
    : null;

/** A firm that is not resident here files its invoices alone, by the month (NL) or the quarter (NT). */
function isWithoutLedger({ header_comment, total_journal_entries }: KnownFile): boolean {
  return ['NL', 'NT'].includes(commentOf(header_comment)) && total_journal_entries === 0;
}

function withoutSection(file: KnownFile, section: ToldSection): string | null {
  return missingSections(file).includes(section)
    ? `Fișierului îi lipsește secțiunea ${section} (${sectionNames[section]}). Exportați-l din nou, cu toate secțiunile.`
    : null;
}

export const sectionNames: Record<ToldSection, string> = {
  GeneralLedgerAccounts: 'planul de conturi cu soldurile',
  GeneralLedgerEntries: 'jurnalul',
  SourceDocuments: 'facturile și plățile',
};

function commentOf(comment: string | null): string {
  return (comment ?? '').trim().toUpperCase();
}
