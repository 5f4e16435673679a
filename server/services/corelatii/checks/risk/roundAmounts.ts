/*
 * Looks for round sums among the invoices received and issued, and for the same round sum coming
 * back from one partner. One pass over the invoices serves both rules: it counts the different
 * sums of each partner for the share in SRD-001 and gathers equal round sums into groups for
 * SRD-002. Groups of three or more that don't look monthly are then looked up, first in the
 * invoice lines and journal, and each is reported with its documents. Purchases and sales are
 * handled one after the other and share no counts.
 */
import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import { inTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  counted,
  markup,
  invoiceKinds,
  isOnePartner,
  named,
  optional,
  percent,
  report,
  rulesOf,
  text,
  type InvoiceKind,
  type Run,
} from '../shared.ts';
import {
  entriesNaming,
  firstLines,
  invoiceKey,
  journalLines,
  linesNaming,
  mostEntries,
  mostLines,
  type JournalLine,
} from './entriesNaming.ts';

const round = { needs: 'documents', category: 'Analiză sume rotunde', status: 'avertisment' } as const;

/**
 * SRD-001 compares percentages, so its figures are marked as not being in lei; SRD-002 reports a
 * sum of money.
 */
export const roundAmountRules = rulesOf({
  'SRD-001': {
    finds: 'Multe sume rotunde în facturi sau plăți.',
    ...round,
    inLei: false,
    law: 'Analiză risc fiscal - Indicatori frauda',
  },
  'SRD-002': { finds: 'Aceeași sumă rotundă, repetată de multe ori.', ...round, law: 'Analiză risc fiscal' },
});

/** SRD-001 and SRD-002: real prices are seldom round, and seldom the same again and again. */
export async function verifySumeRotunde(run: Run): Promise<void> {
  await analyzeRound(run, 'purchase', 'facturi primite');
  await analyzeRound(run, 'sales', 'facturi emise');
}

/**
 * The total is the invoice's base rounded to two decimals, and positive for every invoice that
 * invoicesWithTotals lets through.
 */
interface Invoice {
  id: number;
  invoice_no: string;
  partner: string;
  date: string | null;
  total: number;
}

async function analyzeRound(run: Run, kind: InvoiceKind, many: string): Promise<void> {
  const totals = partnerSums();
  const found = { by100: 0, by1000: 0 };
  const examples: string[] = [];
  let largest: Invoice | undefined;
  // Outer key: partner and sum. Inner key: number and date, so the size of a group is its number
  // of separate invoices.
  const repeated = new Map<string, Map<string, Invoice>>();
  for await (const invoices of invoicesWithTotals(run, kind)) {
    for (const invoice of invoices) {
      const { total, partner, invoice_no } = invoice;
      // Must come before the test for roundness: the sums that are not round belong in the count
      // the share is divided by. Behind it, the share would always be 100%.
      const isNew = totals.add(partner, total);
      if (total % 100 !== 0) continue;
      if (isNew) {
        // Each sum falls into one class only: 3,000 counts as by1000, 1,200 as by100. That is why
        // the two are added up later.
        found[total % 1000 === 0 ? 'by1000' : 'by100'] += 1;
        if (total % 1000 === 0 && examples.length < 5) examples.push(markup`${invoice_no} (${total} RON)`);
        if (total > (largest?.total ?? 0)) largest = invoice;
      }
      // Sums under a partner that is no single one count for SRD-001, but equal ones prove no
      // repetition.
      if (!isOnePartner(partner)) continue;
      // The separator keeps keys apart: without it partner 12 with 300 and partner 1 with 2300
      // would both give 12300.
      const key = `${partner}\0${total}`;
      const group = repeated.get(key) ?? new Map<string, Invoice>();
      // The same invoice may stand in the file twice.
      repeated.set(key, group.set(`${invoice_no}\0${invoice.date}`, invoice));
    }
  }

  const some = found.by100 + found.by1000;
  // With no sums at all this is 0 / 0, NaN. Then some is 0 as well, so neither the finding nor the
  // all clear is reported.
  const share = round2((some / totals.count) * 100);
  const inWords =
    `${some} din ${counted(totals.count, 'sumă facturată', 'sume facturate')} (${percent(share)}) ` +
    `${some === 1 ? 'este rotundă' : 'sunt rotunde'}; sumele egale ale aceluiași partener se numără o dată.`;
  // 9 round sums of 20 make 45%, a finding. 8 of 20 are exactly 40% and pass as normal; 3 of 4 are
  // 75% but too few to conclude from.
  report(run, roundAmountRules['SRD-001'], {
    findings: some >= 5 &&
      share > 40 && {
        title: `Proporție ridicată sume rotunde în ${many}`,
        details:
          `${inWords} Multiplu de 1.000 RON: ${found.by1000}.` +
          `${optional(' Exemple: ', examples.join(', '), '.')} ` +
          'Pot fi prețuri fixe din contracte, dar și estimări în loc de sume reale: verificați documentele.',
        expected: 20,
        found: share,
        subject: largest && { kind, code: largest.invoice_no, id: largest.id },
      },
    allClear: some > 0 && {
      title: `Sume rotunde în ${many}: ${percent(share)}`,
      details: `${inWords} ${share > 40 ? 'Sunt prea puține pentru o concluzie.' : 'Proporție normală.'}`,
    },
  });
  // The monthly test comes last because it needs the invoices as a list, and it would drop a group
  // of one at any rate.
  const groups = [...repeated.values()]
    .filter(({ size }) => size >= 3)
    .map((group) => [...group.values()])
    .filter((group) => !isMonthly(group));
  if (groups.length > 0) await reportRepeated(run, kind, many, groups);
}

