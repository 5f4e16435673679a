import { counted } from '../../../../contract/counts.ts';
import type { ComparisonCheck } from '../../../../contract/comparisons.ts';
import type { Months } from '../../../../contract/declaredMonths.ts';
import type { ResultCounts } from '../../../../contract/results.ts';
import { plainText } from '../../../../contract/searchText.ts';
import type { Value } from '../../../config/database.ts';
import { vatRatesSince } from '../../../data/legalLimits.ts';
import {
  adjustedVatCodes,
  correctionCodes,
  halfDeducted,
  marginCodes,
  otherHalf,
  receiptCodes,
  taxCodes,
} from '../../../data/taxCodes.ts';
import { placeholders } from '../../../utils/lists.ts';
import { fmtNum, round2, sumOf } from '../../../utils/money.ts';
import {
  ofMonths,
  openBooks,
  prefixCondition,
  startsWithAny,
  type Books,
  type InvoiceKind,
  type Turnover,
} from '../../books/index.ts';
import type { D300Record } from '../uploaded/d300Parser.ts';
import { ratesOfCodes } from '../booked/domesticTrade.ts';
import { invoicedSums } from '../booked/invoicedSums.ts';
import { ownRegistration } from '../booked/ownRegistration.ts';
import { usualCodeOf } from '../booked/uncodedVat.ts';
import { gradeOf, makeCheck, summaryOf } from './checkRows.ts';
import { d300RowMeta, hasNoCertainRow, rowsToCompare, type Buckets } from './d300SaftMapping.ts';
import { vatOfAccounts, withVatOfAccounts, type ComparedRow } from './d300UncodedVat.ts';

/**
 * Every row of a VAT return beside what the import has under the row's tax codes, in the months that it covers. A firm
 * that is on cash VAT itself deducts the VAT of all its domestic purchases when it pays them.
 */
export async function correlateD300WithSaft(
  d300: D300Record,
  importId: number,
  { onCashVat = false, months = null }: { onCashVat?: boolean; months?: Months | null } = {},
): Promise<{ comparatii: ComparisonCheck[]; summary: ResultCounts }> {
  const books = openBooks(importId);
  const saft = await taxedAmounts(books, onCashVat, months);
  const month = monthStart(d300);
  const [standardRate = 0] = vatRatesSince(month, { standard: true });
  const uncertain = uncertainCodes(saft, standardRate);
  const rows: (ComparedRow & { buckets: Buckets })[] = [];
  for (const [element, buckets] of rowsToCompare(Object.keys(d300.rows), hasNewRates(d300))) {
    const { baza: base = 0, tva: vat = 0 } = d300.rows[element] ?? {};
    const found = await saftSideOf(saft, buckets, vat);
    const checks = checksOf(element, { base, vat }, found);
    const codes = Object.values(buckets).flat();
    const [ofCodes, ofCars] = [totalOf(saft.amounts, codes), halfNotDeducted(saft.amounts, codes)];
    const difference = {
      base: base - ofCodes.base - ofCars.base,
      vat: vat - ofCodes.vat - ofCars.vat,
    };
    rows.push({ element, codes, buckets, checks, difference, hasCashVat: found.hasCashVat });
  }
  // At once: MariaDB reads the journal for both.
  const [judged, accounts] = await Promise.all([
    Promise.all(
      rows.map(async ({ buckets, ...row }): Promise<ComparedRow> => {
        return { ...row, checks: await withLeftOut(row.checks, saft, buckets, uncertain) };
      }),
    ),
    // Of some months of an import nobody knows what the accounts have without a code.
    months ? null : vatOfAccounts(rows, books, saft.amounts, uncertain),
  ]);
  const explained = accounts ? await withVatOfAccounts(judged, books, accounts, uncertain, month) : judged;
  const comparatii = explained.flatMap(({ checks }) => checks);
  comparatii.push(...withoutCertainRow(uncertain));
  return { comparatii, summary: summaryOf(comparatii) };
}

