import { expect, test } from 'vitest';
import { findRule, ruleBook } from './index.ts';

test('category and code together name one rule, though groups are written apart', () => {
  const names = ruleBook.map(({ category, code }) => `${category}: ${code}`);
  expect(names.filter((name, i) => names.indexOf(name) !== i)).toEqual([]);
  for (const rule of ruleBook) expect(findRule(rule.code, rule.category)).toBe(rule);
});
