import { containsText } from '../../base/textSearch.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { nameWords, requiredWords, withoutPrefix } from './onrc/folding.ts';

/**
 * Adds a condition on `denumire` of `sf_situatii`, and its values, to those of a query that joins them with AND.
 * Each word of three letters or more must begin a word of the name, which the full-text index answers; SQLite,
 * which has no such index, looks for it anywhere. Shorter names are looked for as a whole, wherever
 * they have their points.
 */
export function addDenumireCond(term: unknown, cond: string[], params: Value[]): void {
  const text = String(term ?? '')
    .slice(0, 80)
    .trim();
  if (text === '') return;
  const words = nameWords(text);
  const indexed = requiredWords(words.filter((word) => !stopWord.test(word)));
  if (indexed && getDatabase()._type === 'mysql') {
    cond.push('MATCH(denumire) AGAINST (? IN BOOLEAN MODE)');
    params.push(indexed);
    return;
  }
  const parts =
    words.length > 0
      ? words.map((word) => containsText('denumire', word))
      : [containsText("REPLACE(denumire, '.', '')", withoutPrefix(text).replace(/["„”“.]/g, '') || text)];
  for (const { condition, values } of parts) {
    cond.push(condition);
    params.push(...values);
  }
}

/** The index leaves out what is common in English, so that "ALFA COM SRL" would not be found by its "com". */
const stopWord = /^(about|are|com|for|from|how|that|the|this|und|was|what|when|where|who|will|with|www)$/i;