/**
 * Receipts, customs duties and later rebates stand in the journal alone, some of them under codes that invoices use
 * too. Nobody can tell them from the entries of invoices, so they are left out, and named where a row differs. So is
 * what stands in the entry of an invoice beside it, where it explains the difference.
 */
async function withLeftOut(
  checks: ComparisonCheck[],
  saft: TaxedAmounts,
  buckets: Buckets,
  uncertainCodes: TaxedCode[],
): Promise<ComparisonCheck[]> {
  if (checks.every(({ status }) => status === 'ok' || status === 'info')) return checks;
  const codes = [...buckets.sales, ...buckets.purchase];
  const leftOut = await saft.withoutInvoice();
  const [apart, beside] = [totalOf(leftOut.apart, codes), totalOf(leftOut.besideInvoices, codes)];
  const others: [amounts: Amounts, what: string][] = [
    [halfNotDeducted(saft.amounts, codes), 'jumătatea nededusă a TVA de la autoturisme'],
    [
      totalOf(await saft.ofUnregisteredDays(), codes),
      'suma facturilor din zile fără înregistrare în scopuri de TVA',
    ],
  ];
  return checks.map((check) => {
    if (check.status === 'ok') return check;
    const column = check.coloana === 2 ? 'base' : 'vat';
    const explains = (amount: number) =>
      round2(amount) !== 0 && gradeOf((check.diferenta ?? 0) - amount) === 'ok';
    const possible = buckets.sales.length > 0 ? uncertainCodes : [];
    const uncertain = possible.find((one) => explains(one[column]));
    const together = uncertain ? undefined : possible.find((one) => explains(one[column] + apart[column]));
    const isApart = explains(apart[column]);
    const isBeside = !isApart && (explains(beside[column]) || explains(apart[column] + beside[column]));
    const other = others.find(([amounts]) => explains(amounts[column]));
    const sources: [amount: number, where: string][] = [
      [apart[column], 'din note contabile fără factură'],
      [isBeside ? beside[column] : 0, 'din notele unor facturi, peste valoarea lor'],
    ];
    const named = sources.flatMap(([amount, where]) =>
      round2(amount) === 0 ? [] : [`${fmtNum(amount)} lei ${where}`],
    );
    const reasons = [
      ...(named.length > 0 ? [`fără ${named.join(' și ')}, sub aceleași coduri`] : []),
      ...(isApart || isBeside
        ? ['suma lor explică diferența']
        : uncertain
          ? [`suma de sub codul ${uncertain.code} explică diferența`]
          : together
            ? [`împreună cu suma de sub codul ${together.code} explică diferența`]
            : other
              ? [`${other[1]} explică diferența`]
              : []),
    ];
    return {
      ...check,
      status: isApart || isBeside || uncertain || together || other ? 'info' : check.status,
      surse_saft: [check.surse_saft, ...reasons].filter(Boolean).join(', ') || null,
    };
  });
}

/** Of the VAT on company cars a return has both halves; many programs write the deducted one alone, or the other as an expense. */
function halfNotDeducted(amounts: TaxedAmounts['amounts'], codes: string[]): Amounts {
  let charged = 0;
  const rest: Amounts = { base: 0, vat: 0 };
  for (const code of codes) {
    const { base, vat } = amounts.get(code) ?? { base: 0, vat: 0 };
    if (startsWithAny(code, halfDeducted)) charged += (base * (taxCodes.get(code)?.rate ?? 0)) / 100 - vat;
    if (!code.startsWith(otherHalf)) continue;
    rest.base += base;
    rest.vat += vat;
  }
  return rest.vat === 0 ? { base: -rest.base, vat: charged } : { base: 0, vat: 0 };
}

/** Since August 2025 the earlier rates have rows of their own. */
function hasNewRates({ an, luna }: D300Record): boolean {
  return an * 100 + luna >= 202508;
}

const monthStart = ({ an, luna }: D300Record) => `${an}-${String(luna).padStart(2, '0')}-01`;

interface Amounts {
  base: number;
  vat: number;
}

interface SaftSide extends Amounts {
  roundingOfBase: number;
  sources: string[];
  /** VAT that is due when the invoice is paid: the return cannot agree with the invoices. */
  hasCashVat: boolean;
}

