import { countryOfCode, numberOfCode } from '../../../../contract/companyCodes.ts';
import {
  d390Types,
  TIP_LABELS,
  type D390FormData,
  type D390Operation,
  type D390Possible,
  type D390Type,
  type DerivedD390,
} from '../../../../contract/generatedDeclarations.ts';
import type { DeclaredPeriod, Months } from '../../../../contract/declaredMonths.ts';
import { isTaxedHere, taxCodes } from '../../../data/taxCodes.ts';
import { isVatNumber } from '../../../data/vatNumbers.ts';
import { openBooks, type Books, type InvoiceKind, type PartnerIdentity } from '../../books/index.ts';
import { findImport } from '../../books/record.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { wholeLei } from '../../statements/statementRows.ts';
import { isFromUnion } from '../booked/bookedPartners.ts';
import { closingMonth, monthsWithin } from '../coveredMonths.ts';
import { invoicedSums } from '../booked/invoicedSums.ts';
import { rateInPlaceOf } from '../booked/uncodedVat.ts';

export { TIP_LABELS };

/** What a month's purchases from the Union and sales to it come to, partner by partner. */
export async function generateD390FromSaft(
  importId: number,
  form: DeclaredPeriod & Pick<D390FormData, 'alegeri'> = {},
): Promise<DerivedD390> {
  const file = await findImport(importId);
  if (!file) throw new Error('Import SAF-T negăsit');
  const books = openBooks(importId);
  const months = monthsWithin(file, 'D390', closingMonth(file, form));
  const sides = [operationsOf(books, 'purchase', months), operationsOf(books, 'sales', months)];
  const trade = merged((await Promise.all(sides)).flat());
  const posibilT = trade.filter(({ tip }) => tip === 'T');
  const operations = trade.flatMap(({ key, ...operation }) =>
    operation.tip !== 'T' || form.alegeri?.[key] === 'T' ? [operation] : [],
  );
  const rezumat = { nrOPI: operations.length, total_baza: 0 } as DerivedD390['rezumat'];
  for (const tip of d390Types) rezumat[`baza${tip}`] = 0;
  for (const { tip, baza } of operations) {
    rezumat[`baza${tip}`] += baza;
    rezumat.total_baza += baza;
  }
  const piedici = operations.flatMap(obstacleOf);
  if (piedici.length > 0) piedici.push(mendPartners);
  return { import: file, operations, rezumat, posibilT, piedici };
}

/**
 * As much of what a declaration has under T as sales that may be such trade bear out: whether they are is not for their tax
 * code to say, so nobody holds them against it.
 */
export function borneOut(declared: number, possible: number): number {
  return Math.max(Math.min(0, possible), Math.min(Math.max(0, possible), declared));
}

/** Suppliers may be declared without a VAT number, customers may not, and nobody with a wrong one. */
function obstacleOf({ tip, tara, codO, denO }: D390Operation): string[] {
  if (codO === '') return 'AS'.includes(tip) ? [] : [`„${denO}” (${tara}) nu are cod de TVA.`];
  return isVatNumber(tara, codO)
    ? []
    : [`Codul de TVA ${tara} ${codO} al partenerului „${denO}” este greșit.`];
}

/** Said once, whomever the sentences before it name. */
export const mendPartners =
  'Corectați codurile în programul de contabilitate și importați din nou fișierul SAF-T.';

async function operationsOf(
  books: Books,
  kind: InvoiceKind,
  months: Months | null,
): Promise<D390Operation[]> {
  const identityOf = await books[kind === 'purchase' ? 'suppliers' : 'customers'].identities();
  const isWanted = (partner: string) => partner !== '' && isFromUnion(identityOf(partner).country);
  const sums = groupedBy(await unionTrade(books, kind, isWanted, months), ({ partner }) => partner);
  return [...sums].flatMap(([partner, ofPartner]) => {
    const identity = identityOf(partner);
    const { country: tara, name } = identity;
    const denO = (name || partner).slice(0, 200);
    const usual = typeOfAccount(kind, ofPartner[0]?.account ?? '');
    const types = groupedBy(ofPartner, ({ code }) => typeOfCode(code) ?? usual);
    return Array.from(types, ([tip, ofType]): D390Operation => {
      return { tip, tara, codO: vatNumberOf(identity), denO, baza: sumOf(ofType, 'base') };
    });
  });
}