/** The different sums of each partner. */
function partnerSums() {
  const known = new Map<string, Set<number>>();
  const sums = {
    count: 0,
    // True only the first time a partner has this sum. Sums of 500, 500 and 700 from one partner
    // count as 2, and 500 from another makes 3.
    add(partner: string, total: number): boolean {
      let ofPartner = known.get(partner);
      if (!ofPartner) known.set(partner, (ofPartner = new Set()));
      if (ofPartner.has(total)) return false;
      ofPartner.add(total);
      sums.count += 1;
      return true;
    },
  };
  return sums;
}

/** Rents and subscriptions cost the same every month. */
function isMonthly(invoices: Invoice[]): boolean {
  // True when no two invoices share a month; the months need not follow one another. January,
  // February and March give 3 of 3, while two in January and one in February give 2 of 3 and stay
  // suspect. Invoices without a date count as one month together.
  return new Set(invoices.map(({ date }) => date?.slice(0, 7))).size === invoices.length;
}

async function* invoicesWithTotals({ books }: Run, kind: InvoiceKind): AsyncGenerator<Invoice[]> {
  const totals = await books[kind === 'purchase' ? 'purchases' : 'sales'].totals();
  for await (const invoices of books.slices<Omit<Invoice, 'total'>>({
    select: `id, invoice_no, COALESCE(${invoiceKinds[kind].partner}, '') AS partner, invoice_date AS date`,
    from: invoiceKinds[kind].invoices,
  })) {
    // An invoice without a known total becomes 0 and is dropped with the negative ones. A 0 would
    // otherwise pass as a multiple of 1,000.
    yield invoices
      .map((invoice) => ({ ...invoice, total: round2(totals.get(invoice.id)?.base ?? 0) }))
      .filter(({ total }) => total > 0);
  }
}

/** A customer who buys the same every day has a thousand. */
const mostInvoices = 50;

