/** How searches read a text: without letter case and diacritics, so that "constructii" finds "Construcții". */
export function plainText(text: string): string {
  return text
    .normalize('NFD')
    .replace(/\p{Diacritic}/gu, '')
    .toLowerCase();
}

/** Whether one of the values holds the text. */
export function holdsText(text: string, values: (string | null | undefined)[]): boolean {
  const wanted = plainText(text);
  return values.some((value) => value && plainText(value).includes(wanted));
}

/** The values whose text holds every typed word; all of them while nothing is typed. */
export function withWords<Value>(
  typed: string,
  values: readonly Value[],
  textOf: (value: Value) => string,
): Value[] {
  const words = plainText(typed).split(/\s+/).filter(Boolean);
  return values.filter((value) => {
    const text = plainText(textOf(value));
    return words.every((word) => text.includes(word));
  });
}
