/*
 * Checks the VAT of a company's books and reports what it finds under the rules in vatRules.
 * verifyTVA first compares the VAT on sales invoices with what the journal posted, then looks at
 * the rates: those of the tax table that are not Romanian, codes listed at 0% by mistake, and new
 * sales at a rate that has ended. verifyTVANeplatit works apart from it and compares the opening
 * VAT debt with what was paid. The checks share no state but the Run they are given. Large tables
 * are read in slices, and texts are put together as HTML, with values from the books passed
 * through markup on the way.
 */
import { addDays } from '../../../../contract/calendar.ts';
import { vatRates, vatRatesSince } from '../../../data/legalLimits.ts';
import {
  foreignVatCodes,
  newSaleCodes,
  receiptCodes,
  taxCodes,
  type TaxCode,
} from '../../../data/taxCodes.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import { compareSales, type ComparedSales } from './collectedVat.ts';
import { periodOf } from './figures.ts';
import { latestRates, lawfulRates, ratesOfOldInvoices } from './vatRateTexts.ts';
import {
  counted,
  exceeds,
  firstInWords,
  firstOf,
  groupedBy,
  invoiceKinds,
  markup,
  percent,
  placeholders,
  prefixCondition,
  report,
  rulesOf,
  startsWithAny,
  text,
  totalTurnover,
  type Notice,
  type SliceQuery,
  type Run,
  soldLines,
} from './shared.ts';

const collectedVat = 'Cod Fiscal art.297-300';

/**
 * The fixed part of the findings. What a check passes to report completes it or takes its place:
 * TVA-004 has no title here because its title contains the amount, and TVA-002 and TVA-003 get
 * another title in special cases. TVA-004 also has no allClear, so nothing is reported when the
 * debt is paid.
 */
export const vatRules = rulesOf({
  'TVA-002': {
    finds: 'TVA colectată din facturi diferă de cea din contul de TVA colectată.',
    needs: 'all sections',
    category: 'TVA',
    title: 'TVA colectat facturi ≠ Cont TVA colectat',
    status: 'avertisment',
    law: collectedVat,
    allClear: { title: 'TVA colectat facturi = Cont TVA colectat', law: collectedVat },
    tips: [
      'Deschideți facturile din listă și comparați TVA de pe factură cu linia <code>4427</code> (sau <code>4428</code>, la TVA la încasare) din nota lor contabilă.',
      'Cu TVA contabilizat 0, căutați întâi în nota facturii: TVA-ul poate sta pe alt cont, de pildă direct pe <code>4423</code>.',
      'Dacă factura nu are notă sau poartă alt <code>TransactionID</code> decât nota ei, refaceți legătura dintre ele.',
      'La stornări, verificați că TVA apare în notă cu minus pe creditul contului <code>4427</code> sau cu plus pe debitul lui.',
    ],
  },
  'TVA-003': {
    finds: 'Facturi cu cote de TVA care nu există în lege sau nu mai sunt în vigoare.',
    needs: 'documents',
    category: 'TVA',
    title: 'Cote TVA nestandard detectate',
    status: 'avertisment',
    law: `Cod Fiscal art.291 - Cotele de TVA (cote valide RO: ${lawfulRates()})`,
    allClear: { title: 'Cotele TVA folosite există în lege', law: 'Cod Fiscal art.291' },
    tips: [
      `${latestRates()} Verificați cota din <strong>nomenclatorul de taxe</strong> al programului.`,
      `O cotă veche (${ratesOfOldInvoices()}) se folosește numai la regularizarea facturilor de atunci: dacă nu aveți astfel de regularizări, înlocuiți codul de taxă în facturile semnalate.`,
      'TVA facturat de un furnizor din alt stat, cu cota acelui stat, nu este TVA românesc: înregistrați factura la valoarea totală, fără <code>4426</code>.',
    ],
  },
  'TVA-004': {
    finds: 'TVA de plată din perioada precedentă, rămasă neachitată.',
    needs: 'whole ledger',
    category: 'TVA',
    status: 'avertisment',
    law: 'Cod Fiscal - Obligații de plată TVA',
    tips: [
      'Căutați în <strong>extrasul de cont</strong> plata TVA pentru perioada precedentă (<code>4423 = 5121</code>); termenul este data de 25 a lunii următoare perioadei fiscale.',
      'Dacă datoria s-a stins prin compensare cu TVA de recuperat, verificați că există nota <code>4423 = 4424</code>.',
      'Comparați soldul contului <code>4423</code> cu <strong>fișa pe plătitor</strong> din SPV: pentru restanță curg dobânzi și penalități.',
    ],
  },
});

