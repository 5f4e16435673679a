import type { ComparisonCheck } from '../../../../contract/comparisons.ts';
import { vatRates, vatRatesOn } from '../../../data/legalLimits.ts';
import { correctionCodes, halfDeducted, taxCodes } from '../../../data/taxCodes.ts';
import { fmtNum, round2, sumOf } from '../../../utils/money.ts';
import { prefixCondition, startsWithAny, type Books } from '../../books/index.ts';
import { withoutCode } from '../booked/uncodedVat.ts';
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

/** What the accounts of VAT have beyond the tax codes, and what customers were given back. */
export async function vatOfAccounts(
  rows: ComparedRow[],
  books: Books,
  amounts: ReadonlyMap<string, Amounts>,
  uncertain: readonly Amounts[],
) {
  const isLower = rows.some(
    ({ element, difference }) => sideOf(element) === 'collected' && difference.vat < 0,
  );
  const [uncoded, givenBack] = await Promise.all([
    vatWithoutCode(books, amounts, uncertain),
    isLower ? givenBackToCustomers(books) : nothing,
  ]);
  return { uncoded, givenBack };
}

/** Rows whose differences come to the VAT that 4427 or 4426 has without a code are right. */
export async function withVatOfAccounts(
  rows: ComparedRow[],
  books: Books,
  { uncoded, givenBack }: Awaited<ReturnType<typeof vatOfAccounts>>,
  uncertain: readonly Amounts[],
  month: string,
): Promise<ComparedRow[]> {
  const explained = new Map<ComparedRow, ComparisonCheck[]>();
  for (const side of ['collected', 'deductible'] as const) {
    const ofSide = rows.filter(({ element }) => sideOf(element) === side);
    if (!ofSide.some(isJudged)) continue;
    const besides: Beside =
      side === 'collected'
        ? [() => sumOf(uncertain, 'vat'), 'codurile fără rând sigur']
        : [() => halfOfCars(books), 'jumătatea nededusă a TVA de la autoturisme'];
    const account = {
      side,
      vat: uncoded[side],
      besides,
      givenBack: side === 'collected' ? givenBack : nothing,
    };
    for (const [row, checks] of await withReasons(ofSide, account, month)) {
      explained.set(row, checks);
    }
  }
  return rows.map((row) => ({ ...row, checks: explained.get(row) ?? row.checks }));
}

const nothing: Amounts = { base: 0, vat: 0 };

/**
 * What entries take back of sales and their VAT, on the other side or in red, beyond what credit notes do. What is reversed
 * and written again does not count, nor what closes the accounts.
 */
async function givenBackToCustomers(books: Books): Promise<Amounts> {
  const linesOf = async (account: string, isOfSide: string) => {
    const counts = new Map<number, number>();
    for await (const alike of books.slices<{ amount: number; count: number }>({
      select: 'ABS(line.credit_amount - line.debit_amount) AS amount, COUNT(*) AS count',
      from: 'transaction_lines',
      where: `${prefixCondition('line.account_id', [account])} AND ${isOfSide}`,
      groupBy: 'ABS(line.credit_amount - line.debit_amount)',
    })) {
      for (const { amount, count } of alike) {
        counts.set(round2(amount), (counts.get(round2(amount)) ?? 0) + count);
      }
    }
    return counts;
  };
  const takenBack = async (account: string) => {
    const all = await books.turnover.of(account);
    const lasting = await books.turnoverWithoutClosing.of(account);
    // Some programs close in red, too.
    const closed = all.debit - lasting.debit + Math.max(0, lasting.credit - all.credit);
    const back = await linesOf(account, 'line.credit_amount < line.debit_amount');
    let sum = -closed;
    for (const [amount, count] of back) sum += amount * count;
    if (sum < 1) return 0;
    const sold = await linesOf(account, 'line.credit_amount > line.debit_amount');
    for (const [amount, count] of back) {
      const writtenAgain = Math.min(count, Math.max(0, (sold.get(amount) ?? 0) - count));
      sum -= amount * writtenAgain;
    }
    return sum;
  };
  const vat = await takenBack(vatAccounts.collected);
  if (vat < 1) return nothing;
  const givenBack = { base: await takenBack('70'), vat };
  for await (const credited of books.sales.slices<Amounts>({
    select: 'SUM(line.base) AS base, SUM(line.vat) AS vat',
    groupBy: 'line.invoice_id',
    having: 'SUM(line.base) < 0',
  })) {
    givenBack.base += sumOf(credited, 'base');
    givenBack.vat += sumOf(credited, 'vat');
  }
  return givenBack;
}

