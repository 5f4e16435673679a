import { escHtml } from '../../utils/html.ts';

/** Texts are written into the form's own XML, which stays as it is everywhere else. */

/** The values of a table row by column; the row and its columns are elements. */
export interface RowValues {
  row: string;
  columns: Record<string, number>;
}

/** Writes whole lei into the first element of that name; 0 leaves it empty. */
export function replaceField(fragment: string, tag: string, value: number | undefined): string {
  const number = Math.round(value ?? 0);
  return changed(fragment, tag, (content) =>
    content === null && number === 0 ? null : String(number || ''),
  );
}

/** Writes a text into the first such field of the first such parent. */
export function setSimpleField(xml: string, parentTag: string, fieldTag: string, value: string): string {
  return changed(xml, parentTag, (content) => content && changed(content, fieldTag, () => escHtml(value)));
}

/** Writes rows between an opening marker, looked for from a position on, and the closing one after it. */
export function fillTable(
  xml: string,
  openMarker: string,
  closeMarker: string,
  searchFrom: number,
  rows: RowValues[],
): string {
  const start = xml.indexOf(openMarker, searchFrom);
  const end = start < 0 ? -1 : xml.indexOf(closeMarker, start);
  if (end < 0) return xml;
  let table = xml.slice(start, end);
  for (const { row, columns } of rows) {
    table = changed(table, row, (content) => {
      let cells = content;
      for (const [column, value] of Object.entries(columns))
        cells = cells && replaceField(cells, column, value);
      return cells;
    });
  }
  return xml.slice(0, start) + table + xml.slice(end);
}

/** The same from the first marker of the whole text. */
export function fillRegion(xml: string, startMarker: string, endMarker: string, rows: RowValues[]): string {
  return fillTable(xml, startMarker, endMarker, 0, rows);
}

/**
 * The text with another content in its first element of that name. An element closed in itself has null for
 * its content, and stays so when null comes back.
 */
function changed(xml: string, tag: string, change: (content: string | null) => string | null): string {
  const opening = new RegExp(`<${tag}(\\s[^>]*?)?(/?)>`).exec(xml);
  if (!opening) return xml;
  const [whole, attributes = '', closed] = opening;
  const before = xml.slice(0, opening.index);
  const from = opening.index + whole.length;
  const to = closed ? from : xml.indexOf(`</${tag}>`, from);
  if (to < 0) return xml;
  const content = change(closed ? null : xml.slice(from, to));
  if (content === null) return xml;
  const after = xml.slice(closed ? to : to + tag.length + 3);
  return `${before}<${tag}${attributes}>${content}</${tag}>${after}`;
}
