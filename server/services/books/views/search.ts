import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { containsText } from '../../../base/textSearch.ts';
import { getDatabase } from '../../../config/database.ts';

/**
 * A condition for rows of which one column contains the text, whatever its letter case and diacritics.
 * Texts stand in the tables as the file writes them: an ampersand as a reference, other signs of XML's own as one or not.
 */
export function containing(search: string, columns: { texts: string[]; codes: string[] }) {
  const shown = decodeXmlReferences(search);
  const text = shown.replaceAll('&', '&amp;');
  const asShown = (column: string) =>
    Object.entries(references).reduce(
      (sql, [reference, sign]) =>
        shown.includes(sign) ? `REPLACE(${sql}, '${reference}', '${sign.replace("'", "''")}')` : sql,
      column,
    );
  // Codes compare letter by letter.
  const collation = getDatabase()._type === 'sqlite' ? '' : ' COLLATE utf8mb4_unicode_ci';
  const all = [
    ...columns.texts.map(asShown),
    ...columns.codes.map((column) => asShown(column) + collation),
  ].map((column) => containsText(column, text));
  return {
    condition: `(${all.map(({ condition }) => condition).join(' OR ')})`,
    values: all.flatMap(({ values }) => values),
  };
}

const references = {
  '&quot;': '"',
  '&#34;': '"',
  '&apos;': "'",
  '&#39;': "'",
  '&lt;': '<',
  '&gt;': '>',
};
