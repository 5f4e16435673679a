import { normCif } from '../../../../contract/companyCodes.ts';
import { hasVat, type D394Type } from '../../../../contract/d394Form.ts';
import type { Months } from '../../../../contract/declaredMonths.ts';
import { vatRatesSince } from '../../../data/legalLimits.ts';
import {
  CASH_VAT_CODES,
  foreignVatCodes,
  isFromAbroad,
  isReverseCharge,
  isSoldToUnion,
  isTaxedHere,
  marginCodes,
  taxCodes,
} from '../../../data/taxCodes.ts';
import { inTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import type { Books, InvoiceKind } from '../../books/index.ts';
import { partnersOf } from './bookedPartners.ts';
import { invoicedSums, type InvoicedSum } from './invoicedSums.ts';
import { ownRegistration } from './ownRegistration.ts';
import { isDuePaidInPlace, isReversedInPlace, rateInPlaceOf, strangeVat } from './uncodedVat.ts';

/** An import's domestic trade as a D394 declares it, for whoever sets one beside the other. */

export interface DomesticSum extends Omit<InvoicedSum, 'part' | 'detail'> {
  tip: D394Type;
  /** The VAT rate, 0 also for codes that nobody lists and for types without VAT. */
  cota: number;
}

/** What programs declare differently: the books are read as the declaration beside them was made. */
export interface Scope {
  /** Codes of the partners whom it names; null for a declaration that is only being made. */
  partners: ReadonlySet<string> | null;
  /** Whether it names customers who have no code: they may live abroad. */
  hasNameless: boolean;
  /** Whether it has purchases under reverse charge apart from others. */
  tellsReverseCharge: boolean;
  /** Null where all of the import counts. */
  months: Months | null;
}

interface Declared {
  tip: string;
  tip_partener: string | null;
  cui_partener: string | null;
}

/** The scope of a declaration that gives its operations one by one; null where none is known. */
export async function scopeOfDeclaration(
  operations: ((take: (operation: Declared) => void) => Promise<void>) | null,
  months: Months | null,
): Promise<Scope> {
  const { scope, add } = growingScope();
  await operations?.(add);
  return { ...scope, months };
}

/** The scope of a declaration whose operations come one by one. */
export function growingScope() {
  const partners = new Set<string>();
  const scope = { partners, hasNameless: false, tellsReverseCharge: false };
  const add = ({ tip, tip_partener, cui_partener }: Declared) => {
    const code = normCif(cui_partener);
    if (code !== '') partners.add(code);
    scope.hasNameless ||= tip === 'L' && tip_partener === '2' && !cui_partener;
    scope.tellsReverseCharge ||= tip === 'C';
  };
  return { scope, add };
}

/**
 * What is invoiced to or by Romanian partners. Of those from abroad counts what bears Romanian VAT, since they may be
 * registered here, what the buyer owes the VAT of, and what is bought outside the Union; and only where the declaration
 * names them.
 */
export async function domesticTrade(books: Books, kind: InvoiceKind, scope: Scope): Promise<DomesticSum[]> {
  const sums = await sortedTrade(books, kind, scope, (code) => d394TypeOf(kind, code) && '');
  const trade: DomesticSum[] = [];
  await inTurns(sums, ({ tip, isDomestic, isRegistered: _, code: __, day: ___, ...sum }) => {
    if (tip && isDomestic) trade.push({ ...sum, tip });
  });
  return trade;
}

/** All that is invoiced, code by code, and whether it counts as such trade. */
export interface InvoicedTrade extends Omit<DomesticSum, 'tip'> {
  code: string;
  tip: D394Type | null;
  isDomestic: boolean;
  /** Whether the firm itself was registered for VAT then: other invoices are never declared. */
  isRegistered: boolean;
  /** Of partners whose invoices are told apart by it; else "". */
  day: string;
}

export function invoicedTrade(
  books: Books,
  kind: InvoiceKind,
  scope: Scope,
  byDay: ReadonlySet<string>,
): Promise<InvoicedTrade[]> {
  return sortedTrade(books, kind, scope, (code) => code, byDay);
}

/** In parts that `partOf` tells apart beside type and rate; what has none stays out. */
async function sortedTrade(
  books: Books,
  kind: InvoiceKind,
  scope: Scope,
  partOf: (code: string) => string | null,
  byDay?: ReadonlySet<string>,
): Promise<InvoicedTrade[]> {
  const rateOf = await ratesOfCodes(books);
  const partnerOf = await partnersOf(books, kind);
  const { isRegistered } = await ownRegistration(books, scope.months);
  const detailOf = (partner: string, day: string) =>
    isRegistered?.(day) === false ? unregistered : byDay?.has(partner) ? day : '';
  const sums = await invoicedSums(books, kind, {
    partOf: (code) => {
      const [tip, part] = [d394TypeOf(kind, code), partOf(code)];
      const cota = tip && hasVat(tip) ? rateOf(code) : 0;
      const isTaxed = isTaxedHere(code) || rateInPlaceOf(code) !== null;
      return part === null ? null : [tip ?? '', cota, isTaxed ? 'taxed' : '', part].join('\0');
    },
    months: scope.months,
    ...((isRegistered || byDay?.size) && { detail: { column: 'invoice.invoice_date', of: detailOf } }),
  });
  const trade: InvoicedTrade[] = [];
  await inTurns(sums, ({ part, detail, ...sum }) => {
    const [tip = '', cota, taxed, code = ''] = part.split('\0');
    const isRegistered = detail !== unregistered;
    const { isRomanian, isFromUnion, isNamedIn, filedCode } = partnerOf(sum.partner);
    const isNamed = () =>
      scope.partners === null ||
      isNamedIn(scope.partners) ||
      (kind === 'sales' && scope.hasNameless && filedCode() === null);
    const isDueHere = () =>
      (taxed && round2(sum.vat) !== 0) || tip === 'C' || (kind === 'purchase' && !isFromUnion());
    const isDomestic = isRegistered && tip !== '' && (isRomanian() || (isNamed() && isDueHere()));
    trade.push({
      ...sum,
      code,
      tip: (tip || null) as D394Type | null,
      cota: Number(cota),
      isDomestic,
      isRegistered,
      day: isRegistered ? detail : '',
    });
  });
  return trade;
}

const unregistered = 'fără înregistrare';

/** The type of operation under which an invoice line is declared; null for what is no domestic trade. */
export function d394TypeOf(kind: InvoiceKind, taxCode: string): D394Type | null {
  if (isReverseCharge(taxCode) || isReversedInPlace(taxCode)) return kind === 'sales' ? 'V' : 'C';
  // The price alone is invoiced: the VAT is due on the margin.
  if (marginCodes.includes(taxCode)) return 'LS';
  if ([...foreignVatCodes, strangeVat].includes(taxCode) || isSoldToUnion(taxCode)) return null;
  if (kind === 'sales') return 'L';
  if (isFromAbroad(taxCode)) return null;
  // Farmers on the flat-rate scheme charge a compensation, which is no VAT.
  if (/^3[0-79]830[17]$/.test(taxCode)) return 'N';
  return CASH_VAT_CODES.has(taxCode) || isDuePaidInPlace(taxCode) ? 'AI' : 'A';
}

/** Programs that do not tell reverse charge apart declare it among the ordinary purchases. */
export function bookedTypes(declared: readonly string[], { tellsReverseCharge }: Scope): readonly string[] {
  return declared.includes('A') && !tellsReverseCharge ? [...declared, 'C'] : declared;
}

/** The rate at which a code is declared, by the import's tax table; by the authority's where that has none, or 0 for all. */
export async function ratesOfCodes(books: Books): Promise<(code: string) => number> {
  const rates = new Map<string, number>();
  for await (const rows of books.slices<{ code: string; rate: number | null }>({
    select: 'tax_code AS code, MAX(tax_percentage) AS rate',
    from: 'tax_table',
    groupBy: 'tax_code',
  })) {
    for (const { code, rate } of rows) rates.set(code, Math.max(rate ?? 0, rates.get(code) ?? 0));
  }
  return (code) => rateInPlaceOf(code) ?? normCota(rates.get(code) || (taxCodes.get(code)?.rate ?? 0));
}

/** The rates of the form. Of two that are equally near the first counts. */
const VALID_COTE = [0, ...vatRatesSince('2010')];

export function normCota(percentage: number): number {
  const rate = Math.round(percentage);
  const distance = (one: number) => Math.abs(one - rate);
  return VALID_COTE.reduce((nearest, one) => (distance(one) < distance(nearest) ? one : nearest));
}
