import type { Database } from '../../../../config/database.ts';
import type { Results } from '../../results.ts';
import { accountInChart, accountNotPartners, noRevenueDebited, revenueOrExpense } from './accounts.ts';
import { debitRate, lineValue, noRateForLei, purchaseRate } from './amounts.ts';
import { applyRules } from './applyRules.ts';
import { partnerIsAnother, partnerNamed, supplierPrefix } from './partnerCodes.ts';
import type { Company, Rule, Run } from './rule.ts';
import {
  codeFitsType,
  debtWithoutTax,
  invoicedWithTax,
  postedWithTax,
  revenueTaxStated,
  typeFitsAccount,
} from './taxes.ts';

/** The lines of invoices and journal: their accounts, partner codes, tax fields and amounts. */
export async function verifyConturiEronateInFacturi(
  db: Database,
  importId: number,
  results: Results,
): Promise<void> {
  const company = await db.get<Company>('SELECT cui, company_tax_type FROM imports WHERE id = ?', [importId]);
  const run = { db, importId, results, company };
  await applyRules(run, rulesOf(run));
}

/** In the order of their results. */
function rulesOf(run: Run): Rule[] {
  return [
    accountInChart(run),
    accountNotPartners,
    noRevenueDebited,
    purchaseRate,
    noRateForLei,
    lineValue,
    supplierPrefix,
    partnerNamed,
    ...partnerIsAnother(run),
    ...revenueTaxStated,
    debitRate(),
    debtWithoutTax(run),
    postedWithTax(run),
    invoicedWithTax,
    revenueOrExpense,
    codeFitsType,
    typeFitsAccount,
  ];
}