async function saftSideOf(saft: TaxedAmounts, buckets: Buckets, declaredVat: number): Promise<SaftSide> {
  const roundingOfBase = saft.roundingOfBase(buckets.note);
  const side: SaftSide = { base: 0, vat: 0, roundingOfBase, sources: [], hasCashVat: false };
  for (const [bucket, name] of [
    ['sales', 'vânzări+GLE'],
    ['purchase', 'cumpărări+GLE'],
    ['note', 'note contabile'],
  ] as const) {
    const { base, vat } = totalOf(saft.amounts, buckets[bucket]);
    if (base === 0 && vat === 0) continue;
    side.base += base;
    side.vat += vat;
    side.sources.push(`${name}(${counted(buckets[bucket].length, 'cod', 'coduri')})`);
  }
  for (const [bucket, account] of [
    ['sales', '4428'],
    ['purchase', '4426'],
  ] as const) {
    const used = buckets[bucket].filter((code) => saft.amounts.has(code));
    const ordinary = used.filter((code) => !saft.isCashVat(code));
    if (ordinary.length === used.length) continue;
    side.hasCashVat = true;
    const due = ordinary.length > 0 ? await saft.closestPeriod(ordinary, account, declaredVat) : null;
    if (!due) continue;
    side.base = due.base;
    side.vat = due.vat;
    side.sources = [`note exigibilitate TVA la încasare (per ${due.period})`];
  }
  return side;
}

function totalOf(amounts: ReadonlyMap<string, Amounts>, codes: string[]): Amounts {
  const total = { base: 0, vat: 0 };
  for (const code of codes) {
    total.base += amounts.get(code)?.base ?? 0;
    total.vat += amounts.get(code)?.vat ?? 0;
  }
  return total;
}

function checksOf(element: string, declared: Amounts, saft: SaftSide): ComparisonCheck[] {
  const meta = d300RowMeta.get(element);
  const printed = meta?.printed ?? element;
  const name = `Rând ${printed}${meta ? ` — ${meta.label}` : ''}`;
  const columns = [
    { coloana: 2, of: 'base', title: 'Bază impozabilă' },
    { coloana: 3, of: 'vat', title: 'TVA' },
  ] as const;
  return columns.flatMap(({ coloana, of, title }) => {
    if (of === 'base' && meta?.isVatAlone) return [];
    const note = saft.hasCashVat ? ' (informativ — TVA la încasare)' : '';
    const tolerance = of === 'base' ? saft.roundingOfBase : undefined;
    const check = makeCheck(`${name} — ${title}${note}`, declared[of], saft[of], tolerance);
    if (check.valoare_declaratie === 0 && check.valoare_saft === 0) return [];
    return {
      ...check,
      status: saft.hasCashVat ? 'info' : check.status,
      d300_rand: printed,
      d300_element: element,
      d300_label: meta?.label ?? null,
      coloana,
      surse_saft: saft.sources.join(', ') || null,
    };
  });
}

/** What no row was asked for may explain a difference. A file may make up a code for every line. */
function withoutCertainRow(codes: TaxedCode[]): ComparisonCheck[] {
  const amountOf = ({ code, base, vat }: TaxedCode) => (tellsVatAlone(code) ? vat : base || vat);
  const checkOf = (name: string, amount: number, code: string): ComparisonCheck => {
    const check = makeCheck(name, 0, amount);
    return { ...check, valoare_declaratie: null, diferenta: null, status: 'info', cod_taxa: code };
  };
  const checks = codes.slice(0, mostUncertain).map((one) => {
    const name = taxCodes.get(one.code)?.name ?? 'cod necunoscut';
    return checkOf(`Cod de taxă ${one.code} fără rând sigur în decont — ${name}`, amountOf(one), one.code);
  });
  const rest = codes.slice(mostUncertain);
  if (rest.length === 0) return checks;
  const amount = rest.reduce((sum, one) => sum + amountOf(one), 0);
  const name = `… și încă ${counted(rest.length, 'cod', 'coduri')} de taxă fără rând sigur în decont`;
  return [...checks, checkOf(name, amount, '…')];
}

