import { isFromAbroad, isOwedByBuyer, isReverseCharge, taxCodes } from '../../../data/taxCodes.ts';
import { prefixCondition } from '../accountCodes.ts';
import { slices } from '../slices.ts';
import { invoiceTables, type InvoiceKind } from './invoiceTables.ts';
import { storeByDocument } from './storeByDocument.ts';

/** How a file writes the lines of its invoices. */
export interface Usage {
  /** The side on which they stand: debit on purchases, credit on sales, or the other way. */
  mark: 'D' | 'C';
  /** Sales stand below zero as they do in the journal, whose credits some programs write with a minus. */
  isTurned: boolean;
}

const isCreditNote = isCreditNoteOf('invoice');

function isCreditNoteOf(name: string): string {
  return `COALESCE(${name}.invoice_type, '') = '381'`;
}

/** Most lines outside credit notes have the usual mark; those without one stand on the usual side of their kind. */
export async function usageOf(importId: number, kind: InvoiceKind): Promise<Usage> {
  const { invoices, lines } = invoiceTables[kind];
  const expected = kind === 'purchase' ? 'D' : 'C';
  const count = { D: 0, C: 0 };
  let total = 0;
  for await (const rows of slices<{ mark: string; count: number; total: number }>(importId, {
    select: `UPPER(COALESCE(line.debit_credit_indicator, '')) AS mark, COUNT(*) AS count, SUM(line.amount) AS total`,
    from: lines,
    join: `JOIN ${invoices} invoice ON invoice.id = line.invoice_id`,
    where: `NOT ${isCreditNote}`,
    groupBy: 'mark',
  })) {
    for (const row of rows) {
      count[row.mark === 'D' || row.mark === 'C' ? row.mark : expected] += row.count;
      total += row.total;
    }
  }
  return {
    mark: count.D === count.C ? expected : count.D > count.C ? 'D' : 'C',
    isTurned:
      kind === 'sales' &&
      total < 0 &&
      !(await anySaleAboveZero(importId)) &&
      (await entriesPostSales(importId)),
  };
}

/** Single lines may stand above zero among the others: advances and discounts that are taken off. */
async function anySaleAboveZero(importId: number): Promise<boolean> {
  const { invoices, lines } = invoiceTables.sales;
  for await (const rows of slices(importId, {
    select: 'line.id',
    from: invoices,
    join: `JOIN ${lines} sold ON sold.invoice_id = line.id`,
    where: `NOT ${isCreditNoteOf('line')}`,
    groupBy: 'line.id',
    having: 'SUM(sold.amount) >= 0.01',
  })) {
    if (rows.length > 0) return true;
  }
  return false;
}

/**
 * A month may have nothing but credit notes under the type of an invoice, or a last invoice that is lower than its advance:
 * those charge no customer, whatever their entry holds beside them.
 */
async function entriesPostSales(importId: number): Promise<boolean> {
  // An entry may post thousands of invoices, and counts for each: joined with them its lines would be read as often.
  const invoices = new Map<number, number>();
  for await (const rows of slices<{ entry: number; count: number }>(importId, {
    select: 'line.entry_group AS entry, COUNT(*) AS count',
    from: invoiceTables.sales.entries,
    key: 'invoice_id',
    groupBy: 'line.entry_group',
  })) {
    for (const { entry, count } of rows) invoices.set(entry, (invoices.get(entry) ?? 0) + count);
  }
  const sums = { credited: 0, charged: 0, customers: 0 };
  const isCustomer = prefixCondition('line.account_id', ['411', '461']);
  for await (const rows of slices<typeof sums & { entry: number }>(importId, {
    select: `line.tranzactie_id AS entry, SUM(CASE WHEN ${isCustomer} THEN 0 ELSE line.credit_amount END) AS credited,
      SUM(CASE WHEN ${isCustomer} AND line.debit_amount > 0 THEN line.debit_amount ELSE 0 END) AS charged,
      SUM(CASE WHEN ${isCustomer} THEN 1 ELSE 0 END) AS customers`,
    from: 'transaction_lines',
    where: `${prefixCondition('line.account_id', ['70', '75'])} OR ${isCustomer}`,
    groupBy: 'line.tranzactie_id',
  })) {
    for (const row of rows) {
      const times = invoices.get(row.entry) ?? 0;
      for (const name of Object.keys(sums) as (keyof typeof sums)[]) sums[name] += times * row[name];
    }
  }
  return sums.credited > 0 && (sums.customers === 0 || sums.charged > 0);
}

export const account = "COALESCE(line.account_id, '')";
const isOn = (...accounts: string[]) => prefixCondition(account, accounts);

/** Tax that is withheld, or due for packaging: 300 is VAT. Some programs write none or their own words. */
const isOtherTax = `(COALESCE(line.tax_type, '') BETWEEN '001' AND '299'
  OR COALESCE(line.tax_type, '') BETWEEN '301' AND '999')`;

/**
 * What an invoice line means, as columns of a statement over `line`. Whatever stands on the side that is not the usual
 * one is taken off.
 */
export function readingOf({ mark, isTurned }: Usage) {
  const isOpposite = `UPPER(COALESCE(line.debit_credit_indicator, '')) = '${mark === 'D' ? 'C' : 'D'}'`;
  const [plus, takesBack] = isTurned ? ['-', 'line.amount > 0'] : ['', 'line.amount < 0'];
  const stated = isTurned ? 'ABS(line.tax_amount)' : 'line.tax_amount';
  return {
    /** Some programs write the VAT as a line of its own. Its text decides only where it has no account, nor a tax of its own. */
    isVat: `(${isOn('4426', '4427', '4428')}
      OR (${account} = '' AND UPPER(COALESCE(line.description, '')) LIKE '%TVA%'
        AND ABS(COALESCE(line.tax_amount, 0)) IN (0, ABS(line.amount))))`,
    /** Owed to the supplier, but no part of what he sold. */
    isBeside: isOn('4482'),
    amount: `(CASE WHEN ${isOpposite} THEN -ABS(line.amount) ELSE ${plus}COALESCE(line.amount, 0) END)`,
    isOtherTax,
    tax: `(CASE WHEN ${isOpposite} OR ${takesBack} THEN -ABS(line.tax_amount)
      ELSE COALESCE(${stated}, 0) END)`,
  };
}

