import { groupedBy } from '../../utils/lists.ts';
import { plainText } from '../corelatii/resultGroups.ts';
import { ruleBook } from '../corelatii/rules/index.ts';
import type { Rule } from '../corelatii/rules/rule.ts';

/** What the rule book says of the codes in these texts, the first ones first; "" where they name none. */
export function namedRules(texts: readonly string[]): string {
  const codes = new Set<string>();
  for (const text of texts) {
    for (const [code] of text.toUpperCase().matchAll(likeCodes)) if (byCode.has(code)) codes.add(code);
  }
  const known = [...codes].flatMap((code) => byCode.get(code) ?? []).slice(0, mostRules);
  return known.length === 0 ? '' : ['## Cartea regulilor', ...known.map(described)].join('\n\n');
}

const mostRules = 10;
/** A question may be megabytes long, with millions of words or all in one. */
const likeCodes = /(?<![A-Z0-9-])[A-Z0-9]{2,20}-[A-Z0-9-]{2,20}(?![A-Z0-9-])/g;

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
