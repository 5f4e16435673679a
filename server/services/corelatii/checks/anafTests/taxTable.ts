import { halfDeducted } from '../../../../data/taxCodes.ts';
import { startsWithAny, type Run } from '../shared.ts';

/** The tax types and codes that the file itself lists, with their percentages. */
export interface TaxTable {
  entries: TaxEntry[];
  /** The entry of a line's type and code; some files list a pair twice: the last counts. */
  lastOf: (line: TaxPair) => TaxEntry | undefined;
  /**
   * The percentages above 0 that the pair is listed with: an old and a new rate, where the rate changed. Of a company car
   * half of them will do.
   */
  ratesOf: (line: TaxPair) => number[];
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
  const last = new Map<string, TaxEntry>();
  const rates = new Map<string, Set<number>>();
  for (const entry of entries) {
    const key = keyOf(entry);
    last.set(key, entry);
    if (!isTaxed(entry)) continue;
    const ofPair = rates.get(key) ?? new Set();
    if (ofPair.size < mostRates) rates.set(key, ofPair.add(entry.tax_percentage));
  }
  return {
    entries,
    lastOf: (line) => last.get(keyOf(line)),
    ratesOf(line) {
      const listed = [...(rates.get(keyOf(line)) ?? [])];
      const isHalved = startsWithAny(line.tax_code ?? '', halfDeducted);
      return isHalved ? listed.flatMap((rate) => [rate, rate / 2]) : listed;
    },
  };
}

/** Every line of a code is put before all its rates: a file that is made for it lists a million. */
const mostRates = 20;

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
