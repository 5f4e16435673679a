import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { round2 } from '../../../utils/money.ts';
import { vatRules } from '../rules/vat.ts';
import {
  escaped,
  exceeds,
  invoiceKinds,
  placeholders,
  prefixCondition,
  report,
  slicesOf,
  startsWithAny,
  totalTurnover,
  type SliceQuery,
  type Run,
} from './shared.ts';

export async function verifyTVA(run: Run): Promise<void> {
  await verifyCollectedVat(run);
  await verifyRates(run);
}

/** TVA-002: the VAT of the sales invoices is posted on the accounts of collected VAT. */
async function verifyCollectedVat(run: Run): Promise<void> {
  const { invoiced, posted, count, worst } = await compareSales(run);
  // Credit notes that cancel the sales leave noise in the sums.
  const isSold = round2(invoiced) > 0;
  if (!isSold && round2(posted) <= 0) return;
  const difference = Math.abs(invoiced - posted);
  const share = isSold ? round2((difference / invoiced) * 100) : 0;
  const totals = { expected: invoiced, found: posted };
  report(run, vatRules['TVA-002'], {
    findings: exceeds(difference, run.tolerance) && {
      details:
        `TVA total din facturi emise (vânzări): ${lei(invoiced)}. TVA contabilizat pe ct. 4427/4428 ` +
        `(înregistrare inițială): ${lei(posted)}. Diferența: ${lei(difference)} (${share}%).` +
        listOfSales(worst, count),
      ...totals,
    },
    allClear: {
      details:
        `TVA total din facturi emise (vânzări): ${lei(invoiced)} concordă cu TVA contabilizat pe ` +
        `ct. 4427/4428: ${lei(posted)}. Diferența de ${lei(difference)} este în limita toleranței.`,
      ...totals,
    },
  });
}

function listOfSales(worst: ComparedSale[], count: number): string {
  if (worst.length === 0) return '';
  const items = worst.map(
    ({ invoice_no, customer_id, invoice_date, invoiced, posted, difference }) =>
      escaped`<li><strong>${invoice_no}</strong> (client: ${customer_id || '?'}, data: ${invoice_date || '?'}) ` +
      `— TVA din factură: ${lei(invoiced)}, TVA contabilizat (ct. 4427/4428): ${lei(posted)}, ` +
      `diferență: <strong>${lei(difference)}</strong></li>`,
  );
  if (count > worst.length) items.push(`<li>... și încă ${count - worst.length} facturi</li>`);
  return (
    '<br><strong>Facturi cu diferențe:</strong>' +
    `<ul style="margin: 4px 0; padding-left: 20px">${items.join('')}</ul>`
  );
}

/** TVA-003: the VAT rates of the tax table are Romanian ones. */
async function verifyRates(run: Run): Promise<void> {
  const unusual = (await vatRates(run)).filter((rate) => !isRomanian(rate));
  const codes = new Set(unusual.flatMap(({ code }) => code || []));
  const usesOf = await usesOfCodes(run, [...codes]);
  const rates = unusual.map(({ percentage, code, description }) => {
    const quoted = description ? escaped` "${description}"` : '';
    const uses = usesOf.get(code ?? '')?.join('; ');
    return escaped`${percentage}% (TaxCode=${code || '?'}` + `${quoted})${uses ? `: ${uses}` : ''}`;
  });
  report(run, vatRules['TVA-003'], {
    findings: rates.length > 0 && { details: `Cote nestandard: ${rates.join(' | ')}` },
    allClear: { details: 'Toate cotele TVA sunt standard (0%, 5%, 9%, 11%, 19%, 21%)' },
  });
}

/** TVA-004: the VAT that was due when the period began is paid during it. */
export async function verifyTVANeplatit(run: Run): Promise<void> {
  const { books } = run;
  const isDue = (accountId: string) => accountId.startsWith('4423');
  const due = (await books.chartOfAccounts())
    .filter(({ account_id }) => isDue(account_id))
    .reduce((sum, { sic }) => sum + sic, 0);
  const { debit: paid } = totalTurnover(await books.turnover.byAccount(), isDue);
  const rest = round2(due - paid);
  report(run, vatRules['TVA-004'], {
    findings: due > 0 &&
      rest > 100 && {
        title: `TVA de plată restant: ${lei(rest)}`,
        details:
          escaped`Sold inițial TVA de plată (4423): ${round2(due)}, plătit în lună: ${round2(paid)}, ` +
          escaped`restant: ${rest}. Asigurați-vă că plătiți la timp pentru a evita executarea silită.`,
        expected: 0,
        found: rest,
      },
  });
}

