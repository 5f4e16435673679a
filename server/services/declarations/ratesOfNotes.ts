import { getDatabase } from '../../config/database.ts';
import { groupedBy, placeholders, slicesOf } from '../../utils/lists.ts';
import { prefixCondition, type Books } from '../books/index.ts';
import { accountsOf, type PaidVat } from './movedVat.ts';
import { mixed, ratesPaidOn, settledBy } from './paidRates.ts';
import { taxedInvoices } from './taxedInvoices.ts';

/** Some programs write VAT apart from its payment: what the partner was paid that day tells its rates. */
export async function tellRatesOfNotes(books: Books, moved: PaidVat[], day: string): Promise<void> {
  const untold = moved.filter(({ rate, partner }) => rate === null && partner);
  const times = ratesPaidOn(day);
  for (const [kind, ofKind] of groupedBy(untold, (one) => one.kind)) {
    const partners = ofKind.map(({ partner }) => partner);
    const invoices = groupedBy(
      await taxedInvoices(books, kind, 'partner', partners),
      ({ partner }) => partner,
    );
    for (const some of slicesOf(ofKind, 500)) {
      const payments = groupedBy(await paidOnDaysOf(some, kind), keyOf);
      const dayOf = (one: PaidVat) => payments.get(keyOf(one))?.[0]?.day;
      for (const vat of groupedBy(some, (one) => `${dayOf(one)} ${one.partner}`).values()) {
        for (const { amount } of (vat[0] && payments.get(keyOf(vat[0]))) ?? []) {
          const settled = settledBy(amount, vat, times);
          for (const { line, rate } of settled) line.rate = rate;
          if (settled.length === 0 && vat.length === 1) moved.push(...secondRate(vat, amount, invoices));
        }
      }
    }
  }
}

/** What is left beside a payment may be of two rates: it keeps the first, and takes off what is at the second. */
function secondRate(vat: PaidVat[], amount: number, invoices: Parameters<typeof mixed>[2]): PaidVat[] {
  const [line] = vat;
  const [first, second] = line ? mixed(line.vat, { partner: line.partner, amount }, invoices) : [];
  if (!line || !first || !second) return [];
  Object.assign(line, first);
  vat.pop();
  return [{ ...line, ...second }];
}

interface Payment extends Pick<PaidVat, 'entry' | 'partner'> {
  day: string;
  amount: number;
}

const keyOf = ({ entry, partner }: Pick<PaidVat, 'entry' | 'partner'>) => `${entry} ${partner}`;

/** By the entries that have the VAT. */
async function paidOnDaysOf(vat: PaidVat[], kind: PaidVat['kind']): Promise<Payment[]> {
  const { partner, column } = accountsOf[kind];
  return await getDatabase().all<Payment>(
    `SELECT note.id AS entry, line.${column} AS partner, note.transaction_date AS day,
       ABS(line.debit_amount - line.credit_amount) AS amount
     FROM tranzactii note
     JOIN tranzactii paying ON paying.import_id = note.import_id AND paying.transaction_date = note.transaction_date
     JOIN transaction_lines line ON line.tranzactie_id = paying.id
     WHERE note.id IN (${placeholders(vat)}) AND line.${column} IN (${placeholders(vat)})
       AND ${prefixCondition('line.account_id', partner)}
       AND line.debit_amount ${kind === 'purchase' ? '>' : '<'} line.credit_amount
     ORDER BY line.id`,
    [...vat.map(({ entry }) => entry), ...vat.map((one) => one.partner)],
  );
}
