import { containsText, literally } from '../../base/textSearch.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { nameWords, requiredWords, withoutLegalForm, withoutPrefix } from './onrc/folding.ts';

/**
 * Adds a condition on `denumire` of `sf_situatii`, and its values, to those of a query that joins them with AND.
 * Each word of three letters or more must begin a word of the name, which the full-text index answers; SQLite,
 * which has no such index, looks for it anywhere. Of shorter names the beginning is looked for, wherever they have their
 * points: that, too, an index answers, while a look at every name would hold everybody up.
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
  if (words.length === 0) {
    const beginnings = formsOf(withoutLegalForm(withoutPrefix(text)).replace(/["„”“.*?[\]]/g, '') || text);
    const isMysql = getDatabase()._type === 'mysql';
    cond.push(`(${beginnings.map(() => (isMysql ? 'denumire LIKE ?' : 'denumire GLOB ?')).join(' OR ')})`);
    // Names are published in capitals.
    params.push(...beginnings.map((name) => (isMysql ? `${literally(name)}%` : `${name.toUpperCase()}*`)));
    return;
  }
  for (const { condition, values } of words.map((word) => containsText('denumire', word))) {
    cond.push(condition);
    params.push(...values);
  }
}

/** "AB" is also written "A.B." and "A B". */
function formsOf(name: string): string[] {
  const [, first, second, rest = ''] = /^(\S)(\S)(?!\S)(.*)$/s.exec(name) ?? [];
  return first && second ? [name, ...['.', ' '].map((gap) => `${first}${gap}${second}${rest}`)] : [name];
}

/** The index leaves out what is common in English, so that "ALFA COM SRL" would not be found by its "com". */
const stopWord = /^(about|are|com|for|from|how|that|the|this|und|was|what|when|where|who|will|with|www)$/i;
