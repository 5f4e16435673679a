import { round2 } from '../../../utils/money.ts';
import { partnerRules } from '../rules/partners.ts';
import { escaped, exceeds, pageMarker, plain, report, startsWithAny, type Run } from './shared.ts';

/** PAY-001: what the payments section adds up to, for information. */
export async function verifyPayments(run: Run): Promise<void> {
  const payments = await run.books.paymentSums();
  const total = (indicator: string) =>
    payments.reduce((sum, payment) => sum + (payment.indicator === indicator ? payment.amount : 0), 0);
  const [debit, credit] = [round2(total('D')), round2(total('C'))];
  report(run, partnerRules['PAY-001'], {
    allClear: (debit > 0 || credit > 0) && {
      details: escaped`Total debit plăți: ${debit}, Total credit plăți: ${credit}`,
    },
  });
}

/** PAY-002: what a supplier was paid is debited to him in the journal. */
export async function verifyPaymentsVsJournal(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const names = await books.suppliers.names();
  const turnovers = await books.suppliers.turnovers();
  const payments = [...(await paidToSuppliers(run))].map(([supplier, paid]) => {
    let posted = 0;
    for (const [account, { debit }] of turnovers.get(supplier) ?? []) {
      if (isSupplierAccount(account)) posted += debit;
    }
    const name = names.get(supplier);
    return { supplier, partner: name ? `${name} (${supplier})` : supplier, paid, posted };
  });
  report(run, partnerRules['PAY-002'], {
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
        subject: { kind: 'supplier', code: supplier },
      })),
  });
}

async function paidToSuppliers({ books }: Run) {
  const paid = new Map<string, number>();
  for (const { supplier_id, account_id, indicator, amount } of await books.paymentSums()) {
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