const mostUncertain = 50;

type TaxedCode = Amounts & { code: string };

function uncertainCodes({ amounts }: TaxedAmounts, standardRate: number): TaxedCode[] {
  return [...amounts].flatMap(([code, { base, vat }]) => {
    if (!hasNoCertainRow(code) || (base === 0 && vat === 0)) return [];
    if (!tellsVatAlone(code)) return [{ code, base, vat }];
    // The VAT itself is the expense.
    const due = base === 0 ? vat : -base;
    return [{ code, base: (due * 100) / (taxCodes.get(code)?.rate || standardRate), vat: due }];
  });
}

/** VAT that a firm owes for what it gives away or lacks, and for its margin. */
const tellsVatAlone = (code: string) => code.startsWith('3800') || marginCodes.includes(code);

interface TaxedAmounts {
  /** By tax code; only codes that the import's lines carry. */
  amounts: ReadonlyMap<string, Amounts>;
  /** How far the base of these codes may lie from what was sold, in lei. */
  roundingOfBase: (codes: string[]) => number;
  /** What the journal has under codes of invoices, and no invoice. */
  withoutInvoice: () => Promise<LeftOut>;
  /** What invoices have of days on which the firm paid no VAT, below zero: its return lacks them. */
  ofUnregisteredDays: () => Promise<ReadonlyMap<string, Amounts>>;
  isCashVat: (code: string) => boolean;
  /**
   * The VAT of these codes that was debited to the account in the month in which it comes closest to what is
   * declared.
   */
  closestPeriod: (codes: string[], account: string, vat: number) => Promise<(Amounts & Due) | null>;
}

interface LeftOut {
  /** In entries that belong to no invoice. */
  apart: ReadonlyMap<string, Amounts>;
  /** In entries of invoices, beyond what these come to. */
  besideInvoices: ReadonlyMap<string, Amounts>;
}

interface Due {
  period: number;
}

/** One pass over each table of lines, whatever the number of rows. */
async function taxedAmounts(books: Books, onCashVat: boolean, months: Months | null): Promise<TaxedAmounts> {
  const amounts = new Map<string, Amounts>();
  const add: Add = (code, sum) => addTo(amounts, code, sum);
  const kinds = ['sales', 'purchase'] as const;
  const coded = (await Promise.all(kinds.map((kind) => codedSums(books, kind, months)))).flat();
  const [journal, ofCashVat, rateOf, ...uncoded] = await Promise.all([
    journalSums(books, coded, months),
    codesOfCashVat(books),
    ratesOfCodes(books),
    ...kinds.map((kind) => uncodedSums(books, kind, months)),
  ]);
  for (const sum of [...uncoded.flat(), ...coded]) add(sum.code, sum);
  const invoiced = [...amounts.keys()];
  const toldByVat = await addEntries(books, journal, invoiced, months, add);
  for (const code of marginCodes) {
    const posted = journal.filter((one) => one.code === code);
    const vat = Math.abs(sumOf(posted, 'vat') || sumOf(posted, 'collected'));
    amounts.set(code, { base: 0, vat: vat || (amounts.get(code)?.vat ?? 0) });
  }

  let debited: Promise<DebitedVat[]> | undefined;
  let leftOut: Promise<LeftOut> | undefined;
  let unregistered: ReturnType<typeof unregisteredSums> | undefined;
  return {
    amounts,
    // A ban of VAT is some of the base.
    roundingOfBase: (codes) =>
      Math.max(
        1,
        ...codes.map((code) => (toldByVat.has(code) ? 100 / (ratesOfReceipts.get(code) ?? 100) : 1)),
      ),
    ofUnregisteredDays: () => (unregistered ??= unregisteredSums(books, months)),
    withoutInvoice: () => (leftOut ??= amountsWithoutInvoice(books, invoiced, months)),
    isCashVat: (code) =>
      (onCashVat && /^3[0-79]11/.test(code)) ||
      ofCashVat.has(code) ||
      namesCashVat(taxCodes.get(code)?.name ?? ''),
    async closestPeriod(codes, account, vat) {
      const periods = new Map<number, number>();
      for (const line of await (debited ??= debitedVat(books, months))) {
        if (line.account !== account || !codes.includes(line.code)) continue;
        periods.set(line.period, (periods.get(line.period) ?? 0) + line.vat);
      }
      const [closest] = [...periods].sort(
        ([a, ofA], [b, ofB]) => Math.abs(ofA - vat) - Math.abs(ofB - vat) || a - b,
      );
      const rate = codes.toSorted().map(rateOf).find(Boolean);
      if (!closest || closest[1] <= 0 || !rate) return null;
      return { period: closest[0], vat: closest[1], base: closest[1] / (rate / 100) };
    },
  };
}