/**
 * The number under which his own state knows a partner as a payer of VAT, right or wrong; "" without one. Behind 05 stands
 * who has none, behind other digits but 01 who is not from the Union.
 */
function vatNumberOf({ country, written }: PartnerIdentity): string {
  const codes = written.filter((code) => !/^\s*0[02-9]/.test(code));
  const known = codes.find((code) => isVatNumber(country, numberOfCode(code)));
  return numberOfCode(known ?? codes.find((code) => countryOfCode(code) === country));
}

/** By partner, account and tax code, in the order of the file. */
async function unionTrade(
  books: Books,
  kind: InvoiceKind,
  isWanted: (partner: string) => boolean,
  months: Months | null,
) {
  const sums = await invoicedSums(books, kind, {
    partOf: (code) => code,
    without: codesOfOtherTrade,
    months,
    detail: {
      column: 'line.account_id',
      of: (partner, account) => (isWanted(partner) ? account : null),
    },
  });
  const all = sums.map(({ part: code, detail: account, invoices, ...sum }) => {
    const [first = 0] = invoices;
    return { ...sum, account, code, first };
  });
  const ofCodes = groupedBy(all, ({ partner, code }) => `${partner} ${code}`);
  return [...ofCodes.values()]
    .filter((sums) => isUnionTrade(sums[0]?.code ?? '', sumOf(sums, 'vat')))
    .flatMap((sums) => sums.filter(({ base }) => base !== 0))
    .sort((one, other) => one.first - other.first || one.account.localeCompare(other.account));
}

/**
 * Whether what a partner from the Union invoices or gets invoiced is declared here. What bears Romanian VAT is domestic
 * trade, wherever he lives; a known code of other trade keeps it out, one that says nothing does not.
 */
export function isUnionTrade(taxCode: string, vat: number): boolean {
  if (round2(vat) !== 0 && (isTaxedHere(taxCode) || rateInPlaceOf(taxCode) !== null)) return false;
  return typeOfCode(taxCode) !== null || !taxCodes.has(taxCode);
}

/**
 * The codes of trade within the Union tell goods from services; those of firms registered for it alone are apart. Services
 * that are exempt where they are taxed have no place here.
 */
export function typeOfCode(code: string): D390Type | null {
  if (/^31030[123]$/.test(code)) return 'L';
  if (code === '310304') return 'T';
  if (/^31030[78]$/.test(code)) return 'P';
  if (/^3[02-79]0[1-4]/.test(code) || /^3[02-79]63(0[123]|1[1-6])$/.test(code)) return 'A';
  return /^3[02-79](0[78]|63(0[678]|19|20))/.test(code) ? 'S' : null;
}

const codesOfOtherTrade = [...taxCodes.keys()].filter((code) => typeOfCode(code) === null);

/** Goods stand on stocks and tangible assets, or on revenues other than those of services. */
function typeOfAccount(kind: InvoiceKind, account: string): D390Type {
  if (kind === 'purchase') return /^(3|2[12])/.test(account) ? 'A' : 'S';
  return /^(3|7(?!0[4568]))/.test(account) ? 'L' : 'P';
}

/** A partner is known by his number, and without one by his name. */
function merged(operations: D390Operation[]): D390Possible[] {
  const byPartner = new Map<string, D390Possible>();
  for (const operation of operations) {
    const { tip, tara, codO, denO } = operation;
    const key = [tip, tara, codO || denO].join(' ');
    const known = byPartner.get(key);
    if (known) known.baza += operation.baza;
    else byPartner.set(key, { ...operation, key });
  }
  // Added first and rounded then. One partner's records may cancel each other out.
  return [...byPartner.values()]
    .map((operation) => ({ ...operation, baza: wholeLei(operation.baza) }))
    .filter(({ baza }) => baza !== 0);
}
