import type { ImportRow } from '../../../../../contract/imports.ts';

/** The imports whose company code or name holds the text, which needs two characters to say anything. */
export function findMatches(imports: readonly ImportRow[], search: string): number[] {
  const text = search.toLowerCase();
  if (text.length < 2) return [];
  return imports
    .filter(({ cui, company_name }) =>
      [cui, company_name].some((value) => (value ?? '').toLowerCase().includes(text)),
    )
    .map(({ id }) => id);
}
