import { round2 } from '../../../utils/money.ts';
import { partnerRules } from '../rules/partners.ts';
import { escaped, pageMarker, plain, report, type Run } from './shared.ts';
import { agree, supplierPayments } from './supplierPayments.ts';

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

/** PAY-002: what a supplier was paid is posted on his accounts. */
export async function verifyPaymentsVsJournal(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const names = await books.suppliers.names();
  const differing = [...(await supplierPayments(run))].filter(([, payments]) => !agree(payments, tolerance));
  report(run, partnerRules['PAY-002'], {
    findings: differing.map(([supplier, { accounts, paid, posted }]) => {
      const name = names.get(supplier);
      const partner = name ? `${name} (${supplier})` : supplier;
      const [inSection, inJournal] = [Math.abs(round2(paid)), Math.abs(round2(posted))];
      return {
        title: plain`Plăți furnizor ${partner} neconcordante`,
        details:
          escaped`${partner}: secțiunea Payments are plăți de ${inSection} RON, iar notele de plată din jurnal ` +
          escaped`${inJournal} RON pe contul ${[...accounts].join(', ')}.` +
          pageMarker('PAYDETAIL', supplier),
        expected: inSection,
        found: inJournal,
        subject: { kind: 'supplier', code: supplier },
      };
    }),
  });
}
