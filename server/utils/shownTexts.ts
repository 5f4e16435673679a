import { decodeXmlReferences } from './xmlReferences.ts';

/** Rows with these texts of an audit file (names, descriptions) as a reader should see them. */
export function withShownTexts<T extends object>(rows: T[], ...keys: (keyof T)[]): T[] {
  return rows.map((row) => {
    const shown = { ...row };
    for (const key of keys) {
      const text = row[key];
      if (typeof text === 'string') Object.assign(shown, { [key]: decodeXmlReferences(text) });
    }
    return shown;
  });
}
