import { escHtml } from '../../utils/html.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';

/**
 * Writes a title, which is plain text: texts of the file as a reader should see them, numbers in their
 * shortest form.
 */
export const plain = template(shown);

/** The same for details, which are HTML. */
export const escaped = template(shownInHtml);

function template(write: (text: string | null) => string) {
  return (parts: TemplateStringsArray, ...values: (string | number | null)[]): string =>
    parts.reduce((text, part, i) => {
      const value = values[i - 1] ?? null;
      return text + (typeof value === 'number' ? plainAmount(value) : write(value)) + part;
    });
}

/** Part of a sentence that is left out where the file has no value for it. */
export function optional(before: string, value: string | null | undefined, after = ''): string {
  return value ? before + value + after : '';
}

export function shownInHtml(text: string | null): string {
  return escHtml(shown(text));
}

function shown(text: string | null): string {
  return decodeXmlReferences(text ?? '');
}

/** The shortest decimal form: 190, 19.5, -1234.56; never "-0". */
export function plainAmount(amount: number | null): string {
  return String(amount || 0);
}

/** Exactly so many decimals with a point; never "-0.00". */
export function fixedNumber(amount: number | null, decimals: number): string {
  const text = (amount || 0).toFixed(decimals);
  return Number(text) === 0 ? text.replace('-', '') : text;
}

/** A round amount as Romanians write it: 50.000. */
export function grouped(amount: number): string {
  return amount.toLocaleString('ro-RO', { useGrouping: 'always' });
}

/** A list in details; its items are HTML. */
export function htmlList(items: string[]): string {
  const entries = items.map((item) => `<li>${item}</li>`).join('');
  return `<ul style="margin:4px 0 4px 16px;padding:0;">${entries}</ul>`;
}
