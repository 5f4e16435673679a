/*
 * Looks for missing numbers and for dates that run backwards in the invoices a company issued.
 * Both checks get their data from issuedSeries, which splits an invoice number into a text and the
 * digits at its end and groups by the text. One check then measures how densely the numbers fill
 * their interval, the other sorts by number and compares neighbouring dates. Numbers stay bigint
 * throughout, because long codes would lose digits otherwise.
 */
import { daysBetween } from '../../../../../contract/calendar.ts';
import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import { counted, figure, firstOf, markup, report, rulesOf, type Run } from '../shared.ts';

/**
 * The status here is that of the rule; when something is found, the report calls below choose
 * "info" or "avertisment" by the count.
 */
const numbering = { category: 'Facturi emise — numerotare', status: 'avertisment' } as const;

export const invoiceNumberRules = rulesOf({
  'FGN-001': {
    finds: 'Numere lipsă în seriile facturilor emise.',
    ...numbering,
    needs: 'all documents',
    law: 'Cod Fiscal art.319; OMFP 2634/2015 — regimul intern de numerotare a facturilor',
    allClear: { title: 'Niciun număr lipsă în seriile de facturi urmărite' },
  },
  'CRN-001': {
    finds: 'Facturi emise ale căror numere nu urmează ordinea datelor.',
    needs: 'documents',
    ...numbering,
    law: 'Cod Fiscal art.319 — emiterea facturilor; OMFP 2634/2015',
  },
});

/** Fewer numbers than this are no series. */
const SERIE_MINIMA = 10;
/** With more gaps than this, the missing numbers are not listed. */
const GOLURI_LISTATE = 20;
/** More series are not listed. */
const mostSeries = 1000;

/** FGN-001: no number of a series of issued invoices is missing. */
export async function verifyNumerotareFacturi(run: Run): Promise<void> {
  const broken: (Gaps & { name: string; count: number })[] = [];
  // Keyed by number alone, so an invoice stored twice counts once. Gaps are the span less the
  // count, and a repeated invoice would hide one.
  for (const [name, invoices] of await issuedSeries(run, ['invoice_no'])) {
    const gaps = gapsIn(invoices.map(({ number }) => number));
    if (gaps) broken.push({ name, count: invoices.length, ...gaps });
    await turnOfEventLoop();
  }
  // The total runs over the whole set of broken series, also those beyond the listed thousand, and
  // it decides the status: one gap in each of three series is already "avertisment".
  const total = broken.reduce((sum, { gaps }) => sum + gaps, 0);
  const texts = broken.slice(0, mostSeries).map(({ name, count, smallest, largest, gaps, missing }) => {
    // When there are too many gaps to list, missing is empty, listed becomes an empty string and
    // the bracket with the numbers is dropped.
    const listed = missing.slice(0, 12).join(', ') + (missing.length > 12 ? '…' : '');
    return (
      markup`Seria „${name || '(fără serie)'}”: ${counted(count, 'factură', 'facturi')} în intervalul ` +
      `${smallest}-${largest}, ${gaps === 1 ? 'lipsește' : 'lipsesc'} ${figure(gaps)}${listed && ` (nr. ${listed})`}`
    );
  });
  // Has to be computed before the closing remark is pushed, as that would add one to the texts.
  const left = broken.length - texts.length;
  if (left > 0) texts.push(`… și încă ${counted(left, 'serie', 'serii')}`);
  report(run, invoiceNumberRules['FGN-001'], {
    findings: broken.length > 0 && {
      title: `Numere lipsă în ${counted(broken.length, 'serie', 'serii')} de facturi emise`,
      status: total >= 3 ? 'avertisment' : 'info',
      details:
        `${texts.join(' | ')}. Verificați facturile anulate/stornate — numerele lipsă dintr-o serie pot indica ` +
        'facturi șterse sau vânzări neraportate. Notă: seriile alocate pe puncte de lucru pot explica golurile.',
      found: total,
    },
    allClear: {
      details:
        'Nu s-au găsit numere lipsă în seriile facturilor emise. S-au urmărit seriile cu minimum 10 facturi și cu numere ' +
        'consecutive.',
    },
  });
}

interface Gaps {
  smallest: bigint;
  largest: bigint;
  /**
   * Can be above zero while missing is empty: beyond GOLURI_LISTATE the gaps are counted but not
   * named.
   */
  gaps: number;
  missing: bigint[];
}