type Add = (code: string, amounts: Amounts) => void;

/** In parts: the same code may stand there more than once. */
async function codedSums(books: Books, kind: InvoiceKind, months: Months | null): Promise<TaxedCode[]> {
  const all: TaxedCode[] = [];
  for await (const sums of books[kind === 'sales' ? 'sales' : 'purchases'].slices<TaxedCode>({
    select: 'line.tax_code AS code, SUM(line.base) AS base, SUM(line.vat) AS vat',
    where: "line.tax_code <> ''",
    months,
    groupBy: 'line.tax_code',
  })) {
    all.push(...sums);
  }
  return all;
}

/** VAT without a code counts under the usual one of its rate. */
async function uncodedSums(books: Books, kind: InvoiceKind, months: Months | null): Promise<TaxedCode[]> {
  const sums = await invoicedSums(books, kind, {
    partOf: (code) => usualCodeOf(kind, code),
    without: [...taxCodes.keys()],
    months,
  });
  return sums.map(({ part: code, base, vat }) => ({ code, base, vat }));
}

async function unregisteredSums(books: Books, months: Months | null): Promise<ReadonlyMap<string, Amounts>> {
  const found = new Map<string, Amounts>();
  const { isRegistered } = await ownRegistration(books, months);
  if (!isRegistered) return found;
  for (const kind of ['sales', 'purchases'] as const) {
    for await (const sums of books[kind].slices<Amounts & { code: string; day: string | null }>({
      select: `line.tax_code AS code, invoice.invoice_date AS day, -SUM(line.base) AS base, -SUM(line.vat) AS vat`,
      months,
      groupBy: 'line.tax_code, invoice.invoice_date',
    })) {
      for (const { day, code, ...sum } of sums) if (!isRegistered(day ?? '')) addTo(found, code, sum);
    }
  }
  return found;
}

/**
 * The same of the journal. Codes of sales and purchases that invoices carry are most of it, and nobody asks what they come
 * to here.
 */
async function journalSums(books: Books, invoiced: TaxedCode[], months: Months | null): Promise<NoteSum[]> {
  const all: NoteSum[] = [];
  const found = new Set(invoiced.map(({ code }) => code));
  const unasked = [...taxCodes.values()].flatMap(({ code, kind }) =>
    kind !== 'note' && found.has(code) && !marginCodes.includes(code) ? [code] : [],
  );
  const isAsked = unasked.length > 0 ? `AND line.tax_code NOT IN (${placeholders(unasked)})` : '';
  for await (const sums of books.slices<NoteSum>({
    select: `line.tax_code AS code, ${outside(['4', '5'], earned)} AS base,
      ${outside(['4', '5'], signedVat(earned))} AS vat, SUM(CASE WHEN ${isOn(['4427'])} THEN ${signedVat(earned)} ELSE 0 END) AS collected`,
    ...journalOf(months, `${prefixCondition('line.tax_code', ['3'])} ${isAsked}`, unasked),
    groupBy: 'line.tax_code',
  })) {
    all.push(...sums);
  }
  return all;
}

/**
 * What was booked without an invoice: the sales of a cash register, which are all journal, and lines under
 * codes that no invoice line carries, in entries that belong to no invoice. Gives the codes of receipts that stand on the
 * lines of their VAT alone, from which their base follows.
 */
