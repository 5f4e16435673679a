import { isFromAbroad, isReverseCharge, taxCodes } from '../../data/taxCodes.ts';
import { prefixCondition } from './accountCodes.ts';
import { invoiceTables, type InvoiceKind } from './invoiceTables.ts';
import { slices } from './slices.ts';
import { storeByDocument } from './storeByDocument.ts';

/** The side on which the lines of a file's invoices stand: debit on purchases, credit on sales, or the other way. */
export type Mark = 'D' | 'C';

const isCreditNote = "COALESCE(invoice.invoice_type, '') = '381'";

/** Most lines outside credit notes have it; those without a mark stand on the usual side of their kind. */
export async function usualMark(importId: number, kind: InvoiceKind): Promise<Mark> {
  const { invoices, lines } = invoiceTables[kind];
  const expected = kind === 'purchase' ? 'D' : 'C';
  const count = { D: 0, C: 0 };
  for await (const rows of slices<{ mark: string; count: number }>(importId, {
    select: `UPPER(COALESCE(line.debit_credit_indicator, '')) AS mark, COUNT(*) AS count`,
    from: lines,
    join: `JOIN ${invoices} invoice ON invoice.id = line.invoice_id`,
    where: `NOT ${isCreditNote}`,
    groupBy: 'mark',
  })) {
    for (const { mark, count: more } of rows) count[mark === 'D' || mark === 'C' ? mark : expected] += more;
  }
  if (count.D === count.C) return expected;
  return count.D > count.C ? 'D' : 'C';
}

const account = "COALESCE(line.account_id, '')";
const isOn = (...accounts: string[]) => prefixCondition(account, accounts);

/** Tax that is withheld, or due for packaging: 300 is VAT. Some programs write none or their own words. */
const isOtherTax = `(COALESCE(line.tax_type, '') BETWEEN '001' AND '299'
  OR COALESCE(line.tax_type, '') BETWEEN '301' AND '999')`;

/**
 * What an invoice line means, as columns of a statement over `line`. Whatever stands on the side that is not the usual
 * one is taken off.
 */
export function readingOf(usual: Mark) {
  const isOpposite = `UPPER(COALESCE(line.debit_credit_indicator, '')) = '${usual === 'D' ? 'C' : 'D'}'`;
  return {
    /** Some programs write the VAT as a line of its own. Its text decides only where it has no account. */
    isVat: `(${isOn('4426', '4427', '4428')}
      OR (${account} = '' AND UPPER(COALESCE(line.description, '')) LIKE '%TVA%'))`,
    /** Owed to the supplier, but no part of what he sold. */
    isBeside: isOn('4482'),
    amount: `(CASE WHEN ${isOpposite} THEN -ABS(line.amount) ELSE COALESCE(line.amount, 0) END)`,
    isOtherTax,
    tax: `(CASE WHEN ${isOpposite} OR line.amount < 0 THEN -ABS(line.tax_amount)
      ELSE COALESCE(line.tax_amount, 0) END)`,
  };
}

/** Of these codes the supplier gets no VAT: the buyer owes it in his place, or at the customs. */
const notCharged = [...taxCodes.keys()]
  .filter((code) => isReverseCharge(code) || isFromAbroad(code))
  .map((code) => `'${code}'`)
  .join(', ');

/**
 * One row for each account and tax code of an invoice, in the order of its lines. Where no line states a tax amount, the
 * lines of VAT are the VAT. A credit note that still comes to more than zero is taken off as a whole.
 */
export async function storeInvoiceSums(importId: number, kind: InvoiceKind): Promise<void> {
  const { invoices, lines, sums } = invoiceTables[kind];
  const { isVat, isBeside, isOtherTax, amount, tax } = readingOf(await usualMark(importId, kind));
  // What a buyer owes in his supplier's place stands on both accounts, and comes to nothing together.
  const isVatOf = { purchase: `(${isVat} AND NOT ${isOn('4427')})`, sales: isVat };
  const sumWhere = (condition: string, column = amount) =>
    `SUM(CASE WHEN ${condition} THEN ${column} ELSE 0 END)`;
  const ofInvoice = 'OVER (PARTITION BY part.invoice_id)';
  // A line of VAT that names no code goes with what was sold.
  const taxCode = `CASE WHEN part.vat_lines = 0 OR part.tax_code LIKE '3%' THEN part.tax_code
    ELSE COALESCE(MAX(CASE WHEN part.tax_code LIKE '3%' THEN part.tax_code END) ${ofInvoice}, part.tax_code) END`;
  const all = 'part.base + part.beside + part.vat + part.vat_lines';
  await storeByDocument(importId, invoices, (ofRange) => ({
    sql: `INSERT INTO ${sums} (import_id, invoice_id, nr, account_id, tax_type, tax_code, base, vat, other_tax, owed,
        line_count, sign)
      SELECT ?, invoice_id, nr, account_id, tax_type, tax_code, sign * base, sign * vat, sign * other_tax,
        sign * (base + beside + CASE WHEN tax_code IN (${notCharged}) THEN 0 ELSE vat END), line_count, sign
      FROM (
        SELECT part.invoice_id, ROW_NUMBER() OVER (PARTITION BY part.invoice_id ORDER BY part.first_line) AS nr,
          part.account_id, part.tax_type, ${taxCode} AS tax_code, part.other_tax, part.base, part.beside, part.line_count,
          CASE WHEN SUM(part.stated) ${ofInvoice} = 0 THEN part.vat_lines ELSE part.vat END AS vat,
          CASE WHEN ${isCreditNote} AND SUM(${all}) ${ofInvoice} > 0 THEN -1 ELSE 1 END AS sign
        FROM (
          SELECT line.invoice_id, ${account} AS account_id, COALESCE(line.tax_type, '') AS tax_type,
            COALESCE(line.tax_code, '') AS tax_code,
            MIN(line.id) AS first_line, ${sumWhere(`NOT (${isVat} OR ${isBeside})`)} AS base,
            ${sumWhere(isBeside)} AS beside, ${sumWhere(`NOT ${isOtherTax}`, tax)} AS vat,
            ${sumWhere(isOtherTax, tax)} AS other_tax, ${sumWhere(isVatOf[kind])} AS vat_lines,
            SUM(ABS(COALESCE(line.tax_amount, 0))) AS stated, COUNT(*) AS line_count
          FROM ${lines} line WHERE ${ofRange('line.invoice_id')}
          GROUP BY line.invoice_id, line.account_id, line.tax_type, line.tax_code
        ) part JOIN ${invoices} invoice ON invoice.id = part.invoice_id
      ) understood`,
    parameters: [importId],
  }));
}
