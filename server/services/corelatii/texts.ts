import { withShownDays } from '../../../contract/calendar.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { escHtml } from '../../utils/html.ts';
import { fmtNum } from '../../utils/money.ts';

export { counted } from '../../../contract/counts.ts';

/**
 * Writes a title, which is plain text. What stands in it reads as on the pages: a number is an amount
 * (514.566,99), a date 22.10.2025, a period of one month 9/2025, a text of the file as its author wrote it.
 * Numbers that are no amounts come through `counted`, `figure` and `percent`.
 */
export const text = sentence(shownValue);

/** The same for details, which are HTML. A long value is cut: escaped, a name of quotation marks is six times as long. */
export const markup = sentence((value) => escapedStart(shownValue(value)));

function escapedStart(value: string): string {
  const escaped = escHtml(value.slice(0, longestValue + 1));
  if (escaped.length <= longestValue) return escaped;
  return `${escaped.slice(0, longestValue).replace(/(&[^;]*|[\uD800-\uDBFF])$/, '')}…`;
}

const longestValue = 500;

type Value = string | number | null | undefined;

function sentence(write: (value: Value) => string) {
  return (parts: TemplateStringsArray, ...values: Value[]): string =>
    parts.reduce((written, part, i) => written + write(values[i - 1]) + part);
}

function shownValue(value: Value): string {
  if (typeof value === 'number') return fmtNum(value);
  const shownText = decodeXmlReferences(value ?? '');
  if (isoDate.test(shownText)) return withShownDays(shownText);
  return oneMonth.exec(shownText)?.[1] ?? shownText;
}

const isoDate = /^\d{4}-\d\d-\d\d$/;
const oneMonth = /^(\d+\/\d{4}) - \1$/;

/** A rate, price or quantity with the decimals that it has, up to the fourth: 4,9771. */
export function figure(number: number): string {
  return figures.format(number + 0);
}

const figures = new Intl.NumberFormat('ro-RO', { maximumFractionDigits: 4, useGrouping: 'always' });

/** 19%, 12,5%. */
export function percent(share: number): string {
  return `${shares.format(share + 0)}%`;
}

const shares = new Intl.NumberFormat('ro-RO', { maximumFractionDigits: 2 });

/** A document with its date: "F-12/05.03.2025". */
export function dated(document: string, date: string | null | undefined): string {
  return date ? `${document}/${shownValue(date)}` : document;
}

/** A partner as accountants know him, by name; the code tells those of one name apart. */
export function named(name: string | null | undefined, code: string): string {
  return name ? `${name} (${code})` : code;
}

/** Part of a sentence that is left out where the file has no value for it. */
export function optional(before: string, value: string | null | undefined, after = ''): string {
  return value ? before + value + after : '';
}

/** A list in details. */
export function htmlList<Item>(items: readonly Item[], inWords: (item: Item) => string): string {
  const entries = firstInWords(items, inWords).map((item) => `<li>${item}</li>`);
  return `<ul style="margin:4px 0 4px 16px;padding:0;">${entries.join('')}</ul>`;
}

/** For details that name all partners or accounts, as HTML: a file may list hundreds of thousands. */
export function firstInWords<Item>(
  items: readonly Item[],
  inWords: (item: Item) => string,
  most = 1000,
): string[] {
  const words = items.slice(0, most).map((item) => inWords(item));
  return items.length > most ? [...words, andMore(items.length - most)] : words;
}

export function andMore(count: number): string {
  return `… și încă ${figure(count)}`;
}