/**
 * The two parts run one after the other, so the row of TVA-002 is reported before that of TVA-003.
 */
export async function verifyTVA(run: Run): Promise<void> {
  await verifyCollectedVat(run);
  await verifyRates(run);
}

/** TVA-002: the VAT of the sales invoices is posted on the accounts of collected VAT. */
async function verifyCollectedVat(run: Run): Promise<void> {
  const compared = await compareSales(run);
  const { invoiced, posted } = compared;
  // The finding points to the first invoice of the entry with the largest difference. There may be
  // none, even if the totals differ.
  const worst = compared.worst[0]?.sales[0];
  // Credit notes that cancel the sales leave noise in the sums.
  const isSold = round2(invoiced) > 0;
  // Without sales VAT on either side there is nothing to compare, and neither a finding nor an
  // all-clear is reported. VAT that is posted with nothing invoiced goes on, since that is a
  // difference.
  if (!isSold && round2(posted) <= 0) return;
  // This has to come before the comparison: with zero tax on all invoices, the whole posted sum
  // would show up as a difference. No totals are passed, so the finding has no expected or found
  // amount.
  if (await run.books.sales.lackVat()) {
    report(run, vatRules['TVA-002'], {
      findings: {
        title: 'Facturile emise nu arată TVA',
        details:
          '<code>TaxAmount</code> este 0 pe toate facturile emise, iar notele lor au TVA contabilizat pe ct. 4427/4428 ' +
          `(înregistrare inițială): ${lei(posted)}. Fișierul nu spune deci dacă cele două concordă. Exportați-l din nou, ` +
          'cu valoarea taxei pe fiecare linie.',
      },
    });
    return;
  }
  // The direction doesn't matter, too much posted is reported like too little. The share is taken
  // of the invoiced VAT, 10 of 1900 being 0,53%, and is set to 0 if nothing is sold, to avoid
  // dividing by zero or by rounding noise.
  const difference = Math.abs(invoiced - posted);
  const share = isSold ? round2((difference / invoiced) * 100) : 0;
  const totals = { expected: invoiced, found: posted };
  // Within the tolerance, findings is false and the all-clear text is used. Both carry the same
  // totals, so the row shows the two sums either way.
  report(run, vatRules['TVA-002'], {
    findings: exceeds(difference, run.tolerance) && {
      details:
        `TVA total din facturi emise (vânzări): ${lei(invoiced)}. TVA contabilizat pe ct. 4427/4428 ` +
        `(înregistrare inițială): ${lei(posted)}. Diferența: ${lei(difference)} (${percent(share)}).` +
        listOfSales(compared, await run.books.customers.names()),
      ...totals,
      subject: worst && { kind: 'sales', code: worst.invoice_no, id: worst.id },
    },
    allClear: {
      details:
        `TVA total din facturi emise (vânzări): ${lei(invoiced)} concordă cu TVA contabilizat pe ` +
        `ct. 4427/4428: ${lei(posted)}. Diferența de ${lei(difference)} este în limita toleranței.`,
      ...totals,
    },
  });
}

/**
 * One item stands for one journal entry, which may post several invoices. Its amounts are those of
 * the entry as a whole, so the invoices behind it share one difference.
 */
