import { withShownDays } from '../../../../../contract/calendar.ts';
import type { InvoiceRow } from '../../../../../contract/importViews.ts';
import { decodeXmlReferences } from '../../../../../contract/xmlReferences.ts';
import type { CheckRow } from './details.ts';

/**
 * Of the invoices of one number the one that a result names by its row; else those that fit what it tells
 * besides the number: the date, the partner.
 */
export function invoicesMeant(
  invoices: InvoiceRow[],
  { subject, regula, lead }: Pick<CheckRow, 'subject' | 'regula' | 'lead'>,
): InvoiceRow[] {
  const named = invoices.filter(({ id }) => id === subject?.id);
  if (named.length > 0) return named;
  const told = withShownDays(`${regula} ${decodeXmlReferences(lead)}`);
  return hints.reduce((meant, hint) => {
    const fitting = meant.filter((invoice) => {
      const value = hint(invoice);
      return value && told.includes(value);
    });
    return fitting.length > 0 ? fitting : meant;
  }, invoices);
}

const hints: ((invoice: InvoiceRow) => string | null | undefined)[] = [
  ({ invoice_date }) => invoice_date && withShownDays(invoice_date),
  ({ supplier_id, customer_id }) => supplier_id ?? customer_id,
  ({ partner_name }) => partner_name,
];
