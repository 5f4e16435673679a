import { escHtml } from '../../utils/html.ts';
import { decodeXmlReferences } from '../../utils/xmlReferences.ts';

/** A text of the file as a reader should see it: for titles, which are plain text. */
export function shown(text: string | null): string {
  return decodeXmlReferences(text ?? '');
}

/** The same for details, which are HTML. */
export function shownInHtml(text: string | null): string {
  return escHtml(shown(text));
}

/** The shortest decimal form: 190, 19.5, -1234.56; never "-0". */
export function plainNumber(amount: number | null): string {
  return String(amount || 0);
}

/** Exactly so many decimals with a point; never "-0.00". */
export function fixedNumber(amount: number | null, decimals: number): string {
  const text = (amount || 0).toFixed(decimals);
  return Number(text) === 0 ? text.replace('-', '') : text;
}