function listOfSales({ worst, count }: ComparedSales, customers: Map<string, string>): string {
  // The totals can differ without a single invoice to blame; the finding then ends after the sums.
  if (worst.length === 0) return '';
  const items = worst.map(({ sales, invoiced, posted, difference }) => {
    const { customer_id, invoice_date } = sales[0] ?? {};
    const numbers = sales.slice(0, mostNamed).map(({ invoice_no }) => invoice_no);
    // With seven invoices in an entry, five numbers are shown and 2 are counted.
    const others = sales.length > mostNamed ? ` și încă ${sales.length - mostNamed}` : '';
    // A customer is named only if all invoices of the entry have the same one. Its id stands in
    // when the name is unknown, and a question mark when there is no id either.
    const isOneCustomer = sales.every((sale) => sale.customer_id === customer_id);
    const customer = customers.get(customer_id ?? '') ?? (customer_id || '?');
    return (
      markup`<li><strong>${numbers.join(', ')}</strong>${others} ` +
      markup`(client: ${isOneCustomer ? customer : 'mai mulți'}, data: ${invoice_date || '?'}) ` +
      `— TVA din factură: ${lei(invoiced)}, TVA contabilizat (ct. 4427/4428): ${lei(posted)}, ` +
      `diferență: <strong>${lei(difference)}</strong></li>`
    );
  });
  // The count is of invoices, not of entries, so the invoices behind the listed items are added up
  // before subtracting: 14 that differ less 10 listed leave 4.
  const listed = worst.reduce((sum, { sales }) => sum + sales.length, 0);
  if (count > listed) items.push(`<li>... și încă ${counted(count - listed, 'factură', 'facturi')}</li>`);
  return (
    '<br><strong>Facturi cu diferențe:</strong>' +
    `<ul style="margin: 4px 0; padding-left: 20px">${items.join('')}</ul>`
  );
}

/** Of the invoices that one entry posts. */
const mostNamed = 5;

/** TVA-003: the VAT rates of the tax table are Romanian ones, and new sales have those of their day. */
async function verifyRates(run: Run): Promise<void> {
  // A rate goes through two sieves. First those that isRomanian accepts drop out. Of the rest, a
  // code that stands in taxCodes with the very same percentage is reported only if something uses
  // it, while others are reported even when unused.
  const listed = await listedRates(run);
  const doubtful = listed.filter((rate) => !isRomanian(rate));
  // Many programs list all codes of the authority, those for corrections of years with other rates too.
  const isOfficial = ({ code, percentage }: VatRate) => taxCodes.get(code ?? '')?.rate === percentage;
  // All official codes are looked up, because their use decides whether they are reported. For the
  // others the use is mere detail, so the first 200 are enough: the order of the table is kept and
  // no more than 200 are put into words, so a rate that gets printed has been looked up.
  const looked = [
    ...doubtful.filter(isOfficial),
    ...doubtful.filter((rate) => !isOfficial(rate)).slice(0, mostRates),
  ];
  // Empty codes are dropped and repeated ones merged. The merging matters to examples, which stops
  // early by comparing the number of codes found with the number asked for.
  const usesOf = await usesOfCodes(run, [...new Set(looked.flatMap(({ code }) => code || []))]);
  const unusual = doubtful.filter((rate) => !isOfficial(rate) || usesOf.has(rate.code ?? ''));
  // The description and the uses are HTML already when they get here, so they are joined outside
  // markup; otherwise they would be escaped twice. The result reads like 19,5% (TaxCode=310399):
  // followed by the uses.
  const inWords = ({ percentage, code, description }: VatRate) => {
    const quoted = description ? markup` "${description}"` : '';
    const uses = usesOf.get(code ?? '')?.join('; ');
    return markup`${percent(percentage)} (TaxCode=${code || '?'}` + `${quoted})${uses ? `: ${uses}` : ''}`;
  };
  const ended = await salesAtEndedRates(run);
  const untaxed = await codesListedWithoutRate(run, listed);
  // Up to three findings, independent of each other. The all-clear is meant for the case that the
  // list stays empty.
  report(run, vatRules['TVA-003'], {
    findings: [
      ...(unusual.length > 0
        ? [{ details: `Cote nestandard: ${firstInWords(unusual, inWords, mostRates).join(' | ')}` }]
        : []),
      ...(untaxed.length > 0
        ? [
            {
              title: 'Coduri de TVA cu cota 0% în tabelul de taxe',
              details:
                markup`Tabelul de taxe al fișierului are cota 0% la coduri care au altă cotă în nomenclatorul ANAF: ` +
                `${untaxed.map(({ code, rate }) => markup`${code} (${percent(rate)})`).join(', ')}. D394 se face cu cota ` +
                'din nomenclator. Corectați cota în program și exportați fișierul din nou.',
            },
          ]
        : []),
      ...(ended ? [ended] : []),
    ],
    allClear: {
      details: `Cotele TVA folosite sunt standard (${lawfulRates()}), iar vânzările noi au cotele în vigoare`,
    },
  });
}

