/* Months, as "YYYY-MM". */

export const monthNames = [
  'Ianuarie',
  'Februarie',
  'Martie',
  'Aprilie',
  'Mai',
  'Iunie',
  'Iulie',
  'August',
  'Septembrie',
  'Octombrie',
  'Noiembrie',
  'Decembrie',
] as const;

const shortNames = ['ian', 'feb', 'mar', 'apr', 'mai', 'iun', 'iul', 'aug', 'sep', 'oct', 'noi', 'dec'];

/** "Martie 2025". */
export function monthText(month: string): string {
  return written(month, monthNames);
}

/** "mar 2025". */
export function shortMonthText(month: string): string {
  return written(month, shortNames);
}

function written(month: string, names: readonly string[]): string {
  const [year, number] = month.split('-');
  return [names[Number(number) - 1] ?? number, year].filter(Boolean).join(' ');
}
