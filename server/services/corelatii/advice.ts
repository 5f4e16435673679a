import type { Rule } from './rules/rule.ts';

/** Readers that want the details as plain text cut them at the opening tag: a block always comes last. */
export const suggestionStart = '<div class="cv-tips">';

/** The likely causes and remedies of a rule, with those that hold for the accounts of its findings; "" without any. */
export function buildSuggestions(
  { tips = [] }: Pick<Rule, 'tips'>,
  rows: { account_id: string }[] = [],
): string {
  const isListed = (account: string) => rows.some(({ account_id }) => account_id.startsWith(account));
  const items = tips.flatMap((tip) => {
    if (typeof tip === 'string') return `<li>${tip}</li>`;
    return tip.accounts.some(isListed) ? `<li>${tip.tip}</li>` : [];
  });
  if (items.length === 0) return '';
  return `${suggestionStart}<div class="cv-tips-title">💡 Posibile cauze și soluții</div><ul>${items.join('')}</ul></div>`;
}
