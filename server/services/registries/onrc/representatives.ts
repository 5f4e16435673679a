import { literally } from '../../../base/textSearch.ts';
import type { Value } from '../../../config/database.ts';
import { codeOf } from '../../../utils/errors.ts';
import { buildFulltextQuery, nameWords } from './folding.ts';
import { read } from './reading.ts';

/** A table in which the register names who represents firms. */
interface PeopleTable {
  table: string;
  /** The column of the person's name. */
  name: string;
  hasWordIndex: boolean;
}

/** A common name has hundreds of thousands in each table, which take many seconds to sort: the first do. */
export const mostSorted = 10_000;

interface Query {
  sql: string;
  values: Value[];
}

/**
 * Who represents companies stands in one table, the holders of sole trades and family businesses in another: people
 * are looked for in both. `select` writes the query for one of them, `order` sorts what both give.
 */
export async function readPeople<T>(select: (people: PeopleTable) => Query, order = ''): Promise<T[]> {
  const ask = (hasWordIndex: boolean) => {
    const parts = [
      select({ table: 'onrc_reprezentanti_legali', name: 'persoana_imputernicita', hasWordIndex: true }),
      select({ table: 'onrc_reprezentanti_if', name: 'nume', hasWordIndex }),
    ];
    return read<T>(
      `${parts.map(({ sql }) => `(${sql})`).join(' UNION ALL ')} ${order}`,
      parts.flatMap(({ values }) => values),
    );
  };
  try {
    return await ask(true);
  } catch (error) {
    if (codeOf(error) !== 'ER_FT_MATCHING_KEY_NOT_FOUND') throw error;
    // Earlier loads gave the holders no index of words: it takes longer, until the next.
    return ask(false);
  }
}

/** The condition that a person's name holds all words of a term; null for a term without any. */
export function withWordsOf(term: string, { name, hasWordIndex }: PeopleTable): Query | null {
  const query = buildFulltextQuery(term);
  if (query === null) return null;
  if (hasWordIndex) return { sql: `MATCH (r.${name}) AGAINST (? IN BOOLEAN MODE)`, values: [query] };
  const words = nameWords(term);
  return {
    sql: words.map(() => `r.${name} LIKE ?`).join(' AND '),
    values: words.map((word) => `%${literally(word)}%`),
  };
}