function lei(amount: number): string {
  return `${round2(amount)} RON`;
}

interface Sale {
  id: number;
  invoice_no: string;
  customer_id: string | null;
  invoice_date: string | null;
  transaction_id: string | null;
}

/** The VAT of an invoice's lines, and that of its journal entry. */
interface ComparedSale extends Sale {
  invoiced: number;
  posted: number;
  difference: number;
}

const collectedVat = prefixCondition('account_id', ['4427', '4428']);

/** The totals over all sales invoices, how many differ, and the ten worst of these. */
async function compareSales(run: Run) {
  const { tolerance, books } = run;
  // A credit note's VAT is negative, however the file writes it.
  const invoicedVat = await sumsOf<number>(run, {
    select: `invoice_id AS document,
      SUM(CASE WHEN amount < 0 THEN -ABS(tax_amount) ELSE tax_amount END) AS vat`,
    from: 'sales_invoice_lines',
    where: "tax_type = '300'",
    groupBy: 'invoice_id',
  });
  const postedVat = await sumsOf<string | null>(run, {
    select: 'transaction_id AS document, SUM(credit_amount - debit_amount) AS vat',
    from: 'transaction_lines',
    where: `${collectedVat} AND transaction_id <> ''`,
    groupBy: 'transaction_id',
  });
  const compared = { invoiced: 0, posted: 0, count: 0, worst: [] as ComparedSale[] };
  for (const vat of invoicedVat.values()) compared.invoiced += vat;
  const compare = (sale: Sale, posted = 0) => {
    compared.posted += posted;
    const invoiced = invoicedVat.get(sale.id);
    if (invoiced === undefined || !exceeds(invoiced - posted, tolerance)) return;
    compared.count += 1;
    compared.worst.push({ ...sale, invoiced, posted, difference: round2(Math.abs(invoiced - posted)) });
    if (compared.worst.length === 1000) compared.worst = tenWorst(compared.worst);
  };

  const doubtful: Sale[] = [];
  for await (const sales of books.slices<Sale>({
    select: 'id, invoice_no, customer_id, invoice_date, transaction_id',
    from: 'sales_invoices',
  })) {
    for (const sale of sales) {
      const posted = postedVat.get(sale.transaction_id);
      const isOff = posted !== undefined && exceeds((invoicedVat.get(sale.id) ?? 0) - posted, tolerance);
      if (isOff) doubtful.push(sale);
      else compare(sale, posted);
    }
  }
  const ownVat = await vatOfOwnEntries(run, doubtful);
  for (const sale of doubtful) compare(sale, ownVat.get(keyOf(sale)) ?? postedVat.get(sale.transaction_id));
  return { ...compared, worst: tenWorst(compared.worst) };
}

function tenWorst(sales: ComparedSale[]): ComparedSale[] {
  return sales.sort((a, b) => b.difference - a.difference || a.id - b.id).slice(0, 10);
}

async function sumsOf<Document>({ books }: Run, query: SliceQuery) {
  const sums = new Map<Document, number>();
  for await (const rows of books.slices<{ document: Document; vat: number }>(query)) {
    for (const { document, vat } of rows) sums.set(document, (sums.get(document) ?? 0) + vat);
  }
  return sums;
}

/**
 * An invoice names its journal entry by id alone, and other entries have the same id: those of other
 * journals, or all of a program that numbers none. Where some name the invoice's customer, only they are
 * the invoice's; their VAT is told by `keyOf`.
 */
