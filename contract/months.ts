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

/** Months of one year, in order, as "ian – mar, mai 2025". */
export function monthSpans(months: readonly string[]): string {
  const numbers = months.map((month) => Number(month.slice(5)));
  // A span starts where the month before is absent: 1, 2, 3, 5 gives 1 and 5. Spans keep the order
  // of the input, and a repeated start would be written twice.
  const starts = numbers.filter((number) => !numbers.includes(number - 1));
  const spans = starts.map((start) => {
    let end = start;
    while (numbers.includes(end + 1)) end += 1;
    // The set folds a span of one month, so 5 to 5 gives "mai" once.
    return [...new Set([start, end])].map((number) => shortNames[number - 1]).join(' – ');
  });
  // Without months both parts are empty and the result is "".
  return [spans.join(', '), months[0]?.slice(0, 4)].filter(Boolean).join(' ');
}

function written(month: string, names: readonly string[]): string {
  const [year, number] = month.split('-');
  // A number outside 1 to 12 stays as it is: "2025-13" gives "13 2025".
  return [names[Number(number) - 1] ?? number, year].filter(Boolean).join(' ');
}