/** A tax table may list a million, and each comes with the invoices that have it. */
const mostRates = 200;

/** Those that invoices have: many programs list all codes of the authority. */
async function codesListedWithoutRate(
  run: Run,
  listed: VatRate[],
): Promise<{ code: string; rate: number }[]> {
  // Codes that the table gives at 0% in all their rows although taxCodes has a higher rate, such
  // as 310309 with 19%. One row with another percentage is enough to leave a code out, and codes
  // unknown to taxCodes count as 0 and drop out too. isRomanian lets 0% pass, so verifyRates
  // wouldn't notice them otherwise.
  const silent = new Map<string, number>();
  for (const [code, rates] of groupedBy(listed, ({ code }) => code ?? '')) {
    const rate = taxCodes.get(code)?.rate ?? 0;
    if (rate > 0 && rates.every(({ percentage }) => percentage === 0)) silent.set(code, rate);
  }
  const used = new Set<string>();
  // If no code is silent, the loop has nothing to go through, which also avoids a query with an
  // empty IN list.
  for (const { slices } of silent.size > 0 ? [run.books.sales, run.books.purchases] : []) {
    for await (const rows of slices<{ code: string }>({
      select: 'DISTINCT line.tax_code AS code',
      where: `line.tax_code IN (${placeholders([...silent])})`,
      parameters: [...silent.keys()],
      groupBy: 'line.tax_code',
    })) {
      for (const { code } of rows) used.add(code);
    }
  }
  // Going back to the map keeps the order of the tax table and names a code once, even if both
  // sales and purchases have it.
  return [...silent].flatMap(([code, rate]) => (used.has(code) ? { code, rate } : []));
}

/**
 * Those of these codes whose rate had ended by a day and not come back, the last day of it, and the first on which no new
 * sale may have it.
 */
const endedBy = (day: string, codes: readonly TaxCode[]): EndedCode[] =>
  codes.flatMap(({ code, rate }) => {
    // Takes the last period of this rate that began by the given day, so a rate that ended and
    // came back is judged by its newest period. This relies on vatRates being in order of time. A
    // period without a start counts as the earliest, and one without an end is still in force and
    // gives nothing.
    const until = vatRates.findLast((one) => one.rate === rate && (one.from ?? '') <= day)?.until;
    // Sales may still be invoiced up to the 15th of the month after the rate ended. For an end on
    // 2025-07-31 the next day is 2025-08-01; its first eight characters plus 16 give 2025-08-16.
    const since = until && `${addDays(until, 1).slice(0, 8)}16`;
    // Dates are compared as strings, which works because they are written year first. A period
    // that closes before the 16th yields no code at all.
    return since && since <= day ? [{ code, rate, until, since }] : [];
  });

/**
 * Both dates are inclusive: until is the last day the rate was in force, since the first day on
 * which a new sale with it is reported.
 */
interface EndedCode {
  code: string;
  rate: number;
  until: string;
  since: string;
}

interface OldSale {
  code: string;
  /** How findings name it, as HTML: of thousands, the first ones. */
  text: () => string;
  subject: Notice['subject'];
}

