/** The decimal number with which a text begins, 0 when it begins with none. */
export function leadingNumber(text: string | null | undefined): number {
  const number = Number.parseFloat(text ?? '');
  return Number.isFinite(number) ? number : 0;
}

/**
 * Also a number as people write it: "1 234,50", "1.234,50", "1,234.50". A lone comma is a decimal one.
 * Anything else counts as `leadingNumber` reads it.
 */
export function writtenNumber(text: string): number {
  if (!/[\s,]/.test(text) || !/^[+-]?\d+(?:[\s.,]\d{3})*(?:[.,]\d+)?$/.test(text)) return leadingNumber(text);
  const marks = text.replace(/[+\-\d]/g, '');
  const last = marks.at(-1) ?? '';
  const parts = text.split(/[\s.,]/);
  const decimals = /[.,]/.test(last) && marks.indexOf(last) === marks.length - 1 ? parts.pop() : '';
  return Number(`${parts.join('')}.${decimals}`);
}

/** The whole number with which a text begins, null when it begins with none. */
export function leadingWholeNumber(text: string | null | undefined): number | null {
  const number = Number.parseInt(text ?? '', 10);
  return Number.isSafeInteger(number) ? number : null;
}
