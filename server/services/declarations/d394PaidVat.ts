import type { Months } from '../../../contract/declaredMonths.ts';
import { getDatabase } from '../../config/database.ts';
import { taxCodes } from '../../data/taxCodes.ts';
import { addTo, groupedBy, placeholders, slicesOf } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import { ofMonths, prefixCondition, startsWithAny, type Books, type InvoiceKind } from '../books/index.ts';

/** VAT that fell due in these months because an invoice was paid: 4426 = 4428, or 4428 = 4427. */
export interface PaidVat {
  /** Purchases or sales. */
  kind: InvoiceKind;
  /** As the import names him; "" where the entry names nobody. */
  partner: string;
  /** Null where neither the entry nor what was paid tells it. */
  rate: number | null;
  vat: number;
}

interface Line {
  entry: number;
  account: string;
  /** Debit less credit. */
  net: number;
}

interface PartnerLine extends Line {
  supplier: string | null;
  customer: string | null;
  code: string | null;
}

export async function paidVat(
  books: Books,
  rates: readonly number[],
  months: Months | null,
): Promise<PaidVat[]> {
  const moved = await movedOnPayment(books, months);
  const paid: PaidVat[] = [];
  for (const entries of slicesOf([...moved.keys()], 500)) {
    const others = groupedBy(
      await getDatabase().all<PartnerLine>(
        `SELECT tranzactie_id AS entry, account_id AS account, debit_amount - credit_amount AS net,
           supplier_id AS supplier, customer_id AS customer, tax_code AS code
         FROM transaction_lines WHERE import_id = ? AND tranzactie_id IN (${placeholders(entries)}) ORDER BY id`,
        [books.importId, ...entries],
      ),
      ({ entry }) => entry,
    );
    for (const entry of entries) {
      for (const { kind, vat } of moved.get(entry) ?? []) {
        const lines = others.get(entry) ?? [];
        const settled = lines.filter(({ account }) => startsWithAny(account, settledOn[kind]));
        const net = round2(settled.reduce((sum, line) => sum + line.net, 0));
        // An invoice that comes after its goods moves the VAT as well, but owes more where a payment owes less.
        if (Math.sign(net) === (kind === 'purchase' ? -Math.sign(vat) : Math.sign(vat))) continue;
        const [partner = ''] = settled.flatMap(
          ({ supplier, customer }) => (kind === 'purchase' ? supplier : customer) || [],
        );
        const named = lines.flatMap(({ code }) => taxCodes.get(code ?? '')?.rate || []);
        const price = Math.abs(net) - Math.abs(vat);
        const share = price > 0 ? (Math.abs(vat) / price) * 100 : 0;
        const rate = named[0] ?? rates.find((one) => Math.abs(one - share) < 0.5) ?? null;
        paid.push({ kind, partner, rate, vat });
      }
    }
  }
  return paid;
}

const settledOn = { purchase: ['401', '404'], sales: ['411'] };

/** By entry. A shop has the VAT of its stock on 4428 too. */
async function movedOnPayment(books: Books, months: Months | null) {
  const entries = new Map<number, Line[]>();
  const ofPeriod = months && ofMonths('entry', months);
  for await (const lines of books.slices<Line>({
    select: `line.tranzactie_id AS entry, line.account_id AS account,
      line.debit_amount - line.credit_amount AS net`,
    from: 'transaction_lines',
    join: ofPeriod ? 'JOIN tranzactii entry ON entry.id = line.tranzactie_id' : '',
    where: `${prefixCondition('line.account_id', ['4426', '4427', '4428'])} ${ofPeriod ? `AND ${ofPeriod.where}` : ''}`,
    parameters: ofPeriod?.parameters,
  })) {
    for (const line of lines) addTo(entries, line.entry, line);
  }
  const moved = new Map<number, Pick<PaidVat, 'kind' | 'vat'>[]>();
  for (const [entry, lines] of entries) {
    const found = (['purchase', 'sales'] as const).flatMap((kind) => {
      const vat = matched(lines, kind === 'purchase' ? '4426' : '4427');
      return vat === 0 ? [] : [{ kind, vat: kind === 'purchase' ? vat : -vat }];
    });
    if (found.length > 0) moved.set(entry, found);
  }
  return moved;
}

/** What stands on an account and, with the other sign, on 4428: all of it, or line by line. */
function matched(lines: Line[], due: '4426' | '4427'): number {
  const netOf = (account: string) =>
    lines.flatMap(({ account: one, net }) => (startsWithAny(one, [account]) ? [round2(net)] : []));
  const [own, deferred] = [netOf(due), netOf('4428')];
  const sum = (amounts: number[]) => round2(amounts.reduce((total, amount) => total + amount, 0));
  if (sum(own) === -sum(deferred)) return sum(own);
  return sum(
    own.filter((amount) => {
      const place = deferred.indexOf(-amount);
      if (place >= 0) deferred.splice(place, 1);
      return place >= 0;
    }),
  );
}
