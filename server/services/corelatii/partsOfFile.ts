import type { ImportRow } from '../../../contract/imports.ts';
import { hasLedger } from '../books/index.ts';
import type { Rule } from './rules/rule.ts';

/**
 * Tells the rules for which the file holds enough: a segment may lack what a rule compares it with.
 * Null when it holds enough for all.
 */
export function groundsIn(file: Pick<ImportRow, 'header_comment' | 'total_segments'>) {
  const isWhole = (file.total_segments ?? 1) <= 1;
  if (hasLedger(file) && isWhole) return null;
  return ({ needs }: Pick<Rule, 'needs'> = {}): boolean =>
    needs === 'header' || (hasLedger(file) && needs !== 'all sections');
}
