/*
 * Holds the lint rule `walls` to the imports that it must refuse and to those that it must let
 * through. Each check lints a line of code given as text under a chosen file name, and counts the
 * messages. The second test reads the exports of `places.ts` itself, so a new place is covered
 * without being listed here.
 */
import { Linter, type Rule } from 'eslint';
import { expect, it } from 'vitest';
import * as places from '../server/base/work/places.ts';
import { appFolder } from '../server/config/folders.ts';

/**
 * The cast to `string` keeps the compiler from resolving the module, so its type is given by hand.
 */
const { walls } = (await import('../eslint.walls.js' as string)) as { walls: Rule.RuleModule };
const linter = new Linter({ cwd: appFolder });

/** What lint says of a file that holds no more than this. */
function told(file: string, code: string): string[] {
  // No parser is set, so the code is read as plain JavaScript: samples cannot hold type syntax.
  const config = {
    files: ['**/*.ts'],
    plugins: { house: { rules: { walls } } },
    rules: { 'house/walls': 'error' as const },
  };
  return linter.verify(code, config, file).map(({ message }) => message);
}

it.each([
  ['contract/imports.ts', '../server/utils/money.ts'],
  ['server/base/mail/mailer.ts', '../../services/accounts/users.ts'],
  ['server/services/books/index.ts', '../corelatii/index.ts'],
  ['server/services/firms/firms.ts', '../declarations/uploaded/d394Reports.ts'],
  ['server/services/books/slices.ts', './journal/journalTotals.ts'],
  ['server/services/books/periods/periods.ts', '../index.ts'],
  ['server/services/declarations/booked/domesticTrade.ts', '../uploaded/declarationParser.ts'],
  ['server/routes/api/imports.ts', '../../../client/src/main.ts'],
  ['client/src/ui/table.ts', '../parts/ledger.ts'],
  ['client/src/pages/import/Jurnal/rows.ts', '../Balanta/rows.ts'],
])('%s may not import %s', (file, path) => {
  expect(told(file, `import { one } from '${path}';`)).toHaveLength(1);
  expect(told(file, `export * from '${path}';`)).toHaveLength(1);
  // The same file may import its neighbour, so the message above is due to the path alone.
  expect(told(file, "import { one } from './beside.ts';")).toEqual([]);
});

it('a service takes no place of those that answers take, whichever it is', () => {
  const names = Object.entries(places).flatMap(([name, one]) => (typeof one === 'object' ? [name] : []));
  const importing = (name: string) => `import { ${name} } from '../../base/work/places.ts';`;
  const held = names.filter((name) => told('server/services/books/index.ts', importing(name)).length > 0);
  expect(held).toEqual(expect.arrayContaining(['analysisPlaces', 'documentPlaces', 'placesOfLarge']));
  // Exactly one may stay open to services. Another exported object that the rule lets through
  // would fail here until it is held or named.
  expect(names.filter((name) => !held.includes(name))).toEqual(['importPlaces']);
  for (const name of names) expect(told('server/routes/api/imports.ts', importing(name))).toEqual([]);
});
