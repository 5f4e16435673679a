/*
 * Totals the payments section for information, and reports the suppliers for whom that section and
 * the journal disagree on what was paid. The totals come from grouped database rows that arrive in
 * slices and are netted per partner in memory. For the comparison, supplierPayments gathers both
 * amounts and agree judges them, while the code here only words the suppliers that differ.
 */
import { round2 } from '../../../utils/money.ts';
import { markup, named, pageMarker, report, reportEach, rulesOf, text, type Run } from './shared.ts';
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
  let [debit, credit] = [0, 0];
  const ofPartners = new Map<string, number>();
  // Grouping is by both ids, so one partner can come back in several rows, for instance a supplier
  // combined with different customer ids. That is why the map below adds to what it already holds.
  for await (const rows of run.books.paymentSlices<{ partner: string; received: number; paid: number }>({
    select: `CASE WHEN line.supplier_id <> '' THEN line.supplier_id ELSE line.customer_id END AS partner,
      SUM(CASE WHEN line.amount > 0 THEN line.amount ELSE 0 END) AS received,
      SUM(CASE WHEN line.amount < 0 THEN -line.amount ELSE 0 END) AS paid`,
    where: 'line.counts = 1',
    groupBy: 'line.supplier_id, line.customer_id',
  })) {
    for (const { partner, received, paid } of rows) {
      // What a partner gave back is taken off; payments that name nobody have nothing to do with each other.
      if (partner !== '') ofPartners.set(partner, (ofPartners.get(partner) ?? 0) + received - paid);
      else [debit, credit] = [debit + received, credit + paid];
    }
  }
  // Each partner ends up on one side only, by his net: 100 received and 130 paid make -30, which
  // adds 30 to credit and nothing to debit.
  for (const amount of ofPartners.values()) {
    if (amount > 0) debit += amount;
    else credit -= amount;
  }
  // The test is on rounded totals, so amounts that cancel out except for floating-point residue
  // produce no summary of zeros.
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
  // Suppliers whose amounts agree are dropped here, so the callback below returns a finding for
  // every supplier it gets.
  const differing = [...(await supplierPayments(run))].filter(([, payments]) => !agree(payments, tolerance));
  await reportEach(
    run,
    paymentRules['PAY-002'],
    differing,
    ([supplier, { accounts, paid, posted }]) => {
      const partner = named(names.get(supplier), supplier);
      // agree has already judged the signed amounts, so dropping the sign here affects only what
      // is shown.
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
    },
    false,
  );
}
