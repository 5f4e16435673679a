import { round2 } from '../../../utils/money.ts';

/** What every reply is made of. */

/** An amount; what is none counts as 0. */
export const num = (value: unknown): number => round2(Number(value) || 0) + 0;

/** The start of a list under its name, and how many more there are, if any. */
export function listed<const Name extends string, Row>(
  name: Name,
  rows: readonly Row[],
  most: number,
  omitted = `${name}_omise`,
): Record<string, Row[] | number> {
  return { [name]: rows.slice(0, most), ...omittedOf(omitted, rows.length - most) };
}

export const omittedOf = (name: string, count: number) => (count > 0 ? { [name]: count } : {});
