/**
 * A condition for rows of which one column contains the text, whatever its letter case. Texts stand in
 * the tables as the file writes them, with "&amp;" for an ampersand.
 */
export function containing(search: string, columns: { texts: string[]; codes: string[] }) {
  const pattern = `%${search.replaceAll('&', '&amp;')}%`;
  const all = [
    ...columns.texts.map((column) => `${column} LIKE ?`),
    // On MySQL codes compare letter by letter.
    ...columns.codes.map((column) => `LOWER(${column}) LIKE LOWER(?)`),
  ];
  return { condition: `(${all.join(' OR ')})`, values: all.map(() => pattern) };
}