/** What was delivered under an ended rate is invoiced by the 15th of the next month; later it is corrected alone. */
async function salesAtEndedRates(run: Run): Promise<Notice | null> {
  const { end } = await periodOf(run);
  // Invoices and till receipts are judged by different lists of codes, both against the end of the
  // period.
  const [invoiced, receipts] = [endedBy(end, newSaleCodes), endedBy(end, receiptCodes)];
  // Invoices come first, so the finding points to an invoice if there is one and to a journal
  // entry otherwise.
  const found = [...(await invoicesUnder(run, invoiced)), ...(await receiptsUnder(run, receipts))];
  const [first] = found;
  if (!first) return null;
  const lists = [...invoiced, ...receipts].flatMap(({ code, rate, until }) => {
    const own = found.filter((sale) => sale.code === code);
    if (own.length === 0) return [];
    // The texts are made only here, for ten sales of a code at most; the others are just counted.
    const named = own.slice(0, 10).map(({ text }) => text());
    const more = own.length > 10 ? ` și încă ${own.length - 10}` : '';
    return (
      markup`${percent(rate)}, în vigoare până la ${until} (TaxCode=${code}): ` + named.join('; ') + more
    );
  });
  return {
    title: 'Vânzări noi cu o cotă de TVA care nu mai este în vigoare',
    details: `${lists.join(' | ')}. O cotă veche rămâne numai pe corecțiile vânzărilor de atunci.`,
    subject: first.subject,
  };
}

async function invoicesUnder({ db, importId, books }: Run, ended: EndedCode[]): Promise<OldSale[]> {
  // In the files of that time nearly all sales have these codes.
  if (ended.length === 0) return [];
  // For each invoice, the code of its first line that isn't negative. An invoice with nothing but
  // negative lines never gets in here and so isn't reported.
  const codes = new Map<number, string>();
  // Invoices with a negative line that is neither a discount (709) nor an advance (419). Lines of
  // 100 and -90 on 704 mark a price correction, which may keep the old rate.
  const corrections = new Set<number>();
  for await (const lines of soldLines(importId, 'sales', { taxCodes: ended.map(({ code }) => code) })) {
    for (const { invoice, account, amount, tax_code } of lines) {
      // A line that belongs to no invoice can't be dated or named.
      if (invoice === null) continue;
      // Discounts and advances are taken off new sales too.
      if (amount < 0 && !startsWithAny(account, ['709', '419'])) corrections.add(invoice);
      else if (amount >= 0 && !codes.has(invoice)) codes.set(invoice, tax_code);
    }
  }
  const found: OldSale[] = [];
  const since = new Map(ended.map((one) => [one.code, one.since]));
  // The corrections can be taken out only after all lines are read, as a negative line may come
  // after a positive one of the same invoice. The ids are then queried in slices, so that the IN
  // list stays bounded.
  for await (const ids of slicesInTurns([...codes.keys()].filter((id) => !corrections.has(id)))) {
    const names = await books.customers.names();
    // COALESCE is needed because a missing type compared with NOT IN gives NULL in SQL, which
    // would drop the ordinary invoices that have no type.
    const invoices = await db.all<SalesInvoice>(
      `SELECT id, invoice_no, invoice_date, customer_id FROM sales_invoices
       WHERE id IN (${placeholders(ids)}) AND COALESCE(invoice_type, '') NOT IN ('381', '384') ORDER BY id`,
      ids,
    );
    for (const { id, invoice_no, invoice_date, customer_id } of invoices) {
      const code = codes.get(id) ?? '';
      // Each invoice is measured by its own code: with 2025-08-16 as the limit, 2025-08-15 is
      // passed over. An invoice without a date sorts before any limit and is passed over too.
      if ((invoice_date ?? '') < (since.get(code) ?? '9999')) continue;
      const customer = names.get(customer_id ?? '') ?? (customer_id || '?');
      const text = () => markup`${invoice_no} din ${invoice_date} (client ${customer})`;
      found.push({ code, text, subject: { kind: 'sales', code: invoice_no, id } });
    }
  }
  return found;
}