async function addEntries(
  books: Books,
  journal: NoteSum[],
  invoiced: string[],
  months: Months | null,
  add: Add,
): Promise<ReadonlySet<string>> {
  const toldByVat = new Set<string>();
  const notes = new Map<string, Omit<NoteSum, 'code'>>();
  const others = new Set<string>();
  const ofInvoices = new Set(invoiced);
  for (const { code, ...sum } of journal) {
    if (taxCodes.get(code)?.kind !== 'note') {
      if (!ofInvoices.has(code)) others.add(code);
      continue;
    }
    const known = notes.get(code) ?? { base: 0, vat: 0, collected: 0 };
    notes.set(code, {
      base: known.base + sum.base,
      vat: known.vat + sum.vat,
      collected: known.collected + sum.collected,
    });
  }
  // The VAT may be told on the revenue, on the VAT account or on both.
  for (const [code, { base, vat, collected }] of notes) {
    const [due, rate] = [vat || collected, ratesOfReceipts.get(code)];
    const isBaseTold = base !== 0 || !rate;
    if (!isBaseTold) toldByVat.add(code);
    add(code, { base: isBaseTold ? base : (due * 100) / rate, vat: due });
  }
  if (others.size === 0) return toldByVat;

  const codes = [...others];
  const { postsInvoice } = await books.postedInvoices();
  for await (const sums of entriesUnder(books, codes, months)) {
    for (const { code, entry, ...amounts } of sums) {
      if (adjusted.has(code) || !postsInvoice(entry)) add(code, amounts);
    }
  }
  return toldByVat;
}

const ratesOfReceipts = new Map(receiptCodes.map(({ code, rate }) => [code, rate]));

interface EntrySum extends Amounts {
  code: string;
  entry: number;
}

/** What each entry has under these codes, as the return counts it: below zero what lessens a row. */
async function* entriesUnder(
  books: Books,
  codes: string[],
  months: Months | null,
): AsyncGenerator<EntrySum[]> {
  const counted = (sums: CodedSum[]) =>
    sums.map((sum) => ({ code: sum.code, entry: sum.entry, ...countedSums(sum) }));
  const wanted = new Set(codes);
  // A statement takes some thousand values.
  const isListed = codes.length <= 1000;
  // The last entry of a slice may go on in the next.
  let open: CodedSum[] = [];
  const names = ['code', 'entry', 'base', 'vat', 'onVat', 'onPartner'] as const;
  for await (const columns of books.columnSlices<CodedSum>(names, {
    select: `line.tax_code AS code, line.tranzactie_id AS entry,
      SUM(CASE WHEN ${isOnVat} OR ${isOnPartner} THEN 0 ELSE ${earned} END) AS base,
      SUM(CASE WHEN ${isOnVat} OR ${isOnPartner} THEN 0 ELSE ${signedVat(earned)} END) AS vat,
      SUM(CASE WHEN ${isOnVat} THEN ${earned} ELSE 0 END) AS onVat,
      SUM(CASE WHEN ${isOnPartner} THEN ${signedVat(earned)} ELSE 0 END) AS onPartner`,
    ...journalOf(
      months,
      `${isListed ? `line.tax_code IN (${placeholders(codes)})` : "line.tax_code <> ''"}
        AND (NOT ${isOn(settled)} OR ${isOnVat} OR ${isCorrection})`,
      isListed ? codes : [],
    ),
    groupBy: 'line.tax_code, line.tranzactie_id',
  })) {
    const sums: CodedSum[] = [];
    for (const [place, code] of columns.code.entries()) {
      if (!wanted.has(code)) continue;
      sums.push({
        code,
        entry: columns.entry[place] ?? 0,
        base: columns.base[place] ?? 0,
        vat: columns.vat[place] ?? 0,
        onVat: columns.onVat[place] ?? 0,
        onPartner: columns.onPartner[place] ?? 0,
      });
    }
    const rests = new Map(sums.filter(({ entry }) => entry === open[0]?.entry).map((sum) => [sum.code, sum]));
    for (const begun of open) {
      const rest = rests.get(begun.code);
      if (!rest) sums.push(begun);
      else for (const key of ['base', 'vat', 'onVat', 'onPartner'] as const) rest[key] += begun[key];
    }
    const latest = sums.reduce((last, { entry }) => Math.max(last, entry), 0);
    open = sums.filter(({ entry }) => entry === latest);
    yield counted(sums.filter(({ entry }) => entry !== latest));
  }
  yield counted(open);
}

