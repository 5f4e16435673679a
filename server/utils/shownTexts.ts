import { decodeXmlReferences } from '../../contract/xmlReferences.ts';

/** The same rows, with these texts of an audit file (names, descriptions) as a reader should see them. */
export function withShownTexts<T extends object>(rows: T[], ...keys: (keyof T)[]): T[] {
  for (const row of rows) {
    for (const key of keys) {
      const text = row[key];
      if (typeof text === 'string') Object.assign(row, { [key]: decodeXmlReferences(text) });
    }
  }
  return rows;
}
