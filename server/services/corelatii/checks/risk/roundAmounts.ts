import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import { round2 } from '../../../../utils/money.ts';
import { riskRules } from '../../rules/risk.ts';
import {
  escaped,
  groupedBy,
  invoiceKinds,
  isOnePartner,
  optional,
  placeholders,
  report,
  type InvoiceKind,
  type Run,
} from '../shared.ts';
import { entriesNaming, invoiceKey, linesOfEntries, mostEntries, type JournalLine } from './entriesNaming.ts';

/** SRD-001 and SRD-002: real prices are seldom round, and seldom the same again and again. */
export async function verifySumeRotunde(run: Run): Promise<void> {
  await analyzeRound(run, 'purchase', 'facturi primite');
  await analyzeRound(run, 'sales', 'facturi emise');
}

interface Invoice {
  id: number;
  invoice_no: string;
  partner: string;
  date: string | null;
  total: number;
}

async function analyzeRound(run: Run, kind: InvoiceKind, many: string): Promise<void> {
  let [count, by100, by1000] = [0, 0, 0];
  const examples: string[] = [];
  const repeated = new Map<string, Map<string, Invoice>>();
  for await (const invoices of invoicesWithTotals(run, kind)) {
    count += invoices.length;
    for (const invoice of invoices) {
      const { total, partner, invoice_no } = invoice;
      if (total % 100 !== 0) continue;
      if (total % 1000 !== 0) by100 += 1;
      else {
        by1000 += 1;
        if (examples.length < 5) examples.push(escaped`${invoice_no} (${total} RON)`);
      }
      if (!isOnePartner(partner)) continue;
      const key = `${partner}\0${total}`;
      const group = repeated.get(key) ?? new Map<string, Invoice>();
      // The same invoice may stand in the file twice.
      repeated.set(key, group.set(`${invoice_no}\0${invoice.date}`, invoice));
    }
  }

  const found = by100 + by1000;
  const share = round2((found / count) * 100);
  const inWords = escaped`${found} din ${count} facturi (${share}%) au sume`;
  report(run, riskRules['SRD-001'], {
    findings: found >= 5 &&
      share > 40 && {
        title: `Proporție ridicată sume rotunde în ${many}`,
        details:
          `${inWords} perfect rotunde. Din care ${by1000} multiplu de 1.000 RON. Exemple: ${examples.join(', ')}. ` +
          'Poate indica facturi fictive sau estimări în loc de sume reale.',
        expected: 20,
        found: share,
      },
    allClear: found > 0 && {
      title: `Sume rotunde în ${many}: ${share}%`,
      details: `${inWords} rotunde. Proporție normală.`,
    },
  });
  const groups = [...repeated.values()]
    .filter(({ size }) => size >= 3)
    .map((group) => [...group.values()])
    .filter((group) => !isMonthly(group));
  if (groups.length > 0) await reportRepeated(run, kind, many, groups);
}

/** Rents and subscriptions cost the same every month. */
function isMonthly(invoices: Invoice[]): boolean {
  return new Set(invoices.map(({ date }) => date?.slice(0, 7))).size === invoices.length;
}

async function* invoicesWithTotals({ books }: Run, kind: InvoiceKind): AsyncGenerator<Invoice[]> {
  const totals = await books[kind === 'purchase' ? 'purchases' : 'sales'].totals();
  for await (const invoices of books.slices<Omit<Invoice, 'total'>>({
    select: `id, invoice_no, COALESCE(${invoiceKinds[kind].partner}, '') AS partner, invoice_date AS date`,
    from: invoiceKinds[kind].invoices,
  })) {
    yield invoices
      .map((invoice) => ({ ...invoice, total: round2(totals.get(invoice.id)?.amount ?? 0) }))
      .filter(({ total }) => total > 0);
  }
}

/** A customer who buys the same every day has a thousand. */
const mostInvoices = 50;

/** SRD-002, with what an accountant would look up: the lines of each invoice, and where it is booked. */
async function reportRepeated(run: Run, kind: InvoiceKind, many: string, groups: Invoice[][]): Promise<void> {
  const booked = await entriesNaming(
    run,
    groups.flatMap((group) => group.slice(0, mostInvoices)),
  );
  const names = new Map([...(await run.books.suppliers.names()), ...(await run.books.customers.names())]);
  const partnerLabel = (id: string) => (names.has(id) ? `${names.get(id)} (${id})` : id);

  for (const group of groups) {
    await turnOfEventLoop();
    const shown = group.slice(0, mostInvoices);
    const lines = await linesOf(run, kind, shown);
    const entriesOf = (invoice: Invoice) => (booked.get(invoiceKey(invoice)) ?? []).slice(0, mostEntries);
    const entries = await linesOfEntries(run, [...new Set(shown.flatMap(entriesOf))]);
    const [{ partner, total }] = group as [Invoice, ...Invoice[]];
    const details = [
      escaped`${group.length} ${many} de la partenerul ${partnerLabel(partner)} cu exact aceeași sumă rotundă ` +
        escaped`de ${total} RON. Posibil facturi fictive sau scheme de fraudă.`,
    ];
    for (const invoice of shown) {
      const postings = entriesOf(invoice).flatMap((id) => entries.get(id) ?? []);
      const isCut = (booked.get(invoiceKey(invoice)) ?? []).length > mostEntries;
      details.push(
        '',
        escaped`📄 Factura ${invoice.invoice_no} din ${invoice.date || '?'} — Total: ${total} RON`,
        ...listed('Conturi facturare:', (lines.get(invoice.id) ?? []).map(lineInWords)),
        ...listed('Note contabile (GLE):', [
          ...postings.map(entryInWords),
          ...(isCut ? ['… și altele'] : []),
        ]),
      );
    }
    if (group.length > shown.length) details.push('', `… și încă ${group.length - shown.length} facturi`);
    report(run, riskRules['SRD-002'], {
      findings: {
        title: `Sumă identică rotundă repetată: ${total} RON`,
        details: details.join('\n'),
        found: total,
        subject: { kind: kind === 'purchase' ? 'supplier' : 'customer', code: partner },
      },
    });
  }
}

function listed(title: string, items: string[]): string[] {
  return items.length > 0 ? [`   ${title}`, ...items.map((item) => `     ${item}`)] : [];
}

interface InvoiceLine {
  invoice_id: number;
  account_id: string | null;
  description: string | null;
  amount: number;
  tax: number | null;
}

async function linesOf(
  { db }: Run,
  kind: InvoiceKind,
  invoices: Invoice[],
): Promise<Map<number, InvoiceLine[]>> {
  const lines = await db.all<InvoiceLine>(
    `SELECT invoice_id, account_id, description, amount, tax_amount AS tax FROM ${invoiceKinds[kind].lines}
     WHERE invoice_id IN (${placeholders(invoices)}) ORDER BY invoice_id, account_id, id`,
    invoices.map(({ id }) => id),
  );
  return groupedBy(lines, ({ invoice_id }) => invoice_id);
}

function lineInWords({ account_id, amount, tax, description }: InvoiceLine): string {
  const vat = tax ? escaped` (TVA: ${round2(tax)})` : '';
  return escaped`${account_id}: ${round2(amount)} RON` + vat + text(description);
}

function entryInWords({ account_id, debit, credit, date, description }: JournalLine): string {
  const amount = debit > 0 ? escaped`D: ${round2(debit)}` : escaped`C: ${round2(credit)}`;
  return escaped`${account_id} ` + amount + escaped` (${date})` + text(description);
}

function text(description: string | null): string {
  return escaped`${optional(' — ', description?.slice(0, 50))}`;
}