async function vatWithoutCode(
  books: Books,
  amounts: ReadonlyMap<string, Amounts>,
  uncertain: readonly Amounts[],
): Promise<Record<Side, number>> {
  const coded = { collected: sumOf(uncertain, 'vat'), deductible: 0 };
  for (const [code, sum] of amounts) {
    for (const side of new Set(getRowsForTaxCode(code).map(sideOf))) {
      coded[side] += side === 'deductible' ? deductedOf(code, sum) : sum.vat;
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

/** What 4426 keeps of a purchase's VAT: its series tells. Of a company car some programs write no more than that. */
function deductedOf(code: string, { base, vat }: Amounts): number {
  if (startsWithAny(code, halfDeducted)) return (base * (taxCodes.get(code)?.rate ?? 0)) / 200 || vat / 2;
  return /^3[59]/.test(code) ? 0 : vat;
}

/**
 * The VAT of company cars that receipts without a tax code have among the expenses. The return has it, and 4426 as much
 * again: both halves belong to the same price.
 */
async function halfOfCars(books: Books): Promise<number> {
  const { postsInvoice } = await books.postedInvoices();
  const sumsOf = (...accounts: string[]) =>
    books.slices<{ entry: number; net: number; coded: number }>({
      select: `line.tranzactie_id AS entry, SUM(line.debit_amount - line.credit_amount) AS net,
        SUM(CASE WHEN line.tax_code IN ('${withoutCode.join("', '")}') THEN 0 ELSE 1 END) AS coded`,
      from: 'transaction_lines',
      where: prefixCondition('line.account_id', accounts),
      groupBy: 'line.tranzactie_id',
    });
  const receipts = new Map<number, { vat: number; price: number }>();
  for await (const sums of sumsOf('4426')) {
    for (const { entry, net, coded } of sums) {
      if (coded > 0 || postsInvoice(entry)) continue;
      receipts.set(entry, { vat: (receipts.get(entry)?.vat ?? 0) + net, price: 0 });
    }
  }
  for await (const sums of sumsOf('2', '3', '6')) {
    for (const { entry, net, coded } of sums) {
      const receipt = receipts.get(entry);
      if (coded > 0) receipts.delete(entry);
      else if (receipt) receipt.price += net;
    }
  }
  return sumOf(
    [...receipts.values()].filter(({ vat, price }) => vat > 0 && isHalfOf(price, vat)),
    'vat',
  );
}

/** Whether this is nearer to half of the VAT, the price having the other half, than to all of it. */
function isHalfOf(price: number, vat: number): boolean {
  const rates = vatRates.map(({ rate }) => rate / 100);
  const distance = (shares: number[]) => Math.min(...shares.map((share) => Math.abs(price * share - vat)));
  const half = distance(rates.map((rate) => rate / 2 / (1 + rate / 2)));
  return half <= 0.02 && half < distance(rates);
}

/** VAT that explains a row together with that of the account, read only where it may, and what it is. */
type Beside = [vat: () => number | Promise<number>, what: string];

interface VatOfAccount {
  side: Side;
  /** What the account has beyond the tax codes. */
  vat: number;
  besides: Beside;
  givenBack: Amounts;
}

/** The rows that this VAT explains, or where it explains none, those that may have a part of it. */
async function withReasons(
  rows: ComparedRow[],
  { side, vat, besides: [others, ofOthers], givenBack }: VatOfAccount,
  month: string,
): Promise<[ComparedRow, ComparisonCheck[]][]> {
  if (Math.abs(vat) < 1 && !rows.some(({ hasCashVat }) => hasCashVat)) return [];
  const possible = rows.filter((row) => differs(row) && mayComeFromAccount(row, givenBack, month));
  const fitting = possible.filter(isAtItsRate);
  const whole = fitting.filter((row) => !fitting.some((other) => isPartOf(row, other)));
  const alone = comingTo(vat, whole) ?? [];
  const isTold = alone.length > 0 || whole.length === 0;
  const found = isTold ? alone : (comingTo(vat + (await others()), whole) ?? []);

  const more = `contul ${vatAccounts[side]} are cu ${fmtNum(Math.abs(vat))} lei mai ${vat < 0 ? 'puțin' : 'mult'} decât s-a găsit după coduri`;
  if (found.length === 0) {
    const differing = Math.abs(vat) < 1 ? [] : possible.filter(isJudged);
    return differing.map((row) => [row, withReason(row, more)]);
  }
  const numbers = found.map(({ element }) => d300RowMeta.get(element)?.printed ?? element);
  const reason = [
    more,
    ...(found === alone ? [] : [`împreună cu ${ofOthers}`]),
    `ceea ce explică ${numbers.length > 1 ? `rândurile ${listed.format(numbers)}` : 'diferența'}`,
  ].join(', ');
  const explained = fitting.filter((row) => found.some((one) => one === row || isPartOf(row, one)));
  return explained.filter(isJudged).map((row) => [row, withReason(row, reason, 'info')]);
}

const listed = new Intl.ListFormat('ro');

const differs = ({ checks, difference: { base, vat } }: ComparedRow) =>
  checks.some(({ status }) => status !== 'ok') && [base, vat].some((amount) => gradeOf(amount) !== 'ok');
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
 * it too. Rows for corrections, as of what was sold at earlier rates, may be below zero; and so may what a till sold at some
 * rate, where customers brought more back.
 */
function mayComeFromAccount(
  { codes, difference, hasCashVat }: ComparedRow,
  givenBack: Amounts,
  month: string,
): boolean {
  const rates = vatRatesOn(month);
  const corrects = (code: string) =>
    correctionCodes.includes(code) || !rates.includes(taxCodes.get(code)?.rate ?? 0);
  const lacking = (['base', 'vat'] as const).filter((column) => difference[column] <= -1);
  const isGivenBack =
    lacking.length > 0 && lacking.every((column) => -difference[column] < givenBack[column] + 1);
  return difference.vat > 0 || hasCashVat || isGivenBack || codes.every(corrects);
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
