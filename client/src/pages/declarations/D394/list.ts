import type { DeclarationImport } from '../../../../../contract/declarations.ts';
import { holdsText } from '../../../../../contract/searchText.ts';

export const typeOf = ({ tip_declaratie }: Pick<DeclarationImport, 'tip_declaratie'>) =>
  tip_declaratie || 'D394';

export const monthShown = ({ luna, an }: Pick<DeclarationImport, 'luna' | 'an'>) =>
  luna && an ? `${luna}/${an}` : String(an ?? '-');

export interface ListFilter {
  type: '' | 'D394' | 'D390';
  /** One letter filters nothing. */
  text: string;
  order: 'verified_at' | 'data_import';
}

/** A company with its declarations, or one of these: the lines of the list. */
export type ListLine = { key: string; company: DeclarationImport; count: number } | DeclarationLine;
export interface DeclarationLine {
  key: number;
  declaration: DeclarationImport;
}

/** Companies by their newest declaration, each followed by its own. */
export function linesOf(
  declarations: readonly DeclarationImport[],
  { type, text, order }: ListFilter,
): ListLine[] {
  const dateOf = (row: DeclarationImport) => row[order] || row.data_import;
  const companies = new Map<string, DeclarationImport[]>();
  for (const row of declarations) {
    if (type && typeOf(row) !== type) continue;
    if (text.length >= 2 && !holdsText(text, [row.company_name, row.cui])) continue;
    const cui = row.cui ?? '';
    const company = companies.get(cui);
    if (company) company.push(row);
    else companies.set(cui, [row]);
  }
  const newestFirst = (one: string, other: string) => (one < other ? 1 : one > other ? -1 : 0);
  return Array.from(companies, ([cui, [newestUpload, ...others]]) => {
    // The list comes with the newest upload first, which knows the company's present name.
    const company = newestUpload as DeclarationImport;
    const rows = [company, ...others].sort((one, other) => newestFirst(dateOf(one), dateOf(other)));
    return { cui, company, rows, newest: dateOf(rows[0] ?? company) };
  })
    .sort((one, other) => newestFirst(one.newest, other.newest))
    .flatMap(({ cui, company, rows }): ListLine[] => [
      { key: `firma ${cui}`, company, count: rows.length },
      ...rows.map((declaration) => ({ key: declaration.id, declaration })),
    ]);
}
