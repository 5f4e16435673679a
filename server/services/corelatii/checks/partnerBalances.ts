import { round2 } from '../../../utils/money.ts';
import { partnerRules } from '../rules/partners.ts';
import {
  addBalances,
  escaped,
  exceeds,
  isOwed,
  pageMarker,
  plain,
  report,
  type Account,
  type Balances,
  type Notice,
  type PartnerBalances,
  type PartnerKind,
  type Run,
} from './shared.ts';

/** FRN-001: the suppliers on an account close with what the account itself closes with. */
export async function verifySupplierBalances(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const suppliers = sumsByAccount(await books.suppliers.balances());
  report(run, partnerRules['FRN-001'], {
    findings: compare('suppliers', suppliers, await books.chartOfAccounts())
      .filter(({ closing }) => exceeds(closing.difference, tolerance))
      .map(({ account, closing: { synthetic, analytic, difference } }) => ({
        title: plain`Sold analitic furnizori ≠ sold sintetic cont ${account}`,
        details:
          escaped`Cont ${account}: Total furnizori analitic=${analytic}, Sold sintetic=${synthetic} ` +
          escaped`(diferență: ${difference}).` +
          pageMarker('COMPARE', 'suppliers', account),
        expected: synthetic,
        found: analytic,
        subject: { kind: 'account', code: account },
      })),
    allClear: suppliers.size > 0 && { details: `Verificat pe ${suppliers.size} conturi` },
  });
}

/** CLI-001 and CLI-002: the customers on an account open and close with what the account itself does. */
export async function verifyCustomerBalances(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const customers = sumsByAccount(await books.customers.balances());
  const differing = compare('customers', customers, await books.chartOfAccounts())
    .flatMap(({ account, opening, closing }) => [
      { account, rule: partnerRules['CLI-001'], sign: 'SI', name: 'inițial', kind: 'si', ...opening },
      { account, rule: partnerRules['CLI-002'], sign: 'SF', name: 'final', kind: 'sf', ...closing },
    ])
    .filter(({ difference }) => exceeds(difference, tolerance));

  for (const { account, rule, sign, name, kind, synthetic, analytic, difference } of differing) {
    const findings: Notice = {
      title: plain`${sign} clienți ≠ ${sign} balanță cont ${account}`,
      details:
        escaped`Sold ${name} analitic clienți: ${analytic}, sold ${name} sintetic: ${synthetic} ` +
        escaped`(diferență: ${difference}).` +
        pageMarker('COMPARE', 'customers', account, kind),
      expected: synthetic,
      found: analytic,
      subject: { kind: 'account', code: account },
    };
    report(run, rule, { findings });
  }
  if (differing.length > 0 || customers.size === 0) return;
  report(run, partnerRules['CLI-001'], { allClear: { details: `Verificat pe ${customers.size} conturi` } });
}

/** The partners' balances by the account that carries them. */
function sumsByAccount(partners: Map<string, PartnerBalances>): Map<string, Balances> {
  const accounts = new Map<string, Balances>();
  for (const partner of partners.values()) {
    if (partner.account_id === '') continue;
    const sum = accounts.get(partner.account_id);
    if (sum) addBalances(sum, partner);
    else accounts.set(partner.account_id, { ...partner });
  }
  return accounts;
}

/** The partners' balances beside those of their accounts; what is owed counts on the credit side. */
function compare(kind: PartnerKind, partners: Map<string, Balances>, chart: Account[]) {
  const accounts = new Map<string, Balances>(chart.map((account) => [account.account_id, account]));
  return [...partners].flatMap(([account, analytic]) => {
    const synthetic = accounts.get(account);
    if (!synthetic) return [];
    const sign = isOwed(kind, account) ? -1 : 1;
    const both = (net: (balances: Balances) => number) => {
      const [stated, summed] = [round2(sign * net(synthetic)), round2(sign * net(analytic))];
      return { synthetic: stated, analytic: summed, difference: round2(stated - summed) };
    };
    const opening = both(({ sid, sic }) => sid - sic);
    const closing = both(({ sfd, sfc }) => sfd - sfc);
    return [{ account, opening, closing }];
  });
}