interface SalesInvoice {
  id: number;
  invoice_no: string;
  invoice_date: string | null;
  customer_id: string | null;
}

/** What a till took in stands in the journal; goods that are brought back, and entries in red, take it off again. */
async function receiptsUnder({ books }: Run, ended: EndedCode[]): Promise<OldSale[]> {
  const found: OldSale[] = [];
  const first = ended.map(({ since }) => since).sort()[0];
  // No ended codes means no first day, and the query with its empty IN list is not run.
  if (first === undefined) return found;
  const codes = ended.map(({ code }) => code);
  // Net takings per code over all entries read, refunds included. They decide at the end whether
  // the code is reported at all.
  const totals = new Map<string, number>();
  const earned = 'line.credit_amount - line.debit_amount';
  // Only revenue accounts and 4427 are summed. An entry balances, so with the cash line included a
  // sale could come to 0: a debit of 119 on 5311 against credits of 100 on 707 and 19 on 4427.
  // Without it, the sale gives 119, and a refund gives a negative sum.
  for await (const rows of books.slices<Receipt>({
    select: `line.tax_code AS code, entry.id, entry.transaction_id, entry.transaction_date AS date,
      SUM(CASE WHEN ${prefixCondition('line.account_id', ['7', '4427'])} THEN ${earned} ELSE 0 END) AS sold`,
    from: 'transaction_lines',
    join: 'JOIN tranzactii AS entry ON entry.id = line.tranzactie_id',
    where: `line.tax_code IN (${placeholders(codes)}) AND entry.transaction_date >= ?`,
    parameters: [...codes, first],
    groupBy: 'line.tax_code, entry.id, entry.transaction_id, entry.transaction_date',
  })) {
    for (const { code, id, transaction_id, date, sold } of rows) {
      // Added before the skip below, so that refunds lower the total although they are not listed
      // themselves.
      totals.set(code, (totals.get(code) ?? 0) + sold);
      if (sold <= 0) continue;
      const text = () => markup`încasări din ${date} (tranzacția ${transaction_id})`;
      found.push({ code, text, subject: { kind: 'transaction', code: transaction_id, id } });
    }
  }
  // If refunds equal or exceed the takings of a code, none of its entries is reported: 119 taken
  // in and 119 given back leave 0. Rounding keeps tiny rests of the addition from counting as
  // sales.
  return found.filter(({ code }) => round2(totals.get(code) ?? 0) > 0);
}

interface Receipt {
  code: string;
  id: number;
  transaction_id: string;
  date: string;
  sold: number;
}

/** TVA-004: the VAT that was due when the period began is paid during it. */
export async function verifyTVANeplatit(run: Run): Promise<void> {
  const { books } = run;
  // By prefix, so subaccounts such as 4423.1 count with the main account, in the opening balance
  // as in the payments.
  const isDue = (accountId: string) => accountId.startsWith('4423');
  const accounts = (await books.chartOfAccounts()).filter(
    ({ account_id, sic }) => isDue(account_id) && sic !== 0,
  );
  const due = accounts.reduce((sum, { sic }) => sum + sic, 0);
  // All debits of these accounts count as paid, whatever the other account is, so a set-off
  // against 4424 settles the debt as well as a bank transfer does.
  const { debit: paid } = totalTurnover(await books.turnover.byAccount(), isDue);
  const rest = round2(due - paid);
  // Nothing is reported unless there was a debt at the start and more than 100 lei of it are left.
  // With 5000 due, 4899 paid leaves 101 and is reported; a rest of exactly 100 is not.
  report(run, vatRules['TVA-004'], {
    findings: due > 0 &&
      rest > 100 && {
        title: `TVA de plată restant: ${lei(rest)}`,
        details:
          markup`Sold inițial TVA de plată (4423): ${due}, plătit în lună: ${paid}, ` +
          markup`restant: ${rest}. Asigurați-vă că plătiți la timp pentru a evita executarea silită.`,
        expected: 0,
        found: rest,
        subject: { kind: 'account', code: accounts[0]?.account_id ?? '' },
      },
  });
}

