import { groupedBy } from '../../utils/lists.ts';
import { plainText } from '../corelatii/resultGroups.ts';
import { ruleBook } from '../corelatii/rules/index.ts';
import type { Rule } from '../corelatii/rules/rule.ts';

/** What the rule book says of the codes in these texts, the first ones first; "" where they name none. */
export function namedRules(texts: readonly string[]): string {
  // Split, not searched: a question may be megabytes long.
  const words = texts.flatMap((text) => text.toUpperCase().split(/[^A-Z0-9-]+/));
  const known = [...new Set(words)].flatMap((code) => byCode.get(code) ?? []).slice(0, mostRules);
  return known.length === 0 ? '' : ['## Cartea regulilor', ...known.map(described)].join('\n\n');
}

const mostRules = 10;

/** Some share a code. */
const byCode = groupedBy(ruleBook, ({ code }) => code);

function described({ code, category, finds, law, tips = [] }: Rule): string {
  const advice = tips.map((tip) => `- ${plainText(typeof tip === 'string' ? tip : tip.tip)}`);
  return [
    `**${code}** (${category}): ${finds}`,
    ...(law ? [`Temei legal: ${law}`] : []),
    ...(advice.length > 0 ? ['Cauze posibile și soluții:', ...advice] : []),
  ].join('\n');
}
