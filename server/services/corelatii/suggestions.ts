import type { VerificationResult } from './results.ts';
import { findRule, ruleBook } from './rules/index.ts';
import { ledgerRules } from './rules/ledger.ts';
import type { Rule } from './rules/rule.ts';

/** Appends to every error and warning the causes and remedies of its rule, unless it brought its own. */
export function enrichResultsWithTips(results: VerificationResult[]): void {
  for (const result of results) {
    if (result.status !== 'eroare' && result.status !== 'avertisment') continue;
    const block = tipsFor(result);
    if (block === '' || result.detalii?.includes('cv-tips')) continue;
    result.detalii = (result.detalii ?? '') + block;
  }
}

/** The block of a result's rule, with what holds for the account that it speaks of; "" where there is nothing. */
export function tipsFor({ cod_regula, categorie, subject }: TippedResult): string {
  const rule = cod_regula ? findRule(cod_regula, categorie) : undefined;
  if (!rule) return '';
  if (subject?.kind !== 'account') return blocks.get(rule) ?? '';
  return suggestionBlock(rule, [{ account_id: subject.code }]);
}

type TippedResult = Pick<VerificationResult, 'cod_regula' | 'subject'> & { categorie?: string };

/** What the rows of a collapsible table compare. */
export type TableKind = keyof typeof rulesOfTables;

const rulesOfTables = {
  gla: ledgerRules['CSI-001'],
  suppliers: ledgerRules['CSI-002'],
  customers: ledgerRules['CSI-003'],
  bal: ledgerRules['BAL-001'],
};

/** The likely causes of the differences in a table: the tips of its rule that hold for the accounts in it. */
export function buildSuggestions(kind: TableKind, rows: { account_id: string }[]): string {
  return suggestionBlock(rulesOfTables[kind], rows);
}

/** Readers that want the details as plain text cut them at the opening tag: a block always comes last. */
export const suggestionStart = '<div class="cv-tips">';

function suggestionBlock({ tips = [] }: Rule, rows: { account_id: string }[] = []): string {
  const isListed = (account: string) => rows.some(({ account_id }) => account_id.startsWith(account));
  const items = tips.flatMap((tip) => {
    if (typeof tip === 'string') return `<li>${tip}</li>`;
    return tip.accounts.some(isListed) ? `<li>${tip.tip}</li>` : [];
  });
  if (items.length === 0) return '';
  return `${suggestionStart}<div class="cv-tips-title">💡 Posibile cauze și soluții</div><ul>${items.join('')}</ul></div>`;
}

/** Written once: a million results may share a block. */
const blocks = new Map(ruleBook.map((rule) => [rule, suggestionBlock(rule)]));
