/**
 * A number as people write it here: "1.500,50". A point before three digits groups thousands, as on the pages; any other
 * is a decimal one. Null where nothing stands yet, undefined for what is no number.
 */
export function readNumberRo(text: string): number | null | undefined {
  const written = text.replace(/\s/g, '').replace(/^[−–]/, '-');
  if (written === '' || written === '-') return null;
  const isGrouped = /^-?[1-9]\d{0,2}(\.\d{3})+(,\d*)?$/.test(written);
  const plain = isGrouped ? written.replaceAll('.', '') : written;
  return /^-?(\d+[.,]?\d*|[.,]\d+)$/.test(plain) ? Number(plain.replace(',', '.')) : undefined;
}

/** As it stands in a field, to be changed: "1500,5". */
export function writeNumberRo(number: number | null): string {
  return number === null ? '' : String(number).replace('.', ',');
}
