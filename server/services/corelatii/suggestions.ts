import type { Results } from './results.ts';
import { findRule, ruleBook } from './rules/index.ts';
import { ledgerRules } from './rules/ledger.ts';
import type { Rule } from './rules/rule.ts';

/** Appends to every error and warning the causes and remedies of its rule, unless it brought its own. */
export function enrichResultsWithTips(results: Results): void {
  for (const result of results) {
    if (result.status !== 'eroare' && result.status !== 'avertisment') continue;
    const block = tipsByCode(result.cod_regula, result.categorie);
    if (block === '' || result.detalii?.includes('cv-tips')) continue;
    result.detalii = (result.detalii ?? '') + block;
  }
}

/** The block of a rule; "" where it has no tips. */
export function tipsByCode(codRegula: string | null, categorie?: string | null): string {
  const rule = codRegula ? findRule(codRegula, categorie) : undefined;
  return (rule && blocks.get(rule)) ?? '';
}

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
