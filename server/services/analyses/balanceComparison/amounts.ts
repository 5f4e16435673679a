import type { TableCell } from '../../../base/files/tableFile.ts';
import { inTurns } from '../../../utils/longLists.ts';

/**
 * The amounts of a column; what begins with no number is 0. Texts may use the point or the comma for
 * decimals: "1.234" alone does not tell, and is read as the other cells show.
 */
export async function amountsOf(cells: TableCell[]): Promise<number[]> {
  let usual: DecimalSign = null;
  await inTurns(cells, (cell) => {
    if (typeof cell === 'string') usual ??= decimalSignOf(numberIn(cell));
  });
  const amounts: number[] = [];
  await inTurns(cells, (cell) => {
    amounts.push(typeof cell === 'string' ? amountIn(numberIn(cell), usual) : (cell ?? 0));
  });
  return amounts;
}

function amountIn(text: string, usual: DecimalSign): number {
  const decimalSign = decimalSignOf(text) ?? usual;
  const plain = [...text].filter((sign) => sign === decimalSign || !'.,'.includes(sign)).join('');
  return Number(plain.replace(',', '.')) || 0;
}

type DecimalSign = '.' | ',' | null;

/** The number with which a text begins, without blanks. */
function numberIn(text: string): string {
  return /^[+-]?[\d.,]+(?:e[+-]?\d+)?/i.exec(text.replace(/\s/g, '').replace('−', '-'))?.[0] ?? '';
}

/** The last of point and comma; null where thousands may be meant as well, or nothing at all. */
function decimalSignOf(text: string): DecimalSign {
  const last = text.lastIndexOf(',') > text.lastIndexOf('.') ? ',' : '.';
  const other = last === ',' ? '.' : ',';
  const times = text.split(last).length - 1;
  if (times === 0) return null;
  if (times > 1) return other;
  const mayGroup = !text.includes(other) && /^[+-]?[1-9]\d{0,2}[.,]\d{3}$/.test(text);
  return mayGroup ? null : last;
}
