import { codesIn } from '../../../data/codeRanges.ts';
import { d300Rows, rowNotCertain, type D300FormRow } from '../../../data/d300Rows.ts';
import {
  foreignVatCodes,
  inSeries,
  purchaseSeries,
  taxCodes,
  type PurchaseSeries,
} from '../../../data/taxCodes.ts';
import { groupedBy } from '../../../utils/lists.ts';

/** Which tax codes feed which row of the VAT return. */
export interface MappingEntry {
  sheet: Sheet;
  /** The row's number in the XML. */
  d300Row: string;
  taxCode: string;
  /** Only in returns since August 2025. */
  since: boolean;
}

export interface Buckets {
  sales: string[];
  purchase: string[];
  note: string[];
}

type Sheet = 'L' | 'NoteContabile' | (typeof purchaseSheets)[PurchaseSeries];

/** The parts of the nomenclature, by the second digit of their codes. */
const purchaseSheets = {
  0: 'A_ded_100',
  2: 'A_ded_50_baserate',
  3: 'A_ded_50_not_known',
  4: 'A_ded_50',
  5: 'A_neded',
  6: 'A_baserate',
  7: 'A_not_known',
  9: 'A_neded_50',
} as const;

export const d300RowMeta: ReadonlyMap<string, D300FormRow> = new Map(
  d300Rows.map((row) => [row.element, row]),
);

export const d300SaftMapping: readonly MappingEntry[] = d300Rows.flatMap((row) => [
  ...entriesOf(row, [row.purchases, row.sales, row.notes], false),
  ...entriesOf(row, [row.since], true),
]);

const notCertain = new Set(codesIn(rowNotCertain));

const entriesByRow = groupedBy(d300SaftMapping, ({ d300Row }) => d300Row);
const entriesByCode = groupedBy(d300SaftMapping, ({ taxCode }) => taxCode);

export function getEntriesForRow(element: string): readonly MappingEntry[] {
  return entriesByRow.get(element) ?? [];
}

export function getRowsForTaxCode(taxCode: string): string[] {
  return (entriesByCode.get(taxCode) ?? []).map(({ d300Row }) => d300Row);
}

/** A VAT code that may belong to the return, only nobody can say to which row. */
export function hasNoCertainRow(taxCode: string): boolean {
  if (!/^3\d{5}$/.test(taxCode) || entriesByCode.has(taxCode) || foreignVatCodes.includes(taxCode))
    return false;
  return !taxCodes.has(taxCode) || taxCode.startsWith('37') || notCertain.has(taxCode);
}

/** The rows that take anything from the audit file. */
export function allRows(): string[] {
  return [...entriesByRow.keys()];
}

/**
 * The codes that a row takes, by where their amounts stand. `inReturn` are the rows of a return since
 * August 2025; without it the return is an older one.
 */
export function bucketsForRow(element: string, inReturn?: ReadonlySet<string>): Buckets {
  const codes = getEntriesForRow(element).filter((entry) =>
    inReturn ? entry.since || !hasMoved(entry, inReturn) : !entry.since,
  );
  const of = (wanted: (sheet: Sheet) => boolean) => [
    ...new Set(codes.filter(({ sheet }) => wanted(sheet)).map(({ taxCode }) => taxCode)),
  ];
  return {
    sales: of((sheet) => sheet === 'L'),
    purchase: of((sheet) => sheet.startsWith('A_')),
    note: of((sheet) => sheet === 'NoteContabile'),
  };
}

/**
 * The rows of a return and those that it lacks, which count as 0, with the codes of each. A code that another row of
 * the same number takes is not asked for twice; a total without the rows below it takes theirs.
 */
export function rowsToCompare(inReturn: readonly string[], hasNewRates: boolean): [string, Buckets][] {
  const present = new Set(inReturn);
  const bucketsOf = (element: string) => bucketsForRow(element, hasNewRates ? present : undefined);
  const taken = new Set<string>();
  const rows = new Map<string, Buckets>();
  for (const element of inReturn) {
    const below = allRows().filter((row) => row.startsWith(`${element}.`));
    const isAlone = !entriesByRow.has(element) && !below.some((row) => present.has(row));
    take(element, isAlone ? together(below.map(bucketsOf)) : bucketsOf(element));
  }
  // Some programs write no rows at all, only sums under names of their own.
  if (inReturn.length > 0) {
    for (const element of allRows()) if (!present.has(element)) take(element, untaken(element));
  }
  return [...rows].sort(([a], [b]) => Number.parseFloat(a) - Number.parseFloat(b));

  function take(element: string, buckets: Buckets) {
    const codes = Object.values(buckets).flat();
    for (const code of codes) taken.add(`${numberOf(element)} ${code}`);
    if (codes.length > 0) rows.set(element, buckets);
  }
  function untaken(element: string): Buckets {
    const left = (codes: string[]) => codes.filter((code) => !taken.has(`${numberOf(element)} ${code}`));
    const { sales, purchase, note } = bucketsOf(element);
    return { sales: left(sales), purchase: left(purchase), note: left(note) };
  }
}

function together(buckets: Buckets[]): Buckets {
  const all = (of: keyof Buckets) => [...new Set(buckets.flatMap((one) => one[of]))];
  return { sales: all('sales'), purchase: all('purchase'), note: all('note') };
}

/** The return has a newer row of the same number for the code. */
function hasMoved({ taxCode, d300Row }: MappingEntry, inReturn: ReadonlySet<string>): boolean {
  return (entriesByCode.get(taxCode) ?? []).some(
    (other) => other.since && inReturn.has(other.d300Row) && numberOf(other.d300Row) === numberOf(d300Row),
  );
}

function numberOf(element: string): string | undefined {
  return element.split('.')[0];
}

function entriesOf({ element }: D300FormRow, lists: (string | undefined)[], since: boolean): MappingEntry[] {
  return lists
    .flatMap((list) => (list ? codesIn(list) : []))
    .flatMap(sheetsOf)
    .map(({ sheet, taxCode }) => ({ sheet, d300Row: element, taxCode, since }));
}

/** A purchase stands in every series but the one whose deduction is not known yet. */
function sheetsOf(code: string): { sheet: Sheet; taxCode: string }[] {
  const kind = taxCodes.get(code)?.kind;
  if (kind !== 'purchase') return [{ sheet: kind === 'sales' ? 'L' : 'NoteContabile', taxCode: code }];
  return Object.keys(purchaseSeries).flatMap((digit) => {
    const series = Number(digit) as PurchaseSeries;
    const taxCode = inSeries(code, series);
    return taxCode && series !== 7 ? [{ sheet: purchaseSheets[series], taxCode }] : [];
  });
}
