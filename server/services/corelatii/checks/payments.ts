import type { Database } from '../../../config/database.ts';
import { round2 } from '../../../utils/money.ts';
import type { Results } from '../results.ts';
import {
  escaped,
  exceeds,
  oncePerRun,
  pageMarker,
  plain,
  report,
  slices,
  startsWithAny,
  supplierNames,
  supplierTurnovers,
} from './shared.ts';

/** PAY-001: what the payments section adds up to, for information. */
export async function verifyPayments(
  db: Database,
  importId: number,
  _tolerance: number,
  results: Results,
): Promise<void> {
  const payments = await paymentSums(db, importId, results);
  const total = (indicator: string) =>
    payments.reduce((sum, payment) => sum + (payment.indicator === indicator ? payment.amount : 0), 0);
  const [debit, credit] = [round2(total('D')), round2(total('C'))];
  report(results, {
    code: 'PAY-001',
    category: 'Plăți',
    allClear: (debit > 0 || credit > 0) && {
      title: 'Totaluri plăți',
      details: escaped`Total debit plăți: ${debit}, Total credit plăți: ${credit}`,
      law: 'OMFP 2634/2015',
    },
  });
}

/** PAY-002: what a supplier was paid is debited to him in the journal. */
export async function verifyPaymentsVsJournal(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  const names = await supplierNames(db, importId, results);
  const turnovers = await supplierTurnovers(db, importId, results);
  const payments = [...(await paidToSuppliers(db, importId, results))].map(([supplier, paid]) => {
    let posted = 0;
    for (const [account, { debit }] of turnovers.get(supplier) ?? []) {
      if (isSupplierAccount(account)) posted += debit;
    }
    const name = names.get(supplier);
    return { supplier, partner: name ? `${name} (${supplier})` : supplier, paid, posted };
  });
  report(results, {
    code: 'PAY-002',
    category: 'Erori corelații',
    status: 'avertisment',
    law: 'D.406 ANAF - Secțiunea Payments vs GeneralLedgerEntries',
    findings: payments
      .filter(({ paid, posted }) => exceeds(paid - posted, tolerance))
      .map(({ supplier, partner, paid, posted }) => ({
        title: plain`Plăți furnizor ${partner} neconcordante`,
        details:
          escaped`Plăți din Payments (cont 40x): ${round2(paid)}, plăți din GLE (cont 40x): ${round2(posted)}. ` +
          escaped`Furnizor: ${partner}.` +
          pageMarker('PAYDETAIL', supplier),
        expected: paid,
        found: posted,
      })),
  });
}

async function paidToSuppliers(db: Database, importId: number, results: Results) {
  const paid = new Map<string, number>();
  for (const { supplier_id, account_id, indicator, amount } of await paymentSums(db, importId, results)) {
    if (!supplier_id || supplier_id === '0' || !isSupplierAccount(account_id)) continue;
    const net = indicator === 'C' ? amount : indicator === 'D' ? -amount : 0;
    paid.set(supplier_id, (paid.get(supplier_id) ?? 0) + net);
  }
  return paid;
}

/** Invoices that have not arrived (408) and advances (409) are settled otherwise. */
function isSupplierAccount(account: string | null): boolean {
  return startsWithAny(account, ['40']) && !startsWithAny(account, ['408', '409']);
}

interface PaymentSum {
  supplier_id: string | null;
  account_id: string | null;
  indicator: string | null;
  amount: number;
}

/** The payment lines added up; the same supplier and account may stand here more than once. */
const paymentSums = oncePerRun(async (db, importId) => {
  const sums: PaymentSum[] = [];
  for await (const rows of slices<PaymentSum>(db, importId, {
    select: 'supplier_id, account_id, debit_credit_indicator AS indicator, SUM(amount) AS amount',
    from: 'payment_lines',
    groupBy: 'supplier_id, account_id, debit_credit_indicator',
  })) {
    sums.push(...rows);
  }
  return sums;
});