async function vatOfOwnEntries({ db, importId }: Run, sales: Sale[]): Promise<Map<string, number>> {
  const own = new Map<string, number>();
  const ids = new Set(sales.map(({ transaction_id }) => transaction_id));
  for (const part of slicesOf([...ids], 500)) {
    // Grouped by the bare column, SQLite walks an index of all lines instead of looking the ids up.
    const sums = await db.all<EntryVat>(
      `SELECT tranzactie_id + 0 AS entry, transaction_id, customer_id,
         SUM(CASE WHEN ${collectedVat} THEN credit_amount - debit_amount ELSE 0 END) AS vat
       FROM transaction_lines WHERE import_id = ? AND transaction_id IN (${placeholders(part)})
       GROUP BY tranzactie_id + 0, transaction_id, customer_id`,
      [importId, ...part],
    );
    const vatOf = new Map<number, number>();
    for (const { entry, vat } of sums) vatOf.set(entry, (vatOf.get(entry) ?? 0) + vat);
    for (const sum of sums) own.set(keyOf(sum), (own.get(keyOf(sum)) ?? 0) + (vatOf.get(sum.entry) ?? 0));
    await turnOfEventLoop();
  }
  return own;
}

/** What the lines of one customer in a journal entry post, mostly nothing: the VAT has lines of its own. */
interface EntryVat {
  entry: number;
  transaction_id: string;
  customer_id: string | null;
  vat: number;
}

function keyOf({ customer_id, transaction_id }: Pick<Sale, 'customer_id' | 'transaction_id'>): string {
  return JSON.stringify([customer_id, transaction_id]);
}

interface VatRate {
  percentage: number;
  code: string | null;
  description: string | null;
}

async function vatRates({ db, importId }: Run): Promise<VatRate[]> {
  return db.all<VatRate>(
    `SELECT tax_percentage AS percentage, tax_code AS code, tax_code_description AS description
     FROM tax_table WHERE import_id = ? AND tax_type = '300'
     GROUP BY tax_percentage, tax_code, tax_code_description ORDER BY MIN(id)`,
    [importId],
  );
}

function isRomanian({ percentage, code, description }: VatRate): boolean {
  if ([0, 5, 9, 11, 19, 21].includes(percentage)) return true;
  // Farmers under the special scheme are compensated with 8%.
  return percentage === 8 && (startsWithAny(code, ['3083']) || /agricultor/i.test(description ?? ''));
}

/** Where each tax code is used, as HTML: ten invoices of each kind at most, else five journal lines. */
async function usesOfCodes(run: Run, codes: string[]): Promise<Map<string, string[]>> {
  const uses = new Map<string, string[]>();
  for (const { lines, ofLine, partner, words } of [invoiceKinds.purchase, invoiceKinds.sales]) {
    const found = await examples<InvoiceUse>(run, codes, 10, {
      select: `line.tax_code AS code, line.invoice_no, invoice.invoice_date, invoice.${partner} AS partner_id`,
      from: lines,
      join: ofLine,
      textOf: ({ invoice_no, invoice_date, partner_id }) =>
        escaped`Fact.${words.invoice} ${invoice_no} din ${invoice_date || '?'} ` +
        escaped`(${words.partner} ${partner_id || '?'})`,
    });
    for (const [code, texts] of found) uses.set(code, [...(uses.get(code) ?? []), ...texts]);
  }
  const notInvoiced = codes.filter((code) => !uses.has(code));
  const entries = await examples<JournalUse>(run, notInvoiced, 5, {
    select: 'tax_code AS code, transaction_id, account_id',
    from: 'transaction_lines',
    textOf: ({ transaction_id, account_id }) => escaped`Tranzacție ${transaction_id} cont ${account_id}`,
  });
  for (const [code, texts] of entries) uses.set(code, [...texts]);
  return uses;
}

interface InvoiceUse {
  code: string;
  invoice_no: string;
  invoice_date: string | null;
  partner_id: string | null;
}

interface JournalUse {
  code: string;
  transaction_id: string;
  account_id: string;
}

/** The first different texts for each code that has some. */
async function examples<Line extends { code: string }>(
  { books }: Run,
  codes: string[],
  most: number,
  { textOf, ...query }: SliceQuery & { textOf: (line: Line) => string },
): Promise<Map<string, Set<string>>> {
  const found = new Map<string, Set<string>>();
  if (codes.length === 0) return found;
  const where = `line.tax_code IN (${placeholders(codes)})`;
  for await (const lines of books.slices<Line>({ ...query, where, parameters: codes })) {
    for (const line of lines) {
      const texts = found.get(line.code) ?? new Set();
      if (texts.size < most) found.set(line.code, texts.add(textOf(line)));
    }
    if (found.size === codes.length && [...found.values()].every(({ size }) => size === most)) break;
  }
  return found;
}
