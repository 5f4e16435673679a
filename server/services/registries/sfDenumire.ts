import { getDatabase, type Value } from '../../config/database.ts';

/**
 * Adds a condition on `denumire` of `sf_situatii`, and its value, to those of a query that joins them with AND.
 * Words of three letters or more must each begin a word of the name, which the full-text index answers;
 * shorter terms, and SQLite, which has no such index, look for the term anywhere in the name.
 */
export function addDenumireCond(term: unknown, cond: string[], params: Value[]): void {
  const text = String(term ?? '')
    .slice(0, 80)
    .trim();
  if (text === '') return;
  const words = text
    .split(/\s+/)
    .map((word) => word.replace(/[+\-<>()~*@"']/g, ''))
    .filter((word) => word.length >= 3);
  if (words.length > 0 && getDatabase()._type === 'mysql') {
    cond.push('MATCH(denumire) AGAINST (? IN BOOLEAN MODE)');
    params.push(words.map((word) => `+${word}*`).join(' '));
  } else {
    cond.push("denumire LIKE ? ESCAPE '!'");
    params.push(`%${text.replace(/[!%_]/g, '!$&')}%`);
  }
}
