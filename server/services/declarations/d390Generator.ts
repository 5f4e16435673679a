import { unionCountries } from '../../../contract/companyCodes.ts';
import {
  d390Types,
  TIP_LABELS,
  type D390Operation,
  type D390Type,
  type DerivedD390,
} from '../../../contract/generatedDeclarations.ts';
import type { DeclaredPeriod, Months } from '../../../contract/declaredMonths.ts';
import { isTaxedHere, taxCodes } from '../../data/taxCodes.ts';
import { invoiceTables, openBooks, type Books, type InvoiceKind } from '../books/index.ts';
import { findImport } from '../books/views/record.ts';
import { groupedBy } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { wholeLei } from '../statements/statementRows.ts';
import { closingMonth, monthsWithin } from './coveredMonths.ts';

export { TIP_LABELS };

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
  const identityOf = await books[kind === 'purchase' ? 'suppliers' : 'customers'].identities();
  const sums = groupedBy(await invoicedSums(books, kind, months), ({ partner }) => partner);
  return [...sums].flatMap(([partner, ofPartner]) => {
    const { country: tara, number, name } = identityOf(partner);
    if (!isFromUnion(tara)) return [];
    const denO = (name || partner).slice(0, 200);
    const usual = typeOfAccount(kind, ofPartner[0]?.account ?? '');
    const types = groupedBy(ofPartner, ({ code }) => typeOfCode(code) ?? (isSilent(code) ? usual : null));
    types.delete(null);
    return Array.from(types as Map<D390Type, InvoicedSum[]>, ([tip, ofType]): D390Operation => {
      return { tip, tara, codO: number.slice(0, 20), denO, baza: wholeLei(sumOf(ofType, 'base')) };
    });
  });
}

interface InvoicedSum {
  partner: string;
  account: string;
  code: string;
  /** The first invoice, in the order of the file. */
  first: number;
  base: number;
  vat: number;
}

/** In parts, in the order of the file: the same partner, account and code may stand there more than once. */
async function invoicedSums(books: Books, kind: InvoiceKind, months: Months | null) {
  const { partner } = invoiceTables[kind];
  const all: InvoicedSum[] = [];
  for await (const sums of books[kind === 'purchase' ? 'purchases' : 'sales'].slices<InvoicedSum>({
    select: `invoice.${partner} AS partner, line.account_id AS account, line.tax_code AS code,
      MIN(line.invoice_id) AS first, SUM(line.base) AS base, SUM(line.vat) AS vat`,
    months,
    groupBy: `invoice.${partner}, line.account_id, line.tax_code`,
  })) {
    for (const sum of sums) if (sum.partner) all.push(sum);
  }
  const ofCodes = groupedBy(all, ({ partner, code }) => `${partner} ${code}`);
  return [...ofCodes.values()]
    .filter((sums) => !isDomestic(sums[0]?.code ?? '', sumOf(sums, 'vat')))
    .flatMap((sums) => sums.filter(({ base }) => base !== 0))
    .sort((one, other) => one.first - other.first);
}

/** What bears Romanian VAT is domestic trade, wherever the partner lives. */
export function isDomestic(taxCode: string, vat: number): boolean {
  return round2(vat) !== 0 && isTaxedHere(taxCode);
}

/** The codes of trade within the Union tell goods from services; those of firms registered for it alone are apart. */
function typeOfCode(code: string): D390Type | null {
  if (/^31030[123]$/.test(code)) return 'L';
  if (/^31030[678]$/.test(code)) return 'P';
  if (/^3[02-79]0[1-4]/.test(code) || /^3[02-79]63(0[123]|1[1-6])$/.test(code)) return 'A';
  return /^3[02-79](0[78]|8303|63(0[678]|19|20))/.test(code) ? 'S' : null;
}

/** A code that says nothing leaves it to the account; a known one of other trade keeps the line out. */
const isSilent = (code: string) => !taxCodes.has(code);

/** Goods stand on stocks and tangible assets, or on revenues other than those of services. */
function typeOfAccount(kind: InvoiceKind, account: string): D390Type {
  if (kind === 'purchase') return /^(3|2[12])/.test(account) ? 'A' : 'S';
  return /^(3|7(?!0[4568]))/.test(account) ? 'L' : 'P';
}

/** Trade with the other member states, by the country as `countryCode` has it. */
export function isFromUnion(country: string): boolean {
  return country !== 'RO' && unionCountries.includes(country);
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
