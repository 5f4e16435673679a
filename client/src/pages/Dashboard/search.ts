import type { ImportRow } from '../../../../contract/imports.ts';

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

/** The match after the one being looked at; after the last comes the first. */
export function nextMatch(matches: readonly number[], current: number | null): number | null {
  return matches[(matches.indexOf(current ?? 0) + 1) % matches.length] ?? null;
}
