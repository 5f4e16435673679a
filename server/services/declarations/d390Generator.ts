import type { ImportRow } from '../../../contract/imports.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { getDatabase } from '../../config/database.ts';
import { openBooks, signedAmount, invoiceTables, type Books, type InvoiceKind } from '../books/index.ts';

/** The operations that a D390 tells apart. */
export const TIP_LABELS = {
  L: 'Livrări intracomunitare de bunuri',
  T: 'Livrări ulterioare (operațiuni triunghiulare)',
  A: 'Achiziții intracomunitare de bunuri',
  P: 'Prestări servicii intracomunitare',
  S: 'Achiziții servicii intracomunitare',
  R: 'Alte operații',
} as const;

type D390Type = keyof typeof TIP_LABELS;

/** Greece goes by "EL" here, and Northern Ireland counts for goods. */
export const EU_COUNTRIES: readonly string[] =
  'AT BE BG CZ CY DK EE DE EL FI FR IE IT LV LU LT MT XI NL PL PT SI SK ES SE HU HR'.split(' ');

export interface D390Operation {
  tip: D390Type;
  tara: string;
  /** The partner's VAT number without its country. */
  codO: string;
  denO: string;
  /** Whole lei. */
  baza: number;
}

export interface DerivedD390 {
  import: ImportRow;
  operations: D390Operation[];
  rezumat: Record<`baza${D390Type}` | 'total_baza' | 'nrOPI', number>;
}

/** What the import's purchases from the Union and sales to it come to, partner by partner. */
export async function generateD390FromSaft(importId: number): Promise<DerivedD390> {
  const file = await getDatabase().get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId]);
  if (!file) throw new Error('Import SAF-T negăsit');
  const books = openBooks(importId);
  const operations = merged([
    ...(await operationsOf(books, 'purchase')),
    ...(await operationsOf(books, 'sales')),
  ]);
  const baseOf = (tip: D390Type) =>
    operations.reduce((sum, operation) => sum + (operation.tip === tip ? operation.baza : 0), 0);
  return {
    import: file,
    operations,
    rezumat: {
      bazaL: baseOf('L'),
      bazaT: baseOf('T'),
      bazaA: baseOf('A'),
      bazaP: baseOf('P'),
      bazaS: baseOf('S'),
      bazaR: baseOf('R'),
      total_baza: operations.reduce((sum, { baza }) => sum + baza, 0),
      nrOPI: operations.length,
    },
  };
}

async function operationsOf(books: Books, kind: InvoiceKind): Promise<D390Operation[]> {
  const partners = kind === 'purchase' ? books.suppliers : books.customers;
  const [names, countries] = [await partners.names(), await partners.countries()];
  const [vatNumbers, codes] = [await partners.vatNumbers(), await partners.codes()];
  const totals = await invoicedTo(books, kind);
  return [...countries].flatMap(([partner, country]): D390Operation[] => {
    const tara = toD390Country(country);
    const total = totals.get(partner);
    const baza = Math.round(total?.base ?? 0) + 0;
    if (!EU_COUNTRIES.includes(tara) || !total || baza === 0) return [];
    const codO = extractVatNumber(vatNumbers.get(partner) ?? codes.get(partner) ?? '');
    const denO = decodeXmlReferences(names.get(partner) ?? '').slice(0, 200);
    return [{ tip: typeOf(kind, total.account), tara, codO, denO, baza }];
  });
}

interface AccountSum {
  partner: string;
  account: string;
  first: number;
  base: number;
}

/** Per partner: the base of all lines, and the account of the first. */
async function invoicedTo(books: Books, kind: InvoiceKind) {
  const { invoices, lines, partner } = invoiceTables[kind];
  const totals = new Map<string, AccountSum>();
  for await (const sums of books.slices<AccountSum>({
    select: `invoice.${partner} AS partner, COALESCE(line.account_id, '') AS account, MIN(line.id) AS first,
      SUM(${signedAmount(kind, 'amount')}) AS base`,
    from: lines,
    join: `JOIN ${invoices} invoice ON invoice.id = line.invoice_id`,
    where: `invoice.${partner} <> ''`,
    groupBy: `invoice.${partner}, line.account_id`,
  })) {
    for (const sum of sums) {
      const known = totals.get(sum.partner);
      const base = sum.base + (known?.base ?? 0);
      totals.set(sum.partner, { ...(known && known.first < sum.first ? known : sum), base });
    }
  }
  return totals;
}

function typeOf(kind: InvoiceKind, account: string): D390Type {
  if (kind === 'purchase') return account.startsWith('3') ? 'A' : 'S';
  return /^[37]/.test(account) ? 'L' : 'P';
}

/** By the country of a partner's address, or the letters of his VAT number. */
export function isFromUnion(country: string): boolean {
  return EU_COUNTRIES.includes(toD390Country(country));
}

function toD390Country(country: string): string {
  const code = country.trim().toUpperCase();
  return code === 'GR' ? 'EL' : code;
}

/** Without the digits that say what kind of partner it is, and without the country's letters. */
function extractVatNumber(code: string): string {
  return code
    .trim()
    .replace(/^\d+/, '')
    .replace(/^[a-z]{2}(?=.)/i, '')
    .slice(0, 20);
}

function merged(operations: D390Operation[]): D390Operation[] {
  const byPartner = new Map<string, D390Operation>();
  for (const operation of operations) {
    const key = [operation.tip, operation.tara, operation.codO].join(' ');
    const known = byPartner.get(key);
    if (known) known.baza += operation.baza;
    else byPartner.set(key, { ...operation });
  }
  return [...byPartner.values()];
}