/** What the lines of one code earn in an entry: outside partners, money and VAT, on the accounts of VAT, and on the others. */
interface CodedSum extends EntrySum {
  onVat: number;
  onPartner: number;
}

/** Accounts that only repeat what stands on the others. Advances are none of them. */
const settled = ['401', '403', '404', '405', '408', '411', '413', '418', '42', '43', '44', '45', '46', '5'];

const isOnVat = isOn(['4426', '4427']);
/** Of other codes the lines on accounts of partners and money tell nothing. They are half of a journal, and stay unread. */
const isCorrection = `line.tax_code IN (${correctionCodes.map((code) => `'${code}'`).join(', ')})`;
const isOnPartner = `(${isCorrection} AND NOT ${isOnVat} AND ${isOn(settled)})`;

/** Asked for each entry: the list has a hundred codes. */
const adjusted = new Set(adjustedVatCodes);

function countedSums({ code, base, vat, onVat, onPartner }: CodedSum): Amounts {
  // VAT that may not be deducted after all is an expense, and lessens what was deducted.
  if (adjusted.has(code)) return { base: 0, vat: vat || base || -onVat || -onPartner };
  const sign = taxCodes.get(code)?.kind === 'sales' ? 1 : -1;
  if (base !== 0 || vat !== 0) return { base: sign * base, vat: sign * (vat || onVat) };
  if (!correctionCodes.includes(code)) return { base: 0, vat: 0 };
  // Of a sale that is never paid the VAT alone may be booked.
  const corrected = sign * (onVat || -onPartner);
  const rate = taxCodes.get(code)?.rate ?? 0;
  return { base: rate > 0 ? (corrected * 100) / rate : 0, vat: corrected };
}

/** The lines of the journal that fulfil the condition, in these months. */
function journalOf(months: Months | null, where: string, parameters: Value[] = []) {
  if (!months) return { from: 'transaction_lines', where, parameters };
  const ofPeriod = ofMonths('entry', months);
  return {
    from: 'transaction_lines',
    join: 'JOIN tranzactii entry ON entry.id = line.tranzactie_id',
    where: `${where} AND ${ofPeriod.where}`,
    parameters: [...parameters, ...ofPeriod.parameters],
  };
}

/** By tax code. */
async function amountsWithoutInvoice(books: Books, codes: string[], months: Months | null): Promise<LeftOut> {
  const [apart, besideInvoices] = [new Map<string, Amounts>(), new Map<string, Amounts>()];
  if (codes.length === 0) return { apart, besideInvoices };
  const { groups, groupOf, postsInvoice } = await books.postedInvoices();
  const places = new Map(codes.map((code, place) => [code, place]));
  // There may be millions, so they are known by numbers.
  const keyOf = (group: number, code: string) => group * codes.length + (places.get(code) ?? -1);
  const posted = new Map<number, PostedSum>();
  for await (const sums of entriesUnder(books, codes, months)) {
    for (const { code, entry, base, vat } of sums) {
      if (!postsInvoice(entry)) {
        addTo(apart, code, { base, vat });
        continue;
      }
      const key = keyOf(groupOf(entry), code);
      const known = posted.get(key);
      if (known) Object.assign(known, { base: known.base + base, vat: known.vat + vat });
      else posted.set(key, { code, base, vat, invoicedBase: 0, invoicedVat: 0 });
    }
  }

  for (const kind of ['sales', 'purchase'] as const) {
    const invoices = kind === 'sales' ? books.sales : books.purchases;
    for await (const sums of invoices.slices<Amounts & { code: string; invoice: number }>({
      select: 'line.invoice_id AS invoice, line.tax_code AS code, line.base, line.vat',
      where: "line.tax_code <> ''",
      months,
    })) {
      for (const { code, invoice, base, vat } of sums) {
        const known = posted.get(keyOf(groups[kind].get(invoice) ?? 0, code));
        if (known) known.invoicedBase += base;
        if (known) known.invoicedVat += vat;
      }
    }
  }
  for (const { code, base, vat, invoicedBase, invoicedVat } of posted.values()) {
    addTo(besideInvoices, code, { base: beyond(base, invoicedBase), vat: beyond(vat, invoicedVat) });
  }
  return { apart, besideInvoices };
}

