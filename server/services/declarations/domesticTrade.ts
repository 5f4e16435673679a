import type { D394Type } from '../../../contract/generatedDeclarations.ts';
import { CASH_VAT_CODES, isReverseCharge } from '../../data/taxCodes.ts';
import {
  addTurnover,
  invoiceTables,
  noTurnover,
  prefixCondition,
  type Books,
  type InvoicedSum,
  type InvoiceKind,
  type Turnover,
} from '../books/index.ts';

/** An import's domestic trade as a D394 declares it, for whoever sets one beside the other. */

export interface DomesticSum extends Omit<InvoicedSum, 'part'> {
  tip: D394Type;
  /** The VAT rate, 0 also where the import's tax table lists none. */
  cota: number;
}

/** What is invoiced to or by Romanian partners; one without a country counts as Romanian. */
export async function domesticTrade(books: Books, kind: InvoiceKind): Promise<DomesticSum[]> {
  const rateOf = await ratesOfCodes(books);
  const countries = await (kind === 'sales' ? books.customers : books.suppliers).countries();
  const invoices = kind === 'sales' ? books.sales : books.purchases;
  const sums = await invoices.byPartner((code) => `${d394TypeOf(kind, code)} ${rateOf(code) ?? 0}`);
  return sums
    .filter(({ partner }) => /^\s*(RO)?\s*$/i.test(countries.get(partner) ?? ''))
    .map(({ part, ...sum }) => {
      const [tip, cota] = part.split(' ');
      return { ...sum, tip: tip as D394Type, cota: Number(cota) };
    });
}

/** The type of operation under which an invoice line is declared. */
export function d394TypeOf(kind: InvoiceKind, taxCode: string): D394Type {
  if (isReverseCharge(taxCode)) return kind === 'sales' ? 'V' : 'C';
  if (kind === 'sales') return 'L';
  return CASH_VAT_CODES.has(taxCode) ? 'AI' : 'A';
}

/** Programs that do not tell reverse charge apart declare it among the ordinary purchases. */
export function bookedTypes(declared: readonly string[], tellsReverseCharge: boolean): readonly string[] {
  return declared.includes('A') && !tellsReverseCharge ? [...declared, 'C'] : declared;
}

/** The rate of a code as the import's tax table gives it; null where it lists none. */
export async function ratesOfCodes(books: Books): Promise<(code: string) => number | null> {
  const rates = new Map<string, number>();
  for await (const rows of books.slices<{ code: string; rate: number | null }>({
    select: 'tax_code AS code, MAX(tax_percentage) AS rate',
    from: 'tax_table',
    groupBy: 'tax_code',
  })) {
    for (const { code, rate } of rows) rates.set(code, Math.max(rate ?? 0, rates.get(code) ?? 0));
  }
  return (code) => rates.get(code) ?? null;
}

interface BookedVat {
  partner: string;
  /** Lines of the journal. */
  count: number;
  vat: number;
}

/**
 * The VAT that the journal collects (4427) or deducts (4426) in the entries of invoices. What a buyer owes for
 * his supplier is both at once and counts as neither.
 */
export async function vatOfInvoices(books: Books, kind: InvoiceKind): Promise<BookedVat[]> {
  const { invoices, partner } = invoiceTables[kind];
  const wanted = kind === 'sales' ? '4427' : '4426';
  const entries = new Map<string, { partner: string; count: number } & Record<VatAccount, Turnover>>();
  for await (const rows of books.slices<{ entry: string; partner: string }>({
    select: `transaction_id AS entry, COALESCE(${partner}, '') AS partner`,
    from: invoices,
    where: "transaction_id <> ''",
  })) {
    for (const { entry, partner } of rows) {
      if (entries.has(entry)) continue;
      entries.set(entry, { partner, count: 0, 4426: { ...noTurnover }, 4427: { ...noTurnover } });
    }
  }
  for await (const sums of books.slices<Turnover & { entry: string; account: VatAccount; count: number }>({
    select: `line.transaction_id AS entry, SUBSTR(line.account_id, 1, 4) AS account, COUNT(*) AS count,
      SUM(line.debit_amount) AS debit, SUM(line.credit_amount) AS credit`,
    from: 'transaction_lines',
    where: prefixCondition('line.account_id', ['4426', '4427']),
    groupBy: 'line.transaction_id, SUBSTR(line.account_id, 1, 4)',
  })) {
    for (const { entry, account, count, debit, credit } of sums) {
      const known = entries.get(entry);
      if (!known) continue;
      if (account === wanted) known.count += count;
      addTurnover(known[account], { debit, credit });
    }
  }
  return [...entries.values()].map(({ partner, count, 4426: deducted, 4427: collected }) => {
    // A credit note may stand on the opposite side.
    const due = collected.credit || -collected.debit;
    const vat = kind === 'sales' ? due : (deducted.debit || -deducted.credit) - due;
    return { partner, count, vat };
  });
}

type VatAccount = '4426' | '4427';
