import { expect, test } from 'vitest';
import { findRule, ruleBook } from './index.ts';

test('category and code together name one rule, though groups are written apart', () => {
  const names = ruleBook.map(({ category, code }) => `${category}: ${code}`);
  expect(names.filter((name, i) => names.indexOf(name) !== i)).toEqual([]);
  for (const rule of ruleBook) expect(findRule(rule.code, rule.category)).toBe(rule);
});

test('whatever may be wrong comes with advice on what to do', () => {
  // They report nothing but all-clears, or sum up findings that have their own.
  const withoutFindings = ['PAY-001', 'TAXTYPE-003', 'AFIL-OK', 'EF-OK'];
  const silent = ruleBook.filter(
    ({ code, status, ofRegistry, tips = [] }) =>
      status === undefined &&
      !ofRegistry &&
      !withoutFindings.includes(code) &&
      !tips.some((tip) => typeof tip === 'string'),
  );
  expect(silent.map(({ code }) => code)).toEqual([]);
});
