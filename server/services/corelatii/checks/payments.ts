import { round2 } from '../../../utils/money.ts';
import { markup, named, pageMarker, report, rulesOf, text, type Run } from './shared.ts';
import { agree, supplierPayments } from './supplierPayments.ts';

export const paymentRules = rulesOf({
  'PAY-001': {
    finds: 'Sumar al plăților din fișier.',
    needs: 'documents',
    category: 'Plăți',
    allClear: { title: 'Totaluri plăți', law: 'OMFP 2634/2015' },
  },
  'PAY-002': {
    finds: 'Plăți către furnizori care nu concordă cu rulajul conturilor lor.',
    needs: 'all sections',
    category: 'Erori corelații',
    status: 'avertisment',
    law: 'D.406 ANAF - Secțiunea Payments vs GeneralLedgerEntries',
  },
});

/** PAY-001: what the payments section adds up to, for information: what banks and cash desk took in, and what they paid. */
export async function verifyPayments(run: Run): Promise<void> {
  const amounts = (await run.books.payments()).map(({ amount }) => amount);
  const total = (sign: 1 | -1) => amounts.reduce((sum, amount) => sum + Math.max(sign * amount, 0), 0);
  const [debit, credit] = [total(1), total(-1)];
  report(run, paymentRules['PAY-001'], {
    allClear: (round2(debit) > 0 || round2(credit) > 0) && {
      details: markup`Total debit plăți: ${debit}, Total credit plăți: ${credit}`,
    },
  });
}

/** PAY-002: what a supplier was paid is posted on his accounts. */
export async function verifyPaymentsVsJournal(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const names = await books.suppliers.names();
  const differing = [...(await supplierPayments(run))].filter(([, payments]) => !agree(payments, tolerance));
  report(run, paymentRules['PAY-002'], {
    findings: differing.map(([supplier, { accounts, paid, posted }]) => {
      const partner = named(names.get(supplier), supplier);
      const [inSection, inJournal] = [Math.abs(round2(paid)), Math.abs(round2(posted))];
      return {
        title: text`Plăți furnizor ${partner} neconcordante`,
        details:
          markup`${partner}: secțiunea Payments are plăți de ${inSection} RON, iar notele de plată din jurnal ` +
          markup`${inJournal} RON pe contul ${[...accounts].join(', ')}.` +
          pageMarker('PAYDETAIL', supplier),
        expected: inSection,
        found: inJournal,
        subject: { kind: 'supplier', code: supplier },
      };
    }),
  });
}
