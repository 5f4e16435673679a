import { anafTests } from './anafTests.ts';
import { invoices } from './invoices.ts';
import { ledger } from './ledger.ts';
import { partners } from './partners.ts';
import { registry } from './registry.ts';
import type { Rule } from './rule.ts';
import { vat } from './vat.ts';

/** All rules, group by group. */
export const ruleBook: readonly Rule[] = [
  ...Object.values(ledger),
  ...Object.values(vat),
  ...Object.values(invoices),
  ...Object.values(partners),
  ...Object.values(anafTests),
  ...Object.values(registry),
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