function gapsIn(numbers: bigint[]): Gaps | null {
  const [smallest, largest] = ends(numbers);
  // Subtracted as bigint and converted after, so that the difference of two twenty-digit numbers
  // stays exact. For 10 to 30 the span is 21; with 19 numbers that leaves 2 gaps.
  const span = Number(largest - smallest) + 1;
  const gaps = span - numbers.length;
  // Numbers that hold a year or another code do not run on.
  if (gaps <= 0 || span > 3 * numbers.length) return null;
  const missing: bigint[] = [];
  if (gaps <= GOLURI_LISTATE) {
    // At most GOLURI_LISTATE gaps means the span is hardly longer than the list of numbers, so
    // this array stays small however large the numbers are. Walking it in order gives the missing
    // numbers ascending.
    const taken = new Uint8Array(span);
    for (const number of numbers) taken[Number(number - smallest)] = 1;
    taken.forEach((isTaken, place) => {
      if (!isTaken) missing.push(smallest + BigInt(place));
    });
  }
  return { smallest, largest, gaps, missing };
}

function ends(numbers: bigint[]): [smallest: bigint, largest: bigint] {
  // A loop, because Math.min and Math.max do not take bigint. An empty list would give zero for
  // both ends.
  let [smallest = 0n] = numbers;
  let largest = smallest;
  for (const number of numbers) {
    if (number < smallest) smallest = number;
    if (number > largest) largest = number;
  }
  return [smallest, largest];
}

/** CRN-001: within a series, a higher number has no earlier date. */
export async function verifyCronologieFacturi(run: Run): Promise<void> {
  const examples: string[] = [];
  let first: Issued | undefined;
  let count = 0;
  for (const [name, invoices] of await issuedSeries(run, ['invoice_no', 'date'])) {
    // The comparison returns plain numbers, since sort cannot use a bigint difference.
    invoices.sort((one, other) => (one.number < other.number ? -1 : one.number > other.number ? 1 : 0));
    let before: Issued | undefined;
    for (const invoice of invoices) {
      // ISO dates compare correctly as text. An empty date sorts before the others and gets this
      // far, but then fails the test on days.
      if (before && invoice.date < before.date) {
        const days = daysBetween(invoice.date, before.date);
        // One day lies between an invoice of the evening and one of the next morning; no date gives no number.
        if (days >= 2) {
          count += 1;
          first ??= invoice;
          if (examples.length < 5) {
            examples.push(
              markup`seria ${name || '(fără)'}: nr. ${invoice.invoice_no} din ${invoice.date} ` +
                markup`după nr. ${before.invoice_no} din ${before.date} (${counted(days, 'zi', 'zile')} înapoi)`,
            );
          }
        }
      }
      // The neighbour is kept, not the latest date so far. With 11 on the 10th and both 12 and 13
      // on the 8th, only 12 counts as an inversion.
      before = invoice;
    }
    await turnOfEventLoop();
  }
  // One or two inversions are passed over and ten raise the status. The first one found becomes
  // the subject, while count goes on beyond the five examples.
  report(run, invoiceNumberRules['CRN-001'], {
    findings: count >= 3 && {
      title: `${counted(count, 'inversiune', 'inversiuni')} de cronologie în seriile facturilor emise`,
      status: count >= 10 ? 'avertisment' : 'info',
      details:
        'Numere mai mari cu date mai vechi decât numerele anterioare — posibilă emitere retroactivă. ' +
        `Exemple: ${examples.join('; ')}. Facturile trebuie emise cronologic, în ordinea numerelor.`,
      found: count,
      subject: first && { kind: 'sales', code: first.invoice_no },
    },
  });
}

interface Issued {
  invoice_no: string;
  /** "YYYY-MM-DD" where the file has one. */
  date: string;
  /** Some programs write codes of twenty digits. */
  number: bigint;
}

/** The issued invoices by the text before their running number; those that are equal in the fields count once. */
async function issuedSeries(
  { books }: Run,
  fields: ('invoice_no' | 'date')[],
): Promise<Map<string, Issued[]>> {
  const series = new Map<string, Issued[]>();
  // Made once, before the slices, so that repeats are recognised across them. With the date among
  // the fields, one number on two dates stays as two invoices.
  const isNew = firstOf<Omit<Issued, 'number'>>(fields);
  for await (const rows of books.slices<Omit<Issued, 'number'>>({
    select: "invoice_no, SUBSTR(COALESCE(invoice_date, ''), 1, 10) AS date",
    from: 'sales_invoices',
  })) {
    for (const row of rows.filter(isNew)) {
      // The text part is matched as short as possible, so the digits take the whole run at the
      // end: FA0010 gives FA and 10, 2025-17 gives "2025-" and 17. Fewer than two digits at the
      // end, as in A7, means no match, and the invoice is skipped. A number of digits alone has an
      // empty name.
      const [, name = '', digits] = /^(.*?)(\d{2,})$/s.exec(row.invoice_no.trim()) ?? [];
      if (!digits) continue;
      const invoice = { ...row, number: BigInt(digits) };
      const known = series.get(name);
      if (known) known.push(invoice);
      else series.set(name, [invoice]);
    }
  }
  // Done after the last slice, when the series are complete. A Map allows its current entry to be
  // deleted while it is walked.
  for (const [name, invoices] of series) if (invoices.length < SERIE_MINIMA) series.delete(name);
  return series;
}
