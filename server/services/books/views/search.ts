import { containsText } from '../../../base/textSearch.ts';
import { getDatabase } from '../../../config/database.ts';

/**
 * A condition for rows of which one column contains the text, whatever its letter case and diacritics.
 * Texts stand in the tables as the file writes them, with "&amp;" for an ampersand.
 */
export function containing(search: string, columns: { texts: string[]; codes: string[] }) {
  const text = search.replaceAll('&', '&amp;');
  // Codes compare letter by letter.
  const collation = getDatabase()._type === 'sqlite' ? '' : ' COLLATE utf8mb4_unicode_ci';
  const all = [...columns.texts, ...columns.codes.map((column) => column + collation)].map((column) =>
    containsText(column, text),
  );
  return {
    condition: `(${all.map(({ condition }) => condition).join(' OR ')})`,
    values: all.flatMap(({ values }) => values),
  };
}
