import { checkParameters, type Value } from './handle.ts';

/**
 * Values as MySQL reads them in a statement, with commas between. A statement of a thousand rows is made
 * twice as fast so as with a parameter for each value.
 */
export function sqlValues(values: Value[]): string {
  return values.map(sqlValue).join(',');
}

function sqlValue(value: Value): string {
  if (typeof value === 'string') return `'${special.test(value) ? value.replace(allSpecial, '$&$&') : value}'`;
  if (value === null) return 'NULL';
  checkParameters([value]);
  return typeof value === 'number' ? String(value) : `x'${Buffer.from(value).toString('hex')}'`;
}

/** Doubled, they stand for themselves. */
const special = /['\\]/;
const allSpecial = /['\\]/g;
