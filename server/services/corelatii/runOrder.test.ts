/*
 * Makes sure that no verify function lies unused below the checks folder. The sources are parsed,
 * not executed: for each top-level name the test notes which identifiers stand in it, then follows
 * these names from the families in runOrder until nothing new turns up.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import ts from 'typescript';
import { expect, test } from 'vitest';
import { runOrder } from './runOrder.ts';

test('every check runs: by itself, or called by one that does', () => {
  const checks = declarationsBelow(join(import.meta.dirname, 'checks'));
  const reached = new Set<string>();
  // Steps and awaits yield an empty array, which flatMap drops.
  const waiting = runOrder.flatMap((entry) => ('check' in entry ? entry.check.name : []));
  for (let name = waiting.pop(); name !== undefined; name = waiting.pop()) {
    // Functions that mention each other would otherwise keep the loop going for ever.
    if (reached.has(name)) continue;
    reached.add(name);
    waiting.push(...(checks.get(name) ?? []));
  }
  const verifying = [...checks.keys()].filter((name) => name.startsWith('verify'));
  // With an empty or misread folder the next expectation would hold for nothing at all.
  expect(verifying.length).toBeGreaterThan(runOrder.length / 2);
  expect(verifying.filter((name) => !reached.has(name))).toEqual([]);
});

/** The functions and constants of all files in a folder, by name, with the names that stand in them. */
function declarationsBelow(folder: string): Map<string, string[]> {
  const found = new Map<string, string[]>();
  for (const file of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
    if (!file.endsWith('.ts') || file.endsWith('.test.ts')) continue;
    const source = ts.createSourceFile(
      file,
      readFileSync(join(folder, file), 'utf8'),
      ts.ScriptTarget.Latest,
    );
    for (const statement of source.statements) {
      const declared = ts.isVariableStatement(statement)
        ? statement.declarationList.declarations
        : [statement];
      for (const one of declared) {
        if (!ts.isFunctionDeclaration(one) && !ts.isVariableDeclaration(one)) continue;
        if (one.name && ts.isIdentifier(one.name)) {
          // Names are not tied to files: declarations with the same name pool their identifiers,
          // and reaching one reaches them all.
          found.set(one.name.text, [...(found.get(one.name.text) ?? []), ...namesIn(one)]);
        }
      }
    }
  }
  return found;
}

function namesIn(node: ts.Node): string[] {
  const names: string[] = [];
  ts.forEachChild(node, function visit(child) {
    if (ts.isIdentifier(child)) names.push(child.text);
    ts.forEachChild(child, visit);
  });
  return names;
}
