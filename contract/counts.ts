/** A count with its noun: "1 partener", "2 parteneri", "21 de parteneri", "1.020 de parteneri". */
export function counted(count: number, one: string, many: string): string {
  if (count === 1) return `1 ${one}`;
  const ending = count % 100;
  const link = count > 0 && (ending === 0 || ending > 19) ? ' de ' : ' ';
  return wholeNumbers.format(count) + link + many;
}

const wholeNumbers = new Intl.NumberFormat('ro-RO', { maximumFractionDigits: 0, useGrouping: 'always' });
