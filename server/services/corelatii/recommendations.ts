import { textOfHtml } from '../../utils/html.ts';
import type { ResultGroup } from './resultGroups.ts';
import { findRule } from './rules/index.ts';

export interface Recommendation {
  /** The rule, or those that share it; null where there is advice on none. */
  about: string | null;
  tips: string[];
}

interface Advised {
  code: string;
  name: string;
  tips: string[];
}

/**
 * What an accountant does about the findings: the advice of each rule that reported one, errors first, and a general
 * one where a rule has none of its own.
 */
export function recommendationsFor(
  groups: Pick<ResultGroup, 'status' | 'categorie' | 'codes'>[],
  general = 'Verificați constatările, corectați ce este greșit și încărcați din nou fișierul.',
): Recommendation[] {
  const rules = new Set(
    groups
      .filter(isProblem)
      .flatMap(({ categorie, codes }) =>
        codes.size > 0 ? [...codes].map((code) => findRule(code, categorie)) : [undefined],
      ),
  );
  const advised = [...rules].flatMap((rule): Advised[] => {
    // What holds for some accounts only stands with the findings, in the application.
    const tips = (rule?.tips ?? []).filter((tip) => typeof tip === 'string').map(plainAdvice);
    return rule && tips.length > 0 ? [{ code: rule.code, name: rule.title ?? rule.category, tips }] : [];
  });
  // Twins, such as those of purchases and sales, share theirs.
  const isTwinOf = (one: Advised) => (other: Advised) =>
    one.name === other.name && one.tips.join() === other.tips.join();
  const advice = advised
    .filter((one, place) => advised.findIndex(isTwinOf(one)) === place)
    .map((one) => {
      const codes = advised.filter(isTwinOf(one)).map(({ code }) => code);
      return { about: `${codes.join(', ')} — ${one.name}`, tips: one.tips };
    });
  if (advised.length === rules.size) return advice;
  return [...advice, { about: advice.length > 0 ? 'Celelalte constatări' : null, tips: [general] }];
}

export const isProblem = ({ status }: Pick<ResultGroup, 'status'>) =>
  status === 'eroare' || status === 'avertisment';

/** Words in bold or with a link are part of their sentence: no blank stands for their tags. */
const plainAdvice = (tip: string) => textOfHtml(tip.replace(/<\/?(?:strong|em|code|a)\b[^>]*>/g, ''));
