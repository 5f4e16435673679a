import { balanceRules } from '../checks/balance.ts';
import { balanceAnomalyRules } from '../checks/anomalies/balances.ts';
import { invoiceNumberRules } from '../checks/anomalies/invoiceNumbers.ts';
import { invoicedSalesRules } from '../checks/anomalies/invoicedSales.ts';
import { partnerInvoiceRules } from '../checks/anomalies/partnerInvoices.ts';
import { postingDateRules } from '../checks/anomalies/postingDates.ts';
import { staffRules } from '../checks/anomalies/staff.ts';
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
import { partnerRiskRules } from '../checks/risk/partners.ts';
import { personalExpenseRules } from '../checks/risk/personalExpenses.ts';
import { roundAmountRules } from '../checks/risk/roundAmounts.ts';
import { weekendRules } from '../checks/risk/weekends.ts';
import { zeroBalanceRules } from '../checks/risk/zeroBalancePartners.ts';
import { anafTestRules } from './anafTests.ts';
import { invoiceRules } from './invoices.ts';
import { ledgerRules } from './ledger.ts';
import { partnerRules } from './partners.ts';
import type { Rule } from './rule.ts';
import { vatRules } from './vat.ts';

/** All rules, group by group, as the checks that report them bring them. */
export const ruleBook: readonly Rule[] = [
  balanceRules,
  ledgerRules,
  vatRules,
  invoiceRules,
  partnerRules,
  anafTestRules,
  anafSupplierRules,
  onrcPartnerRules,
  viesSupplierRules,
  relatedPartyRules,
  companyTaxTypeRules,
  accountingAlertRules,
  antiFraudRules,
  companyLawRules,
  dividendTaxRules,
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
].flatMap((group) => Object.values<Rule>(group));

/** Two rules may share a code. Without a category, or in one that lacks the code, the first counts. */
export function findRule(code: string, category?: string | null): Rule | undefined {
  return byKey.get(`${category}:${code}`) ?? byKey.get(code);
}

const byKey = new Map<string, Rule>();
for (const rule of ruleBook) {
  byKey.set(`${rule.category}:${rule.code}`, rule);
  if (!byKey.has(rule.code)) byKey.set(rule.code, rule);
}
