import { textOfHtml } from '../../utils/html.ts';
import type { ResultGroup } from './resultGroups.ts';
import { findRule } from './rules/index.ts';

export interface Recommendation {
  about: string;
  tips: string[];
}

/** What an accountant does about the findings: the advice of each rule that reported one, errors first. */
export function recommendationsFor(
  groups: Pick<ResultGroup, 'status' | 'categorie' | 'codes'>[],
): Recommendation[] {
  const rules = groups
    .filter(isProblem)
    .flatMap(({ categorie, codes }) => [...codes].map((code) => findRule(code, categorie)));
  return [...new Set(rules)].flatMap((rule) => {
    // What holds for some accounts only stands with the findings, in the application.
    const tips = (rule?.tips ?? []).filter((tip) => typeof tip === 'string').map(plainAdvice);
    return rule && tips.length > 0 ? { about: `${rule.code} — ${rule.title ?? rule.category}`, tips } : [];
  });
}

/** Where no rule has advice of its own. */
export const generalRecommendation =
  'Verificați constatările, corectați ce este greșit și încărcați din nou fișierul.';

export const isProblem = ({ status }: Pick<ResultGroup, 'status'>) =>
  status === 'eroare' || status === 'avertisment';

/** Words in bold or with a link are part of their sentence: no blank stands for their tags. */
const plainAdvice = (tip: string) => textOfHtml(tip.replace(/<\/?(?:strong|em|code|a)\b[^>]*>/g, ''));
