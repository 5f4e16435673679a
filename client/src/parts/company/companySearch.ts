import type { CompanySearch } from '../../../../contract/partners.ts';
import { holdsText } from '../../../../contract/searchText.ts';
import { digitsOfCode, isValidRoCui, typedCui } from '../../../../contract/companyCodes.ts';

export type Company = Pick<CompanySearch, 'cui' | 'denumire'>;

/** What a submitted text asks for: a company, a choice among several, or other words. */
export type SearchOutcome = { company: Company } | { choose: true } | { error: string };

/** A text that begins as a code keeps only its digits; a name stays as typed. */
export function cleanedSearch(text: string): string {
  return /^\s*(\d|$)/.test(text) ? digitsOfCode(text) : text;
}

export function isCompanyName(text: string): boolean {
  return /^[a-zăâîșț]/i.test(text.trim()) && !isCode(text);
}

/** Companies write theirs with RO before it, and with spaces or points in it. */
const isCode = (text: string) => /^\s*(RO)?[\s.]*\d[\d\s.]*$/i.test(text);

/** The companies searched before, newest first, each once. */
export function searchedCompanies(history: CompanySearch[]): Company[] {
  const byCode = new Map<string, Company>();
  for (const search of history) {
    if (search.cui && !byCode.has(search.cui)) byCode.set(search.cui, search);
  }
  return [...byCode.values()];
}

export function suggestedCompanies(text: string, companies: Company[]): Company[] {
  const wanted = isCode(text) ? digitsOfCode(text) : text.trim();
  return companies.filter(({ cui, denumire }) => holdsText(wanted, [cui, denumire])).slice(0, 8);
}

export function searchOutcome(text: string, suggestions: Company[]): SearchOutcome {
  if (isCompanyName(text)) {
    const [company] = suggestions;
    if (!company) return { error: unknownName };
    return suggestions.length === 1 ? { company } : { choose: true };
  }
  const cui = typedCui(text);
  if (cui === null) {
    return { error: 'Introduceți un CUI valid (2-10 cifre) sau un nume de firmă.' };
  }
  if (!isValidRoCui(cui)) {
    return { error: `CUI invalid: ${cui} nu este un cod fiscal valid (cifră de control greșită).` };
  }
  return { company: { cui, denumire: '' } };
}

export const unknownName = 'Firma nu există în căutările tale anterioare.';
