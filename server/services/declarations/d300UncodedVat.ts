import type { ComparisonCheck } from '../../../contract/comparisons.ts';
import { vatRatesOn } from '../../data/legalLimits.ts';
import { correctionCodes, halfDeducted, taxCodes } from '../../data/taxCodes.ts';
import { fmtNum, sumOf } from '../../utils/money.ts';
import { startsWithAny, type Books } from '../books/index.ts';
import { gradeOf, roundingOf } from './checkRows.ts';
import { d300RowMeta, getRowsForTaxCode } from './d300SaftMapping.ts';

/*
 * Many programs give no tax code to receipts, to what is paid at the customs or to a dealer's margin, and the return has their
 * VAT all the same. The accounts of VAT tell how much it is, and nobody at which rate: a till that sells at two rates
 * makes two rows differ.
 */

interface Amounts {
  base: number;
  vat: number;
}

export interface ComparedRow {
  element: string;
  codes: string[];
  checks: ComparisonCheck[];
  /** What the return has beyond the row's codes. */
  difference: Amounts;
  /** Its VAT is due when the invoices are paid, whatever they come to. */
  hasCashVat: boolean;
}

const vatAccounts = { collected: '4427', deductible: '4426' };
type Side = keyof typeof vatAccounts;

/** Rows 64 and 65 came later, and stand among the sales. */
const sideOf = (element: string): Side =>
  Number.parseInt(element) < 18 || ['64', '65'].includes(element) ? 'collected' : 'deductible';

/** Rows whose differences come to the VAT that 4427 or 4426 has without a code are right. */
export async function withVatOfAccounts(
  rows: ComparedRow[],
  books: Books,
  amounts: ReadonlyMap<string, Amounts>,
  uncertain: readonly Amounts[],
  month: string,
): Promise<ComparedRow[]> {
  const uncoded = await vatWithoutCode(books, amounts, uncertain);
  const explained = new Map<ComparedRow, ComparisonCheck[]>();
  for (const side of ['collected', 'deductible'] as const) {
    const ofSide = rows.filter(({ element }) => sideOf(element) === side);
    const vat = { side, vat: uncoded[side], uncertain: side === 'collected' ? sumOf(uncertain, 'vat') : 0 };
    for (const [row, checks] of withReasons(ofSide, vat, month)) explained.set(row, checks);
  }
  return rows.map((row) => ({ ...row, checks: explained.get(row) ?? row.checks }));
}

async function vatWithoutCode(
  books: Books,
  amounts: ReadonlyMap<string, Amounts>,
  uncertain: readonly Amounts[],
): Promise<Record<Side, number>> {
  const coded = { collected: sumOf(uncertain, 'vat'), deductible: 0 };
  for (const [code, { vat }] of amounts) {
    for (const side of new Set(getRowsForTaxCode(code).map(sideOf))) {
      coded[side] += side === 'deductible' ? vat * shareDeducted(code) : vat;
    }
  }
  const collected = await books.turnoverWithoutClosing.of(vatAccounts.collected);
  const deductible = await books.turnoverWithoutClosing.of(vatAccounts.deductible);
  const abroad = await books.foreignVat();
  return {
    collected: collected.credit - collected.debit - coded.collected - abroad.collected,
    deductible: deductible.debit - deductible.credit - coded.deductible - abroad.deductible,
  };
}

/** What 4426 keeps of a purchase's VAT: its series tells. */
const shareDeducted = (code: string) =>
  startsWithAny(code, halfDeducted) ? 0.5 : /^3[59]/.test(code) ? 0 : 1;

interface VatOfAccount {
  side: Side;
  /** What the account has beyond the tax codes. */
  vat: number;
  /** Under codes whose row is not certain: the return may have it in any of these rows. */
  uncertain: number;
}

/** The rows that this VAT explains, or where it explains none, those that may have a part of it. */
function withReasons(
  rows: ComparedRow[],
  { side, vat, uncertain }: VatOfAccount,
  month: string,
): [ComparedRow, ComparisonCheck[]][] {
  if (Math.abs(vat) < 1 && !rows.some(({ hasCashVat }) => hasCashVat)) return [];
  const possible = rows.filter((row) => differs(row) && mayComeFromAccount(row, month));
  const fitting = possible.filter(isAtItsRate);
  const whole = fitting.filter((row) => !fitting.some((other) => isPartOf(row, other)));
  const alone = comingTo(vat, whole);
  const found = alone ?? comingTo(vat + uncertain, whole) ?? [];

  const more = `contul ${vatAccounts[side]} are cu ${fmtNum(Math.abs(vat))} lei mai ${vat < 0 ? 'puțin' : 'mult'} decât s-a găsit după coduri`;
  if (found.length === 0) return possible.filter(isJudged).map((row) => [row, withReason(row, more)]);
  const numbers = found.map(({ element }) => d300RowMeta.get(element)?.printed ?? element);
  const reason = [
    more,
    ...(alone ? [] : ['împreună cu codurile fără rând sigur']),
    `ceea ce explică ${numbers.length > 1 ? `rândurile ${listed.format(numbers)}` : 'diferența'}`,
  ].join(', ');
  const explained = fitting.filter((row) => found.some((one) => one === row || isPartOf(row, one)));
  return explained.filter(isJudged).map((row) => [row, withReason(row, reason, 'info')]);
}

const listed = new Intl.ListFormat('ro');

const differs = ({ checks }: ComparedRow) => checks.some(({ status }) => status !== 'ok');
const isJudged = ({ checks }: ComparedRow) =>
  checks.some(({ status }) => status !== 'ok' && status !== 'info');

function withReason({ checks }: ComparedRow, reason: string, status?: 'info'): ComparisonCheck[] {
  return checks.map((check) => {
    if (check.status === 'ok') return check;
    const surse_saft = [check.surse_saft, reason].filter(Boolean).join(', ');
    return { ...check, status: status ?? check.status, surse_saft };
  });
}

/** Base and VAT belong together at one of the row's rates. */
function isAtItsRate({ element, codes, difference: { base, vat } }: ComparedRow): boolean {
  if (d300RowMeta.get(element)?.isVatAlone) return true;
  const rates = new Set(codes.map((code) => taxCodes.get(code)?.rate ?? 0));
  const tolerance = roundingOf(2);
  return [...rates].some((rate) => rate > 0 && gradeOf((base * rate) / 100 - vat, { tolerance }) === 'ok');
}

/**
 * More VAT on an account gives no row less, and what an account lacks was not posted: nothing explains a return that lacks
 * it too. Rows for corrections, as of what was sold at earlier rates, may be below zero.
 */
function mayComeFromAccount({ codes, difference, hasCashVat }: ComparedRow, month: string): boolean {
  const rates = vatRatesOn(month);
  const corrects = (code: string) =>
    correctionCodes.includes(code) || !rates.includes(taxCodes.get(code)?.rate ?? 0);
  return difference.vat > 0 || hasCashVat || codes.every(corrects);
}

/** Some rows only tell a part of another. */
const isPartOf = (row: ComparedRow, whole: ComparedRow) =>
  row !== whole && row.codes.every((code) => whole.codes.includes(code));

/** As many of the rows as differ by that VAT together. */
function comingTo(
  vat: number,
  rows: ComparedRow[],
  tolerance = roundingOf(rows.length),
): ComparedRow[] | null {
  const [first, ...others] = rows;
  if (!first) return gradeOf(vat, { tolerance }) === 'ok' ? [] : null;
  const withFirst = comingTo(vat - first.difference.vat, others, tolerance);
  return withFirst ? [first, ...withFirst] : comingTo(vat, others, tolerance);
}
