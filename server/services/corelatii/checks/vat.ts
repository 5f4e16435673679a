import { round2 } from '../../../utils/money.ts';
import { vatRules } from '../rules/vat.ts';
import { compareSales, type ComparedSales } from './collectedVat.ts';
import {
  escaped,
  exceeds,
  invoiceKinds,
  placeholders,
  report,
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
  const compared = await compareSales(run);
  const { invoiced, posted } = compared;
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
        listOfSales(compared),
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

function listOfSales({ worst, count }: ComparedSales): string {
  if (worst.length === 0) return '';
  const items = worst.map(({ sales, invoiced, posted, difference }) => {
    const { customer_id, invoice_date } = sales[0] ?? {};
    const named = sales.slice(0, mostNamed).map(({ invoice_no }) => invoice_no);
    const others = sales.length > mostNamed ? ` și încă ${sales.length - mostNamed}` : '';
    const isOneCustomer = sales.every((sale) => sale.customer_id === customer_id);
    return (
      escaped`<li><strong>${named.join(', ')}</strong>${others} ` +
      escaped`(client: ${isOneCustomer ? customer_id || '?' : 'mai mulți'}, data: ${invoice_date || '?'}) ` +
      `— TVA din factură: ${lei(invoiced)}, TVA contabilizat (ct. 4427/4428): ${lei(posted)}, ` +
      `diferență: <strong>${lei(difference)}</strong></li>`
    );
  });
  const listed = worst.reduce((sum, { sales }) => sum + sales.length, 0);
  if (count > listed) items.push(`<li>... și încă ${count - listed} facturi</li>`);
  return (
    '<br><strong>Facturi cu diferențe:</strong>' +
    `<ul style="margin: 4px 0; padding-left: 20px">${items.join('')}</ul>`
  );
}

/** Of the invoices that one entry posts. */
const mostNamed = 5;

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