/**
 * Formats the amount the Romanian way, so 1900 becomes 1.900,00 RON.
 */
function lei(amount: number): string {
  return text`${amount} RON`;
}

interface VatRate {
  percentage: number;
  code: string | null;
  description: string | null;
}

async function listedRates({ books }: Run): Promise<VatRate[]> {
  const rates: VatRate[] = [];
  // Remembers the combinations seen so far. It is created outside the loop so that a row repeated
  // in a later slice is also recognised. The same code with another percentage or description
  // counts as a rate of its own.
  const isNew = firstOf<VatRate>(['percentage', 'code', 'description']);
  for await (const rows of books.slices<VatRate>({
    select: 'tax_percentage AS percentage, tax_code AS code, tax_code_description AS description',
    from: 'tax_table',
    where: "tax_type = '300'",
  })) {
    for (const rate of rows) if (isNew(rate)) rates.push(rate);
  }
  return rates;
}

/**
 * A missing code or description is no error, the rate is then judged by its percentage alone.
 * Rates older than 2017, such as 24%, are not accepted here; verifyRates decides about them by
 * their use.
 */
function isRomanian({ percentage, code, description }: VatRate): boolean {
  // What is owed abroad has the rate of that state.
  if (percentage === 0 || vatRatesSince('2017').includes(percentage) || foreignVatCodes.includes(code ?? ''))
    return true;
  // Farmers under the special scheme are compensated with 8%.
  return percentage === 8 && (startsWithAny(code, ['3083']) || /agricultor/i.test(description ?? ''));
}

/** Where each tax code is used, as HTML: ten invoices of each kind at most, else five journal lines. */
async function usesOfCodes(run: Run, codes: string[]): Promise<Map<string, string[]>> {
  const uses = new Map<string, string[]>();
  if (codes.length === 0) return uses;
  // Purchases come before sales, and the texts are appended in that order, so a code used on both
  // sides can have up to twenty.
  for (const { lines, ofLine, partner, partners, words } of [invoiceKinds.purchase, invoiceKinds.sales]) {
    const names = await run.books[partners].names();
    const found = await examples<InvoiceUse>(run, codes, 10, {
      select: `line.tax_code AS code, line.invoice_no, invoice.invoice_date, invoice.${partner} AS partner_id`,
      from: lines,
      join: ofLine,
      textOf: ({ invoice_no, invoice_date, partner_id }) =>
        markup`Fact.${words.invoice} ${invoice_no} din ${invoice_date || '?'} ` +
        markup`(${words.partner} ${names.get(partner_id ?? '') ?? (partner_id || '?')})`,
    });
    for (const [code, texts] of found) uses.set(code, [...(uses.get(code) ?? []), ...texts]);
  }
  // The journal is searched only for codes that no invoice has, since an invoice says more to the
  // reader than a journal line.
  const notInvoiced = codes.filter((code) => !uses.has(code));
  const entries = await examples<JournalUse>(run, notInvoiced, 5, {
    select: 'tax_code AS code, transaction_id, account_id',
    from: 'transaction_lines',
    textOf: ({ transaction_id, account_id }) => markup`Tranzacție ${transaction_id} cont ${account_id}`,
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
  // A set per code, so two lines of the same invoice that give the same text take up one place of
  // the allowed number.
  const found = new Map<string, Set<string>>();
  if (codes.length === 0) return found;
  const where = `line.tax_code IN (${placeholders(codes)})`;
  for await (const lines of books.slices<Line>({ ...query, where, parameters: codes })) {
    for (const line of lines) {
      const texts = found.get(line.code) ?? new Set();
      // Once a code has its full number of texts, further lines are skipped without building their
      // text.
      if (texts.size < most) found.set(line.code, texts.add(textOf(line)));
    }
    // Reading ends early only when all codes have been found and have their full number of texts.
    // A single code with fewer uses makes the loop go through all the slices.
    if (found.size === codes.length && [...found.values()].every(({ size }) => size === most)) break;
  }
  return found;
}
