import type { D394Series } from '../../../../contract/generatedDeclarations.ts';
import type { Months } from '../../../../contract/declaredMonths.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { ofMonths, type Books } from '../../books/index.ts';

/** The invoices that a firm issued in these months, or on some of their days, as ranges of numbers that share a series. */
export async function issuedSeries(
  books: Books,
  months: Months | null,
  isDeclared: (day: string) => boolean = () => true,
) {
  const ranges = new Map<string, { serieI: string; first: string; last: string }>();
  const numbers = new Set<string>();
  const ofPeriod = months && ofMonths('invoice', months);
  for await (const rows of books.slices<{ number: string; day: string }>({
    select: `line.invoice_no AS number, COALESCE(line.invoice_date, '') AS day`,
    from: 'sales_invoices',
    join: ofPeriod ? 'JOIN sales_invoices invoice ON invoice.id = line.id' : '',
    where: ofPeriod?.where,
    parameters: ofPeriod?.parameters,
  })) {
    for (const { number, day } of rows) {
      const written = decodeXmlReferences(number).trim();
      if (!written || numbers.has(written) || !isDeclared(day)) continue;
      numbers.add(written);
      const { serieI, digits } = partsOf(written);
      const range = ranges.get(serieI);
      if (!range) ranges.set(serieI, { serieI, first: digits, last: digits });
      else if (isBelow(digits, range.first)) range.first = digits;
      else if (isBelow(range.last, digits)) range.last = digits;
    }
  }
  const series = [...ranges.values()]
    .sort((a, b) => a.serieI.localeCompare(b.serieI))
    .map(({ serieI, first, last }): D394Series => ({ serieI, nrI: first, nrF: last }));
  return { count: numbers.size, series };
}

/** "BDV 0412" is number 0412 of the series BDV; of "12/2025" the year belongs to the series, of "12/03.03.2025" nothing. */
export function partsOf(written: string): { serieI: string; digits: string } {
  const number = written.replace(dateBehind, '');
  const [, before = '', digits = number, year = ''] =
    /^(.*?\D)??(?!20\d\d\D)(\d+)([/.-]20\d\d)$/.exec(number) ?? /^(.*?)(\d+)\D*$/.exec(number) ?? [];
  const series = (before.replace(/[\s/.-]+$/, '') + year).trim();
  // The form has room for twenty characters of each.
  return { serieI: series.slice(0, 20), digits: digits.slice(-20) };
}

/** "/03.03.2025", " din 03.03.2025": with what ties it to the number. */
const dateBehind = /(?<=\d)[\s/.-]+(din\s+)?(\d{1,2}[./-]\d{1,2}[./-]20\d\d|20\d\d-\d\d-\d\d)$/;

function isBelow(one: string, other: string): boolean {
  const [a, b] = [one.replace(/^0+/, ''), other.replace(/^0+/, '')];
  return a.length === b.length ? a < b : a.length < b.length;
}