/** What a group of entries has under a code, and what its invoices have. */
interface PostedSum extends Amounts {
  code: string;
  invoicedBase: number;
  invoicedVat: number;
}

/** Entries with less than their invoices lack codes, and those that differ by bani are rounded: neither holds more. */
function beyond(posted: number, invoiced: number): number {
  const more = posted - invoiced;
  return Math.abs(round2(more)) >= 1 && more * (round2(invoiced) || more) > 0 ? more : 0;
}

function addTo(sums: Map<string, Amounts>, code: string, { base, vat }: Amounts): void {
  const known = sums.get(code);
  sums.set(code, { base: (known?.base ?? 0) + base, vat: (known?.vat ?? 0) + vat });
}

interface NoteSum extends Amounts {
  code: string;
  collected: number;
}

const earned = 'line.credit_amount - line.debit_amount';

function isOn(accounts: string[]): string {
  return prefixCondition('line.account_id', accounts);
}

/** The sum of what stands on no account of these. */
function outside(accounts: string[], amount: string): string {
  return `SUM(CASE WHEN ${isOn(accounts)} THEN 0 ELSE ${amount} END)`;
}

/** A line's VAT, below zero where the line takes something back. */
function signedVat(amount: string): string {
  return `CASE WHEN ${amount} < 0 THEN -ABS(line.tax_amount) ELSE ABS(line.tax_amount) END`;
}

interface DebitedVat {
  code: string;
  account: string;
  period: number;
  vat: number;
}

/** What was debited. A credit lessens it where a credit note is posted; others only move the VAT on. */
async function debitedVat(books: Books, months: Months | null): Promise<DebitedVat[]> {
  const debited = new Map<string, DebitedVat>();
  const ofPeriod = months && ofMonths('entry', months);
  const { postsInvoice } = await books.postedInvoices();
  for await (const lines of books.slices<Omit<DebitedVat, 'vat'> & Turnover & { entry: number }>({
    select: `line.tax_code AS code, SUBSTR(line.account_id, 1, 4) AS account, entry.period AS period, entry.id AS entry,
      line.debit_amount AS debit, line.credit_amount AS credit`,
    from: 'transaction_lines',
    join: 'JOIN tranzactii entry ON entry.id = line.tranzactie_id',
    where: `${prefixCondition('line.account_id', ['4426', '4428'])} AND line.tax_code <> ''
      AND entry.period IS NOT NULL ${ofPeriod ? `AND ${ofPeriod.where}` : ''}`,
    parameters: ofPeriod?.parameters ?? [],
  })) {
    for (const { code, account, period, entry, debit, credit } of lines) {
      const isTakenBack = credit !== 0 && account === '4426' && postsInvoice(entry);
      const key = [code, account, period].join(' ');
      let sum = debited.get(key);
      if (!sum) debited.set(key, (sum = { code, account, period, vat: 0 }));
      sum.vat += isTakenBack ? debit - credit : debit;
    }
  }
  return [...debited.values()];
}

/** Those that the file itself says are of cash VAT; it may list one thousands of times. */
async function codesOfCashVat(books: Books): Promise<ReadonlySet<string>> {
  const codes = new Set<string>();
  for await (const rows of books.slices<{ code: string; type: string | null; name: string | null }>({
    select: 'tax_code AS code, description AS type, tax_code_description AS name',
    from: 'tax_table',
  })) {
    for (const { code, type, name } of rows) {
      if (namesCashVat(`${type ?? ''} ${name ?? ''}`)) codes.add(code);
    }
  }
  return codes;
}

const namesCashVat = (text: string) => /la\s+incasare/.test(plainText(text));
