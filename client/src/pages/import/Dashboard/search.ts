import type { ImportRow } from '../../../../../contract/imports.ts';
import { holdsText } from '../../../../../contract/searchText.ts';

/** The imports whose company code or name holds the text, which needs two characters to say anything. */
export function findMatches(imports: readonly ImportRow[], text: string): number[] {
  if (text.length < 2) return [];
  return imports.filter(({ cui, company_name }) => holdsText(text, [cui, company_name])).map(({ id }) => id);
}
