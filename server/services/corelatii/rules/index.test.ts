/*
 * Guards the rule book as a whole. The first test gathers the rules from the source files and
 * compares them with the book, and the others check that each rule can be found by its code and
 * category and that possible faults come with advice. A new group of rules is covered without any
 * change here.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { findRule, ruleBook } from './index.ts';
import type { Rule } from './rule.ts';

test('every file with rules is in the rule book: findings get their advice from there', async () => {
  const folder = join(import.meta.dirname, '..');
  const written: Rule[] = [];
  for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
    // The lookbehind leaves out test files, so importing the matches below doesn't register their
    // tests in this run.
    if (!/(?<!\.test)\.ts$/.test(name)) continue;
    const file = join(folder, name);
    // Groups are found by their source text, so one has to be written exactly as `const name =
    // rulesOf(`. Different spacing or a type annotation before the equals sign would hide it from
    // this search.
    for (const [, group = ''] of readFileSync(file, 'utf8').matchAll(/const (\w+) = rulesOf\(/g)) {
      // The captured name is looked up among the module's exports. A group that isn't exported
      // gives an empty object and adds no rules.
      const { [group]: rules = {} } = (await import(file)) as Record<string, Record<string, Rule>>;
      written.push(...Object.values(rules));
    }
  }
  // Sorting makes the order of folders and groups irrelevant. Repeated entries are kept, so a
  // group listed twice in the book fails the comparison.
  const codes = (rules: readonly Rule[]) => rules.map(({ category, code }) => `${category}: ${code}`).sort();
  expect(codes(ruleBook)).toEqual(codes(written));
});

test('category and code together name one rule, though groups are written apart', () => {
  const names = ruleBook.map(({ category, code }) => `${category}: ${code}`);
  // indexOf gives the first place of a name, so only repeats are left in the list, and a failure
  // shows which ones.
  expect(names.filter((name, i) => names.indexOf(name) !== i)).toEqual([]);
  // toBe asks for the very same object, so finding a different rule with equal contents would not
  // do.
  for (const rule of ruleBook) expect(findRule(rule.code, rule.category)).toBe(rule);
});

test('whatever may be wrong comes with advice on what to do', () => {
  // They report nothing but all-clears, or sum up findings that have their own.
  const withoutFindings = ['PAY-001', 'TAXTYPE-003', 'AFIL-OK', 'EF-OK'];
  // A rule is reported only if it has no status of its own, isn't `ofRegistry`, isn't an exception
  // above and has no tip that is a plain string. Tips of another type alone don't count as advice.
  const silent = ruleBook.filter(
    ({ code, status, ofRegistry, tips = [] }) =>
      status === undefined &&
      !ofRegistry &&
      !withoutFindings.includes(code) &&
      !tips.some((tip) => typeof tip === 'string'),
  );
  expect(silent.map(({ code }) => code)).toEqual([]);
});