const listOf = (codes: readonly string[]) => codes.map((code) => `'${code}'`).join(', ');
const codes = [...taxCodes.keys()];

/** Of these codes the supplier gets no VAT: the buyer owes it in his place, or at the customs. */
const notCharged = listOf(codes.filter((code) => isReverseCharge(code) || isFromAbroad(code)));

const owedByBuyer = codes.filter(isOwedByBuyer);
const ratesOfOwed = [...new Set(owedByBuyer.map(rateOf))].map(
  (rate) =>
    `WHEN part.tax_code IN (${listOf(owedByBuyer.filter((code) => rateOf(code) === rate))}) THEN ${rate}`,
);

function rateOf(code: string): number {
  return taxCodes.get(code)?.rate ?? 0;
}

/**
 * One row for each account and tax code of an invoice, in the order of its lines. Where no line states a tax amount, the
 * lines of VAT are the VAT; some repeat their amount as their tax. A supplier whose VAT the buyer owes may have written none:
 * then it follows from the rate. A credit note that still comes to more than zero is taken off as a whole.
 */
export async function storeInvoiceSums(importId: number, kind: InvoiceKind): Promise<void> {
  const { invoices, lines, sums } = invoiceTables[kind];
  const { isVat, isBeside, isOtherTax, amount, tax } = readingOf(await usageOf(importId, kind));
  // What a buyer owes in his supplier's place stands on both accounts, and comes to nothing together.
  const isVatOf = { purchase: `(${isVat} AND NOT ${isOn('4427')})`, sales: isVat };
  const sumWhere = (condition: string, column = amount) =>
    `SUM(CASE WHEN ${condition} THEN ${column} ELSE 0 END)`;
  const ofInvoice = 'OVER (PARTITION BY part.invoice_id)';
  // A line of VAT that names no code goes with what was sold.
  const taxCode = `CASE WHEN part.vat_lines = 0 OR part.tax_code LIKE '3%' THEN part.tax_code
    ELSE COALESCE(MAX(CASE WHEN part.tax_code LIKE '3%' THEN part.tax_code END) ${ofInvoice}, part.tax_code) END`;
  const all = 'part.base + part.beside + part.vat + part.vat_lines';
  const vat = `CASE WHEN SUM(part.stated) ${ofInvoice} = 0 THEN part.vat_lines ELSE part.vat END`;
  const isOwed = `part.tax_code IN (${listOf(owedByBuyer)})`;
  const vatOf = {
    purchase: `CASE WHEN ${isOwed} AND SUM(part.has_vat_line) ${ofInvoice} = 0
        AND SUM(CASE WHEN ${isOwed} THEN part.stated ELSE 0 END) ${ofInvoice} = 0
      THEN ROUND(part.base * CASE ${ratesOfOwed.join(' ')} END / 100, 2) ELSE ${vat} END`,
    sales: vat,
  };
  await storeByDocument(importId, invoices, (ofRange) => ({
    sql: `INSERT INTO ${sums} (import_id, invoice_id, nr, account_id, tax_type, tax_code, base, vat, other_tax, owed,
        line_count, sign)
      SELECT ?, invoice_id, nr, account_id, tax_type, tax_code, sign * base, sign * vat, sign * other_tax,
        sign * (base + beside + CASE WHEN tax_code IN (${notCharged}) THEN 0 ELSE vat END), line_count, sign
      FROM (
        SELECT part.invoice_id, ROW_NUMBER() OVER (PARTITION BY part.invoice_id ORDER BY part.first_line) AS nr,
          part.account_id, part.tax_type, ${taxCode} AS tax_code, part.other_tax, part.base, part.beside, part.line_count,
          ${vatOf[kind]} AS vat,
          CASE WHEN ${isCreditNote} AND SUM(${all}) ${ofInvoice} > 0 THEN -1 ELSE 1 END AS sign
        FROM (
          SELECT line.invoice_id, ${account} AS account_id, COALESCE(line.tax_type, '') AS tax_type,
            COALESCE(line.tax_code, '') AS tax_code,
            MIN(line.id) AS first_line, ${sumWhere(`NOT (${isVat} OR ${isBeside})`)} AS base,
            ${sumWhere(isBeside)} AS beside, ${sumWhere(`NOT (${isVat} OR ${isOtherTax})`, tax)} AS vat,
            ${sumWhere(isOtherTax, tax)} AS other_tax,
            ${sumWhere(isVatOf[kind], `CASE WHEN line.amount = 0 THEN ${tax} ELSE ${amount} END`)} AS vat_lines,
            MAX(${isVat}) AS has_vat_line,
            ${sumWhere(`NOT (${isVat} OR ${isOtherTax})`, 'ABS(COALESCE(line.tax_amount, 0))')} AS stated,
            COUNT(*) AS line_count
          FROM ${lines} line WHERE ${ofRange('line.invoice_id')}
          GROUP BY line.invoice_id, line.account_id, line.tax_type, line.tax_code
        ) part JOIN ${invoices} invoice ON invoice.id = part.invoice_id
      ) understood`,
    parameters: [importId],
    lines: { table: lines, document: 'invoice_id' },
  }));
}
