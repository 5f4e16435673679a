/*
 * Compares, account by account, what the partners add up to with the balance that the chart of
 * accounts states, and reports differences beyond the run's tolerance. Both checks take the same
 * path: sumsByAccount folds the partners into one total per account, compare sets that total
 * beside the account's own balance, and the check words the pairs that differ. Suppliers are
 * checked on closing balances, customers on opening and closing ones. An all-clear is offered only
 * if at least one account was compared.
 */
import { inTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import {
  addBalances,
  counted,
  exceeds,
  isOwed,
  markup,
  pageMarker,
  report,
  reportEach,
  reportFinding,
  rulesOf,
  text,
  type Account,
  type Balances,
  type PartnerBalances,
  type PartnerKind,
  type Run,
} from './shared.ts';

const analyticAccounts = 'OMFP 1802/2014 - Conturi sintetice și analitice';

/**
 * tipsOn is declared further down and can be called here only because function declarations are
 * hoisted; a const arrow would fail while the module loads. CLI-002 has no all-clear of its own,
 * since the one under CLI-001 covers both customer rules.
 */
export const partnerBalanceRules = rulesOf({
  'FRN-001': {
    finds: 'Suma soldurilor pe furnizori diferă de soldul contului din balanță.',
    needs: 'whole ledger',
    category: 'Furnizori',
    status: 'avertisment',
    law: analyticAccounts,
    allClear: {
      title: 'Solduri finale analitice furnizori concordă cu soldurile sintetice',
      law: 'OMFP 1802/2014',
    },
    tips: tipsOn('furnizorilor', 'furnizor', 'Suppliers'),
  },
  'CLI-001': {
    finds: 'Suma soldurilor inițiale pe clienți diferă de soldul inițial al contului din balanță.',
    needs: 'whole ledger',
    category: 'Erori corelații',
    law: analyticAccounts,
    allClear: { title: 'Solduri analitice clienți concordă cu soldurile sintetice', law: 'OMFP 1802/2014' },
    tips: tipsOn('clienților', 'client', 'Customers'),
  },
  'CLI-002': {
    finds: 'Suma soldurilor finale pe clienți diferă de soldul final al contului din balanță.',
    needs: 'whole ledger',
    category: 'Erori corelații',
    law: analyticAccounts,
    tips: tipsOn('clienților', 'client', 'Customers'),
  },
});

function tipsOn(all: string, one: string, section: string): string[] {
  return [
    `Comparați <strong>balanța analitică</strong> a ${all} din programul de contabilitate cu soldurile din fișier: un partener lipsește sau are alt sold.`,
    `Căutați în fișa contului note fără ${one}: intră în soldul contului, dar în al niciunui partener.`,
    `Verificați în secțiunea <code>${section}</code> dacă lipsesc parteneri cu sold și fără mișcări în această lună.`,
  ];
}

/** FRN-001: the suppliers on an account close with what the account itself closes with. */
export async function verifySupplierBalances(run: Run): Promise<void> {
  // The account's balance is the expected value and the partners' sum the found one. With 1000 on
  // the account and partners of 600 and 300, analytic is 900 and difference is 100, so a partner
  // missing from the file shows up as a positive difference on an ordinary balance.
  const { tolerance, books } = run;
  const suppliers = await sumsByAccount(await books.suppliers.balances());
  const compared = await compare('suppliers', suppliers, await books.chartOfAccounts());
  await reportEach(
    run,
    partnerBalanceRules['FRN-001'],
    compared,
    ({ account, closing: { synthetic, analytic, difference } }) =>
      exceeds(difference, tolerance)
        ? {
            title: text`Sold analitic furnizori ≠ sold sintetic cont ${account}`,
            details:
              markup`Cont ${account}: Total furnizori analitic=${analytic}, Sold sintetic=${synthetic} ` +
              markup`(diferență: ${difference}).` +
              pageMarker('COMPARE', 'suppliers', account),
            expected: synthetic,
            found: analytic,
            subject: { kind: 'account', code: account },
          }
        : null,
    compared.length > 0 && { details: `Verificat pe ${counted(compared.length, 'cont', 'conturi')}` },
  );
}

/** CLI-001 and CLI-002: the customers on an account open and close with what the account itself does. */
export async function verifyCustomerBalances(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const customers = await sumsByAccount(await books.customers.balances());
  const compared = await compare('customers', customers, await books.chartOfAccounts());
  // Turns each account into two entries, one for the opening and one for the closing balance, so a
  // single filter and a single report serve both rules. An account can therefore yield no finding,
  // one or two; kind goes into the page marker and keeps the two apart.
  const differing = compared
    .flatMap(({ account, opening, closing }) => [
      { account, rule: partnerBalanceRules['CLI-001'], sign: 'SI', name: 'inițial', kind: 'si', ...opening },
      { account, rule: partnerBalanceRules['CLI-002'], sign: 'SF', name: 'final', kind: 'sf', ...closing },
    ])
    .filter(({ difference }) => exceeds(difference, tolerance));

  await inTurns(differing, ({ account, rule, sign, name, kind, synthetic, analytic, difference }) => {
    reportFinding(run, rule, {
      title: text`${sign} clienți ≠ ${sign} balanță cont ${account}`,
      details:
        markup`Sold ${name} analitic clienți: ${analytic}, sold ${name} sintetic: ${synthetic} ` +
        markup`(diferență: ${difference}).` +
        pageMarker('COMPARE', 'customers', account, kind),
      expected: synthetic,
      found: analytic,
      subject: { kind: 'account', code: account },
    });
  });
  // The all-clear speaks for opening and closing balances together, so one difference at either
  // end withholds it. It is also withheld when no account could be compared, as nothing was
  // verified then.
  if (differing.length > 0 || compared.length === 0) return;
  report(run, partnerBalanceRules['CLI-001'], {
    allClear: { details: `Verificat pe ${counted(compared.length, 'cont', 'conturi')}` },
  });
}

/** The partners' balances by the account that carries them. */
async function sumsByAccount(partners: Map<string, PartnerBalances>): Promise<Map<string, Balances>> {
  const accounts = new Map<string, Balances>();
  await inTurns(partners.values(), (partner) => {
    // A partner without an account has no balance to be compared with, so he stays out of the
    // sums.
    if (partner.account_id === '') return;
    // addBalances changes the sum in place. That is why the first partner of an account goes into
    // the map as a copy: storing the partner himself would let later additions alter the record
    // that the books handed out.
    const sum = accounts.get(partner.account_id);
    if (sum) addBalances(sum, partner);
    else accounts.set(partner.account_id, { ...partner });
  });
  return accounts;
}

/**
 * An account that some partner carries and that the chart also lists; no other account gets this
 * far.
 */
interface Compared {
  account: string;
  opening: Pair;
  closing: Pair;
}

/**
 * difference is synthetic minus analytic, and all three are rounded. compare turns the signs, so a
 * balance on the account's usual side is positive.
 */
interface Pair {
  synthetic: number;
  analytic: number;
  difference: number;
}

/** The partners' balances beside those of their accounts; what is owed counts on the credit side. */
async function compare(
  kind: PartnerKind,
  partners: Map<string, Balances>,
  chart: Account[],
): Promise<Compared[]> {
  // Indexed by id for the lookups below; if the chart held the same id twice, the later row would
  // win.
  const accounts = new Map<string, Balances>(chart.map((account) => [account.account_id, account]));
  const compared: Compared[] = [];
  await inTurns(partners, ([account, analytic]) => {
    const synthetic = accounts.get(account);
    if (!synthetic) return;
    // An owed account that closes with debit 200 and credit 1200 nets to -1000 and is shown as
    // 1000. The sign applies to both amounts, so it changes the direction of the difference but
    // not its size.
    const sign = isOwed(kind, account) ? -1 : 1;
    const both = (net: (balances: Balances) => number): Pair => {
      // Both amounts are rounded before they are subtracted and the result is rounded again,
      // because binary fractions leave residue: 0.3 - 0.1 gives 0.19999999999999998, which could
      // tip a comparison with the tolerance.
      const [stated, summed] = [round2(sign * net(synthetic)), round2(sign * net(analytic))];
      return { synthetic: stated, analytic: summed, difference: round2(stated - summed) };
    };
    const opening = both(({ sid, sic }) => sid - sic);
    const closing = both(({ sfd, sfc }) => sfd - sfc);
    compared.push({ account, opening, closing });
  });
  return compared;
}
