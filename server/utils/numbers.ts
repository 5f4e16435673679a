/** The decimal number with which a text begins, 0 when it begins with none. */
export function leadingNumber(text: string | null | undefined): number {
  const number = Number.parseFloat(text ?? '');
  return Number.isFinite(number) ? number : 0;
}

/** The whole number with which a text begins, null when it begins with none. */
export function leadingWholeNumber(text: string | null | undefined): number | null {
  const number = Number.parseInt(text ?? '', 10);
  return Number.isSafeInteger(number) ? number : null;
}
