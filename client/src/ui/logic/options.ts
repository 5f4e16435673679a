/** One entry of a select, a radio group or a searchable select. */
export interface Option<Value extends string | number = string | number> {
  value: Value;
  label: string;
  disabled?: boolean;
}

/** The options that hold every typed word, whatever its case and its diacritics. */
export function matchingOptions<Value extends string | number>(
  options: Option<Value>[],
  typed: string,
): Option<Value>[] {
  const words = plain(typed).split(/\s+/).filter(Boolean);
  if (!words.length) return options;
  return options.filter(({ label }) => {
    const text = plain(label);
    return words.every((word) => text.includes(word));
  });
}

const plain = (text: string) =>
  text
    .normalize('NFD')
    .replace(/\p{Diacritic}/gu, '')
    .toLowerCase();
