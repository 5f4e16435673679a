import { round2 } from '../../../utils/money.ts';
import {
  addBalances,
  escaped,
  exceeds,
  pageMarker,
  plain,
  report,
  startsWithAny,
  type Account,
  type Balances,
  type PartnerBalances,
  type Run,
} from './shared.ts';

const law = 'OMFP 1802/2014 - Conturi sintetice și analitice';

/** FRN-001: the suppliers on an account close with what the account itself closes with. */
export async function verifySupplierBalances({ tolerance, results, books }: Run): Promise<void> {
  const suppliers = sumsByAccount(await books.suppliers.balances());
  const isOwed = (account: string) => startsWithAny(account, ['401', '403', '404', '405', '408', '419']);
  report(results, {
    code: 'FRN-001',
    category: 'Furnizori',
    status: 'avertisment',
    law,
    findings: compare(suppliers, await books.chartOfAccounts(), isOwed)
      .filter(({ closing }) => exceeds(closing.difference, tolerance))
      .map(({ account, closing: { synthetic, analytic, difference } }) => ({
        title: plain`Sold analitic furnizori ≠ sold sintetic cont ${account}`,
        details:
          escaped`Cont ${account}: Total furnizori analitic=${analytic}, Sold sintetic=${synthetic} ` +
          escaped`(diferență: ${difference}).` +
          pageMarker('COMPARE', 'suppliers', account),
        expected: synthetic,
        found: analytic,
      })),
    allClear: suppliers.size > 0 && {
      title: 'Solduri analitice furnizori concordă cu soldurile sintetice',
      details: `Verificat pe ${suppliers.size} conturi`,
      law: 'OMFP 1802/2014',
    },
  });
}

/** CLI-001 and CLI-002: the customers on an account open and close with what the account itself does. */
export async function verifyCustomerBalances({ tolerance, results, books }: Run): Promise<void> {
  const customers = sumsByAccount(await books.customers.balances());
  const isOwed = (account: string) => account.startsWith('419');
  const category = 'Erori corelații';
  const differing = compare(customers, await books.chartOfAccounts(), isOwed)
    .flatMap(({ account, opening, closing }) => [
      { account, code: 'CLI-001', sign: 'SI', name: 'inițial', kind: 'si', ...opening },
      { account, code: 'CLI-002', sign: 'SF', name: 'final', kind: 'sf', ...closing },
    ])
    .filter(({ difference }) => exceeds(difference, tolerance));

  for (const { account, code, sign, name, kind, synthetic, analytic, difference } of differing) {
    const finding = {
      title: plain`${sign} clienți ≠ ${sign} balanță cont ${account}`,
      details:
        escaped`Sold ${name} analitic clienți: ${analytic}, sold ${name} sintetic: ${synthetic} ` +
        escaped`(diferență: ${difference}).` +
        pageMarker('COMPARE', 'customers', account, kind),
      expected: synthetic,
      found: analytic,
    };
    report(results, { code, category, law, findings: finding });
  }
  if (differing.length > 0 || customers.size === 0) return;
  const allClear = {
    title: 'Solduri analitice clienți concordă cu soldurile sintetice',
    details: `Verificat pe ${customers.size} conturi`,
    law: 'OMFP 1802/2014',
  };
  report(results, { code: 'CLI-001', category, allClear });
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
function compare(partners: Map<string, Balances>, chart: Account[], isOwed: (account: string) => boolean) {
  const accounts = new Map<string, Balances>(chart.map((account) => [account.account_id, account]));
  return [...partners].flatMap(([account, analytic]) => {
    const synthetic = accounts.get(account);
    if (!synthetic) return [];
    const sign = isOwed(account) ? -1 : 1;
    const both = (net: (balances: Balances) => number) => {
      const [stated, summed] = [round2(sign * net(synthetic)), round2(sign * net(analytic))];
      return { synthetic: stated, analytic: summed, difference: round2(stated - summed) };
    };
    const opening = both(({ sid, sic }) => sid - sic);
    const closing = both(({ sfd, sfc }) => sfd - sfc);
    return [{ account, opening, closing }];
  });
}
