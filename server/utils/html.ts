import { decodeXmlReferences } from '../../contract/xmlReferences.ts';

const escapes: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** Text for HTML that the system builds; a missing value gives the empty text. */
export function escHtml(value: unknown): string {
  if (value === null || value === undefined) return '';
  return String(value).replace(/[&<>"']/g, (sign) => escapes[sign] ?? sign);
}

/** What a reader sees of HTML. A removed tag leaves a blank, so that the cells of a table stay apart. */
export function textOfHtml(html: string): string {
  return decodeXmlReferences(html.replace(/<[^>]*>/g, ' '))
    .replace(/\s+/g, ' ')
    .trim();
}
