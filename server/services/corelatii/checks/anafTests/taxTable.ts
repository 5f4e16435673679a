import type { Run } from '../shared.ts';

/** The tax types and codes that the file itself lists, with their percentages. */
export interface TaxTable {
  entries: TaxEntry[];
  /** The entries of a line's type and code: some files list a pair twice. */
  allOf: (line: TaxPair) => TaxEntry[];
  /** The one that counts in the journal. */
  lastOf: (line: TaxPair) => TaxEntry | undefined;
}

interface TaxPair {
  tax_type: string | null;
  tax_code: string | null;
}

export interface TaxEntry extends TaxPair {
  tax_percentage: number | null;
  tax_code_description: string | null;
  country: string | null;
}

export async function readTaxTable({ books }: Run): Promise<TaxTable> {
  const entries: TaxEntry[] = [];
  for await (const rows of books.slices<TaxEntry>({
    select: 'tax_type, tax_code, tax_percentage, tax_code_description, country',
    from: 'tax_table',
  })) {
    entries.push(...rows);
  }
  const pairs = new Map<string, TaxEntry[]>();
  for (const entry of entries) {
    const pair = pairs.get(keyOf(entry));
    if (pair) pair.push(entry);
    else pairs.set(keyOf(entry), [entry]);
  }
  const allOf = (line: TaxPair) => pairs.get(keyOf(line)) ?? [];
  return { entries, allOf, lastOf: (line) => allOf(line).at(-1) };
}

function keyOf({ tax_type, tax_code }: TaxPair): string {
  return `${tax_type}\0${tax_code}`;
}

/** Tells entries above 0%. */
export function isTaxed(entry: TaxEntry | undefined): entry is TaxEntry & { tax_percentage: number } {
  return (entry?.tax_percentage ?? 0) > 0;
}

/**
 * For conditions on lines: the bounds of the percentages that the file lists for their type and code, all
 * NULL where it lists none. Takes the import's id.
 */
export const taxTableJoin = `LEFT JOIN (
    SELECT tax_type AS listed_type, tax_code AS listed_code,
      MIN(tax_percentage) AS lowest_percentage, MAX(tax_percentage) AS highest_percentage
    FROM tax_table WHERE import_id = ? GROUP BY tax_type, tax_code
  ) AS listed ON listed_type = line.tax_type AND listed_code = line.tax_code`;
