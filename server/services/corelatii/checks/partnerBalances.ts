import type { Database } from '../../../config/database.ts';
import { round2 } from '../../../utils/money.ts';
import { addResult, type Results } from '../results.ts';
import {
  addBalances,
  chartOfAccounts,
  customerBalances,
  pageMarker,
  plainNumber,
  shown,
  shownInHtml,
  startsWithAny,
  supplierBalances,
  type Balances,
  type PartnerBalances,
} from './shared.ts';

const law = 'OMFP 1802/2014 - Conturi sintetice și analitice';

/** FRN-001: the suppliers on an account close with what the account itself closes with. */
export async function verifySupplierBalances(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  const accounts = sumsByAccount(await supplierBalances(db, importId, results));
  const synthetic = await syntheticAccounts(db, importId, results);
  let found = false;
  for (const [account, partners] of accounts) {
    const stated = synthetic.get(account);
    if (!stated) continue;
    const isOwed = startsWithAny(account, ['401', '403', '404', '405', '408', '419']);
    const closing = compare(closingBalance(stated, isOwed), closingBalance(partners, isOwed));
    if (Math.abs(closing.difference) <= tolerance) continue;
    found = true;
    addResult(
      results,
      'Furnizori',
      `Sold analitic furnizori ≠ sold sintetic cont ${shown(account)}`,
      'FRN-001',
      'avertisment',
      `Cont ${shownInHtml(account)}: Total furnizori analitic=${plainNumber(closing.analytic)}, ` +
        `Sold sintetic=${plainNumber(closing.synthetic)} (diferență: ${plainNumber(closing.difference)}).` +
        pageMarker('COMPARE', 'suppliers', account),
      closing.synthetic,
      closing.analytic,
      law,
    );
  }
  if (found || accounts.size === 0) return;
  const title = 'Solduri analitice furnizori concordă cu soldurile sintetice';
  const details = `Verificat pe ${accounts.size} conturi`;
  addResult(results, 'Furnizori', title, 'FRN-001', 'ok', details, null, null, 'OMFP 1802/2014');
}

/** CLI-001 and CLI-002: the customers on an account open and close with what the account itself does. */
export async function verifyCustomerBalances(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  const accounts = sumsByAccount(await customerBalances(db, importId, results));
  const synthetic = await syntheticAccounts(db, importId, results);
  let found = false;
  for (const [account, partners] of accounts) {
    const stated = synthetic.get(account);
    if (!stated) continue;
    const isOwed = account.startsWith('419');
    for (const { code, sign, name, kind, balance } of customerRules) {
      const { synthetic, analytic, difference } = compare(balance(stated, isOwed), balance(partners, isOwed));
      if (Math.abs(difference) <= tolerance) continue;
      found = true;
      addResult(
        results,
        'Erori corelații',
        `${sign} clienți ≠ ${sign} balanță cont ${shown(account)}`,
        code,
        'eroare',
        `Sold ${name} analitic clienți: ${plainNumber(analytic)}, sold ${name} sintetic: ` +
          `${plainNumber(synthetic)} (diferență: ${plainNumber(difference)}).` +
          pageMarker('COMPARE', 'customers', account, kind),
        synthetic,
        analytic,
        law,
      );
    }
  }
  if (found || accounts.size === 0) return;
  const title = 'Solduri analitice clienți concordă cu soldurile sintetice';
  const details = `Verificat pe ${accounts.size} conturi`;
  addResult(results, 'Erori corelații', title, 'CLI-001', 'ok', details, null, null, 'OMFP 1802/2014');
}

const customerRules = [
  { code: 'CLI-001', sign: 'SI', name: 'inițial', kind: 'si', balance: openingBalance },
  { code: 'CLI-002', sign: 'SF', name: 'final', kind: 'sf', balance: closingBalance },
];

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

async function syntheticAccounts(db: Database, importId: number, results: Results) {
  const accounts = await chartOfAccounts(db, importId, results);
  return new Map<string, Balances>(accounts.map((account) => [account.account_id, account]));
}

/** What is owed counts on the credit side, everything else on the debit side. */
function openingBalance({ sid, sic }: Balances, isOwed: boolean): number {
  return round2(isOwed ? sic - sid : sid - sic);
}

function closingBalance({ sfd, sfc }: Balances, isOwed: boolean): number {
  return round2(isOwed ? sfc - sfd : sfd - sfc);
}

function compare(synthetic: number, analytic: number) {
  return { synthetic, analytic, difference: round2(synthetic - analytic) };
}
