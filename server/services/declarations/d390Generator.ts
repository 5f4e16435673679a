import {
  d390Types,
  TIP_LABELS,
  type D390Operation,
  type D390Type,
  type DerivedD390,
} from '../../../contract/generatedDeclarations.ts';
import type { DeclaredPeriod, Months } from '../../../contract/declaredMonths.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { isTaxedHere } from '../../data/taxCodes.ts';
import {
  invoiceTables,
  isVatLine,
  ofMonths,
  openBooks,
  signedAmount,
  type Books,
  type InvoiceKind,
} from '../books/index.ts';
import { findImport } from '../books/views/record.ts';
import { groupedBy } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { wholeLei } from '../statements/statementRows.ts';
import { closingMonth, monthsWithin } from './coveredMonths.ts';

export { TIP_LABELS };

/** Greece goes by "EL" here, and Northern Ireland counts for goods. */
export const EU_COUNTRIES: readonly string[] =
  'AT BE BG CZ CY DK EE DE EL FI FR IE IT LV LU LT MT XI NL PL PT SI SK ES SE HU HR'.split(' ');

/**
 * What the import's purchases from the Union and sales to it come to, partner by partner; of a quarter only the month
 * that is declared.
 */
export async function generateD390FromSaft(
  importId: number,
  declared?: DeclaredPeriod,
): Promise<DerivedD390> {
  const file = await findImport(importId);
  if (!file) throw new Error('Import SAF-T negăsit');
  const books = openBooks(importId);
  const months = declared ? monthsWithin(file, 'D390', closingMonth(file, declared)) : null;
  const sides = [operationsOf(books, 'purchase', months), operationsOf(books, 'sales', months)];
  const operations = merged((await Promise.all(sides)).flat());
  const rezumat = { nrOPI: operations.length, total_baza: 0 } as DerivedD390['rezumat'];
  for (const tip of d390Types) rezumat[`baza${tip}`] = 0;
  for (const { tip, baza } of operations) {
    rezumat[`baza${tip}`] += baza;
    rezumat.total_baza += baza;
  }
  return { import: file, operations, rezumat };
}

async function operationsOf(
  books: Books,
  kind: InvoiceKind,
  months: Months | null,
): Promise<D390Operation[]> {
  const partners = kind === 'purchase' ? books.suppliers : books.customers;
  const [names, countries] = await Promise.all([partners.names(), partners.countries()]);
  const [vatNumbers, codes] = await Promise.all([partners.vatNumbers(), partners.codes()]);
  const sums = groupedBy(await invoicedSums(books, kind, months), ({ partner }) => partner);
  return [...countries].flatMap(([partner, country]) => {
    const tara = toD390Country(country);
    const ofPartner = sums.get(partner);
    if (!EU_COUNTRIES.includes(tara) || !ofPartner) return [];
    const codO = extractVatNumber(vatNumbers.get(partner) ?? codes.get(partner) ?? '');
    const denO = decodeXmlReferences(names.get(partner) ?? '').slice(0, 200);
    const [first] = ofPartner.toSorted((a, b) => a.first - b.first);
    const usual = typeOfAccount(kind, first?.account ?? '');
    return Array.from(
      groupedBy(ofPartner, ({ code }) => typeOfCode(code) ?? usual),
      ([tip, ofType]): D390Operation => ({ tip, tara, codO, denO, baza: wholeLei(sumOf(ofType, 'base')) }),
    );
  });
}

interface InvoicedSum {
  partner: string;
  account: string;
  code: string;
  /** The first line, in the order of the file; null where all of them are VAT. */
  first: number | null;
  base: number;
  vat: number;
}

/** In parts: the same partner, account and code may stand there more than once. */
async function invoicedSums(books: Books, kind: InvoiceKind, months: Months | null) {
  const { invoices, lines, partner } = invoiceTables[kind];
  const all: InvoicedSum[] = [];
  for await (const sums of books.slices<InvoicedSum>({
    select: `invoice.${partner} AS partner, COALESCE(line.account_id, '') AS account,
      COALESCE(line.tax_code, '') AS code, MIN(CASE WHEN ${isVatLine} THEN NULL ELSE line.id END) AS first,
      SUM(CASE WHEN ${isVatLine} THEN 0 ELSE ${signedAmount(kind, 'amount')} END) AS base,
      SUM(line.tax_amount) AS vat`,
    from: lines,
    join: `JOIN ${invoices} invoice ON invoice.id = line.invoice_id`,
    ...(months && ofMonths('invoice', months)),
    groupBy: `invoice.${partner}, line.account_id, line.tax_code`,
  })) {
    for (const sum of sums) if (sum.partner) all.push(sum);
  }
  const ofCodes = groupedBy(all, ({ partner, code }) => `${partner} ${code}`);
  return [...ofCodes.values()].flatMap((sums) => {
    const isAtHome = isDomestic(sums[0]?.code ?? '', sumOf(sums, 'vat'));
    return isAtHome ? [] : sums.flatMap(({ first, ...sum }) => (first === null ? [] : { ...sum, first }));
  });
}

/** What bears Romanian VAT is domestic trade, wherever the partner lives. */
export function isDomestic(taxCode: string, vat: number): boolean {
  return round2(vat) !== 0 && isTaxedHere(taxCode);
}

/** The codes of trade within the Union tell goods from services. */
function typeOfCode(code: string): D390Type | null {
  if (/^31030[123]$/.test(code)) return 'L';
  if (/^31030[678]$/.test(code)) return 'P';
  if (/^3[02-79]0[1-4]/.test(code)) return 'A';
  return /^3[02-79](0[78]|8303)/.test(code) ? 'S' : null;
}

/** Goods stand on stocks and tangible assets, or on revenues other than those of services. */
function typeOfAccount(kind: InvoiceKind, account: string): D390Type {
  if (kind === 'purchase') return /^(3|2[12])/.test(account) ? 'A' : 'S';
  return /^(3|7(?!0[4568]))/.test(account) ? 'L' : 'P';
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
    .replace(/\s/g, '')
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
  // One partner's records may cancel each other out.
  return [...byPartner.values()].filter(({ baza }) => baza !== 0);
}