/** SRD-002, with what an accountant would look up: the lines of each invoice, and where it is booked. */
async function reportRepeated(run: Run, kind: InvoiceKind, many: string, groups: Invoice[][]): Promise<void> {
  // Gathered over all groups, so that the journal is searched once and not again for each group.
  const wanted = groups.flatMap((group) => group.slice(0, mostInvoices));
  const entries = await entriesNaming(run, wanted);
  // The search through single journal lines is made only if some invoice has no entry of its own.
  const areFound = wanted.every((invoice) => entries.has(invoiceKey(invoice)));
  const entryLines = areFound ? new Map<string, number[]>() : await linesNaming(run, wanted);
  const names = new Map([...(await run.books.suppliers.names()), ...(await run.books.customers.names())]);

  for (const group of groups) {
    await turnOfEventLoop();
    const shown = group.slice(0, mostInvoices);
    const lines = await firstLines<InvoiceLine>(
      run,
      shown.map(({ id }) => id),
      {
        select:
          'line.invoice_id AS own, line.id, line.account_id, line.description, line.amount, line.tax_amount AS tax',
        from: `${invoiceKinds[kind].lines} AS line`,
        key: 'line.invoice_id',
      },
    );
    const inEntries = await postingsOf(run, shown, entries, 'line.tranzactie_id');
    const onLines = await postingsOf(run, shown, entryLines, 'line.id');
    // The cast holds because a group has at least three invoices, and the grouping key makes
    // partner and sum the same in all of them.
    const [{ partner, total }] = group as [Invoice, ...Invoice[]];
    const details = [
      markup`${counted(group.length, 'factură', many)} ${kind === 'purchase' ? 'de la' : 'către'} ${named(names.get(partner), partner)} cu ` +
        markup`exact aceeași sumă rotundă de ${total} RON. Sunt livrări sau prestări separate, sau aceeași factură ` +
        'înregistrată de mai multe ori?',
    ];
    for (const invoice of shown) {
      // Whole entries are preferred; lines that merely name the invoice stand in where no entry
      // was found.
      const postings = entries.has(invoiceKey(invoice)) ? inEntries(invoice) : onLines(invoice);
      details.push(
        '',
        markup`📄 Factura ${invoice.invoice_no} din ${invoice.date || '?'} — Total: ${total} RON`,
        ...listed('Conturi facturare:', linesInWords(lines.get(invoice.id) ?? [], lineInWords)),
        ...listed('Note contabile (GLE):', postings),
      );
    }
    // A group of 1,000 invoices shows 50 and says that 950 more exist.
    if (group.length > shown.length)
      details.push('', `… și încă ${counted(group.length - shown.length, 'factură', 'facturi')}`);
    report(run, roundAmountRules['SRD-002'], {
      findings: {
        title: text`Sumă identică rotundă repetată: ${total} RON`,
        details: details.join('\n'),
        found: total,
        subject: { kind: kind === 'purchase' ? 'supplier' : 'customer', code: partner },
      },
    });
  }
}

/** Tells what the journal has of an invoice: all lines of the entries that were found, or the found lines alone. */
async function postingsOf(
  run: Run,
  invoices: Invoice[],
  found: Map<string, number[]>,
  key: 'line.tranzactie_id' | 'line.id',
): Promise<(invoice: Invoice) => string[]> {
  // Used both to load and to tell, so that every id asked for later is among those loaded.
  const idsOf = (invoice: Invoice) => (found.get(invoiceKey(invoice)) ?? []).slice(0, mostEntries);
  // Each entry is put in words once by its id, however many invoices point to it.
  const words = new Map<number, string[]>();
  // All of them may name the same entry.
  await inTurns(await journalLines(run, [...new Set(invoices.flatMap(idsOf))], key), ([id, lines]) => {
    words.set(id, linesInWords(lines, entryInWords));
  });
  return (invoice) => {
    const hasMore = (found.get(invoiceKey(invoice)) ?? []).length > mostEntries;
    return [...idsOf(invoice).flatMap((id) => words.get(id) ?? []), ...(hasMore ? [andOthers] : [])];
  };
}

function listed(title: string, items: string[]): string[] {
  // No items, no heading: an invoice without postings gets no empty section.
  return items.length > 0 ? [`   ${title}`, ...items.map((item) => `     ${item}`)] : [];
}

interface InvoiceLine {
  account_id: string | null;
  description: string | null;
  amount: number;
  tax: number | null;
}

function linesInWords<Line>(lines: Line[], inWords: (line: Line) => string): string[] {
  // Cut before wording, so a very long entry costs no more than a short one.
  const words = lines.slice(0, mostLines).map(inWords);
  return lines.length > mostLines ? [...words, andOthers] : words;
}

const andOthers = '… și altele';

function lineInWords({ account_id, amount, tax, description }: InvoiceLine): string {
  // Neither a missing tax nor one of 0 is mentioned.
  const vat = tax ? markup` (TVA: ${tax})` : '';
  return markup`${account_id}: ${amount} RON` + vat + after(description);
}

function entryInWords({ account_id, debit, credit, date, description }: JournalLine): string {
  const amount = debit > 0 ? markup`D: ${debit}` : markup`C: ${credit}`;
  return markup`${account_id} ` + amount + markup` (${date})` + after(description);
}

function after(description: string | null): string {
  return markup`${optional(' — ', description?.slice(0, 50))}`;
}
