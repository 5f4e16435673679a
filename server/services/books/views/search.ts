import { plainText } from '../../../../contract/searchText.ts';
import { getDatabase } from '../../../config/database.ts';

/**
 * A condition for rows of which one column contains the text, whatever its letter case and diacritics.
 * Texts stand in the tables as the file writes them, with "&amp;" for an ampersand.
 */
export function containing(search: string, columns: { texts: string[]; codes: string[] }) {
  const text = search.replaceAll('&', '&amp;');
  const all =
    getDatabase()._type === 'sqlite'
      ? [...columns.texts, ...columns.codes].map((column) => inAnyForm(column, text))
      : [
          ...columns.texts.map((column) => ({ condition: `${column} LIKE ?`, values: [`%${text}%`] })),
          // Codes compare letter by letter.
          ...columns.codes.map((column) => ({
            condition: `${column} COLLATE utf8mb4_unicode_ci LIKE ?`,
            values: [`%${text}%`],
          })),
        ];
  return {
    condition: `(${all.map(({ condition }) => condition).join(' OR ')})`,
    values: all.flatMap(({ values }) => values),
  };
}

/**
 * SQLite folds only the letters of English. GLOB takes every form of a letter ("[sSșȘşŞšŠ]") but is slow,
 * so LIKE first leaves out the rows that differ in other letters.
 */
function inAnyForm(column: string, text: string) {
  // Patterns have a limit of 50,000 bytes.
  const letters = [...text.normalize('NFC').slice(0, 500)].map((letter) => {
    const forms = accented.get(plainText(letter));
    if (forms) return { like: '_', glob: `[${forms}]` };
    const [small, capital] = [letter.toLowerCase(), letter.toUpperCase()];
    return {
      like: letter,
      glob: small === capital && !'*?['.includes(letter) ? letter : `[${small}${capital}]`,
    };
  });
  const like = letters.map(({ like }) => like).join('');
  const glob = letters.map(({ glob }) => glob).join('');
  return { condition: `(${column} LIKE ? AND ${column} GLOB ?)`, values: [`%${like}%`, `*${glob}*`] };
}

/** The letters that names in Romanian files write with and without diacritics, by their plain form. */
const accented = new Map<string, string>();
for (const letter of 'aăâáàäeéèêëiîíïoóôöőuúùüűsșşštțţ') {
  const plain = plainText(letter);
  accented.set(plain, `${accented.get(plain) ?? ''}${letter}${letter.toUpperCase()}`);
}
