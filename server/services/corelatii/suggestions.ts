import { buildSuggestions } from './advice.ts';
import type { VerificationResult } from './results.ts';
import { findRule, ruleBook } from './rules/index.ts';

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
  return buildSuggestions(rule, [{ account_id: subject.code }]);
}

type TippedResult = Pick<VerificationResult, 'cod_regula' | 'subject'> & { categorie?: string };

/** Written once: a million results may share a block. */
const blocks = new Map(ruleBook.map((rule) => [rule, buildSuggestions(rule)]));
