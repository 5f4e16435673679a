import { balanceRules } from '../checks/balance.ts';
import { anomalyRules } from './anomalies.ts';
import { anafTestRules } from './anafTests.ts';
import { invoiceRules } from './invoices.ts';
import { ledgerRules } from './ledger.ts';
import { partnerRules } from './partners.ts';
import { registryRules } from './registry.ts';
import { riskRules } from './risk.ts';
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
  registryRules,
  riskRules,
  anomalyRules,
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
