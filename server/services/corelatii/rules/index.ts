import { anomalyRules } from './anomalies.ts';
import { anafTestRules } from './anafTests.ts';
import { invoiceRules } from './invoices.ts';
import { ledgerRules } from './ledger.ts';
import { partnerRules } from './partners.ts';
import { registryRules } from './registry.ts';
import { riskRules } from './risk.ts';
import type { Rule } from './rule.ts';
import { vatRules } from './vat.ts';

/** All rules, group by group. */
export const ruleBook: readonly Rule[] = [
  ...Object.values(ledgerRules),
  ...Object.values(vatRules),
  ...Object.values(invoiceRules),
  ...Object.values(partnerRules),
  ...Object.values(anafTestRules),
  ...Object.values(registryRules),
  ...Object.values(riskRules),
  ...Object.values(anomalyRules),
];

/** Two rules may share a code. Without a category, or in one that lacks the code, the first counts. */
export function findRule(code: string, category?: string | null): Rule | undefined {
  return byKey.get(`${category}:${code}`) ?? byKey.get(code);
}

const byKey = new Map<string, Rule>();
for (const rule of ruleBook) {
  byKey.set(`${rule.category}:${rule.code}`, rule);
  if (!byKey.has(rule.code)) byKey.set(rule.code, rule);
}
