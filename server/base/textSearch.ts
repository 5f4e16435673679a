import { plainText } from '../../contract/searchText.ts';
import { getDatabase } from '../config/database.ts';

/** That a column contains the text, whatever its letter case and diacritics; it must not compare letter by letter. */
export function containsText(column: string, text: string) {
  return getDatabase()._type === 'sqlite'
    ? inAnyForm(column, text)
    : { condition: `${column} LIKE ?`, values: [`%${literally(text)}%`] };
}

/** For LIKE on MySQL: what stands for itself. */
export function literally(text: string): string {
  return text.replace(/[\\%_]/g, '\\$&');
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
