/*
 * Joins the rule groups that the check modules and the e-invoice rules export into one flat list,
 * then indexes that list for lookup by code. Loading runs in a fixed order: the imported groups
 * are evaluated first, ruleBook flattens them, and the loop at the end fills the map that findRule
 * reads. The order of the groups matters, because when two rules share a code the one from the
 * earlier group answers a lookup by code alone. A group that is imported but not put in the array
 * is neither listed in ruleBook nor found by findRule.
 */
import { accountRules } from '../checks/accounts.ts';
import { currencyTestRules } from '../checks/anafTests/currencies.ts';
import { masterFileTestRules } from '../checks/anafTests/masterFiles.ts';
import { percentageTestRules } from '../checks/anafTests/percentages.ts';
import { taxTestRules } from '../checks/anafTests/taxes.ts';
import { balanceAnomalyRules } from '../checks/anomalies/balances.ts';
import { invoicedSalesRules } from '../checks/anomalies/invoicedSales.ts';
import { invoiceNumberRules } from '../checks/anomalies/invoiceNumbers.ts';
import { partnerInvoiceRules } from '../checks/anomalies/partnerInvoices.ts';
import { postingDateRules } from '../checks/anomalies/postingDates.ts';
import { staffRules } from '../checks/anomalies/staff.ts';
import { balanceRules } from '../checks/balance.ts';
import { continuityRules } from '../checks/continuity.ts';
import { correlationRules } from '../checks/correlation.ts';
import { duplicateRules } from '../checks/duplicateInvoices.ts';
import { assetRules } from '../checks/fixedAssets.ts';
import { invoiceAccountRules } from '../checks/invoiceAccounts/accounts.ts';
import { invoiceAmountRules } from '../checks/invoiceAccounts/amounts.ts';
import { partnerCodeRules } from '../checks/invoiceAccounts/partnerCodes.ts';
import { invoiceTaxRules } from '../checks/invoiceAccounts/taxes.ts';
import { journalRules } from '../checks/journal.ts';
import { legalRules } from '../checks/legal.ts';
import { partnerBalanceRules } from '../checks/partnerBalances.ts';
import { paymentRules } from '../checks/payments.ts';
import { anafSupplierRules } from '../checks/registry/anafSuppliers.ts';
import { companyTaxTypeRules } from '../checks/registry/companyTaxType.ts';
import { onrcPartnerRules } from '../checks/registry/onrcPartners.ts';
import { relatedPartyRules } from '../checks/registry/relatedParties.ts';
import { viesSupplierRules } from '../checks/registry/viesSuppliers.ts';
import { accountingAlertRules } from '../checks/risk/accountingAlerts.ts';
import { antiFraudRules } from '../checks/risk/antiFraud.ts';
import { cashRules } from '../checks/risk/cash.ts';
import { companyLawRules } from '../checks/risk/companyLaw.ts';
import { completenessRules } from '../checks/risk/completeness.ts';
import { deductibilityRules } from '../checks/risk/deductibility.ts';
import { dividendTaxRules } from '../checks/risk/dividendTax.ts';
import { exemptSupplyRules } from '../checks/risk/exemptSupplies.ts';
import { interimDividendRules } from '../checks/risk/interimDividends.ts';
import { partnerRiskRules } from '../checks/risk/partners.ts';
import { personalExpenseRules } from '../checks/risk/personalExpenses.ts';
import { roundAmountRules } from '../checks/risk/roundAmounts.ts';
import { weekendRules } from '../checks/risk/weekends.ts';
import { zeroBalanceRules } from '../checks/risk/zeroBalancePartners.ts';
import { vatRules } from '../checks/vat.ts';
import { isolatedCheckRules } from '../isolatedChecks.ts';
import { efacturaRules } from './efactura.ts';
import type { Rule } from './rule.ts';

/** All rules, group by group, as the checks that report them bring them. */
export const ruleBook: readonly Rule[] = [
  balanceRules,
  accountRules,
  journalRules,
  correlationRules,
  continuityRules,
  legalRules,
  vatRules,
  invoiceAccountRules,
  invoiceAmountRules,
  partnerCodeRules,
  invoiceTaxRules,
  duplicateRules,
  assetRules,
  partnerBalanceRules,
  paymentRules,
  taxTestRules,
  percentageTestRules,
  masterFileTestRules,
  currencyTestRules,
  anafSupplierRules,
  onrcPartnerRules,
  viesSupplierRules,
  relatedPartyRules,
  companyTaxTypeRules,
  accountingAlertRules,
  antiFraudRules,
  companyLawRules,
  dividendTaxRules,
  interimDividendRules,
  zeroBalanceRules,
  exemptSupplyRules,
  weekendRules,
  cashRules,
  deductibilityRules,
  completenessRules,
  personalExpenseRules,
  roundAmountRules,
  partnerRiskRules,
  invoiceNumberRules,
  postingDateRules,
  invoicedSalesRules,
  partnerInvoiceRules,
  staffRules,
  balanceAnomalyRules,
  isolatedCheckRules,
  efacturaRules,
].flatMap((group) => Object.values<Rule>(group));

/** Two rules may share a code. Without a category, or in one that lacks the code, the first counts. */
export function findRule(code: string, category?: string | null): Rule | undefined {
  // A missing category needs no branch of its own: the first key then reads "undefined:CNT-001" or
  // "null:CNT-001", which misses unless a rule has such a category, and the plain code is tried
  // next. An unknown code misses both times and gives undefined, so callers must handle that.
  return byKey.get(`${category}:${code}`) ?? byKey.get(code);
}

/**
 * Holds two kinds of key side by side, the bare code and the category joined to the code by a
 * colon, so a code must not itself look like such a pair. It is filled while the module loads;
 * calling findRule before this line has run throws a ReferenceError.
 */
const byKey = new Map<string, Rule>();
for (const rule of ruleBook) {
  // Here the last rule wins: a second rule with the same category and code replaces the first.
  // CNT-001 of "Conturi eronate" gets the key "Conturi eronate:CNT-001".
  byKey.set(`${rule.category}:${rule.code}`, rule);
  // Here the first rule wins, so the has test must stay: without it a later group would take over
  // the bare code and change what lookups without a category return.
  if (!byKey.has(rule.code)) byKey.set(rule.code, rule);
}
