/*
 * Runs `replaceChecks` against a real table with generators as checks, and reads the results back
 * through both lists. The tests share one declaration and build on each other's rows; the last one
 * deletes it.
 */
import { beforeAll, expect, it, vi } from 'vitest';
import type { DeclarationCheckResult } from '../../../../contract/declarations.ts';
import { createUser } from '../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { declaredResults } from '../../books/views/declaredRows.ts';
import { deleteDeclaration } from './declarationParser.ts';
import { foundResults, replaceChecks } from './storedChecks.ts';

const db = getDatabase();
let id: number;

beforeAll(async () => {
  await migrate();
  ({ lastInsertRowid: id } = await db.run(
    `INSERT INTO d394_imports (user_id, filename, data_import, tip_declaratie) VALUES (?, 'd.xml', '', 'D394')`,
    [await createUser(db)],
  ));
});

const found = (regula: string): DeclarationCheckResult[] => [
  { categorie: 'D394', regula, cod_regula: 'D394-001', status: 'eroare', detalii: '', referinta_legala: '' },
];

/**
 * Both lists must give the same titles in the same order, so each expectation about one holds for
 * the other.
 */
async function shown(): Promise<string[]> {
  const titles: string[] = [];
  for await (const results of declaredResults(id)) titles.push(...results.map(({ regula }) => regula));
  const inOrder: string[] = [];
  for await (const results of foundResults(id)) inOrder.push(...results.map(({ regula }) => regula));
  expect(inOrder).toEqual(titles);
  return titles;
}

it('results of a check count together, once it has come to its end', async () => {
  // The code after a `yield` runs when `replaceChecks` asks for the next part, thus after it has
  // written this one: the rows are in the table by then, yet must not show.
  const check = async function* (...parts: string[]) {
    const before = await shown();
    for (const part of parts) {
      if (part === 'failure') throw new Error('away');
      yield found(part);
      expect(await shown()).toEqual(before);
    }
  };
  expect(await replaceChecks(id, 'D394', check('one', 'two'))).toMatchObject({ total: 2, erori: 2 });
  expect(await shown()).toEqual(['one', 'two']);
  await expect(replaceChecks(id, 'D394', check('three', 'failure'))).rejects.toThrow('away');
  expect(await shown()).toEqual(['one', 'two']);
  await replaceChecks(id, 'D394', check('four'));
  expect(await shown()).toEqual(['four']);
  // Asks the table itself, since the lists would also hide rows that were merely left behind.
  expect(await db.all('SELECT regula FROM d394_verificari')).toEqual([{ regula: 'four' }]);
});

it.each([
  ['by category', declaredResults],
  ['as found', foundResults],
])('a list %s that a new check replaces meanwhile breaks off: it would lack the rest', async (_, list) => {
  const check = async function* () {
    // Six parts of 100 make 600 results, so that the list has more to fetch after its first step.
    for (let part = 0; part < 501; part += 100) yield Array.from({ length: 100 }, () => found('one')).flat();
  };
  await replaceChecks(id, 'D394', check());
  const listed = list(id);
  // A generator does nothing before its first `next`; without this the list would begin after the
  // replacement and miss nothing.
  await listed.next();
  await replaceChecks(id, 'D394', check());
  await expect(listed.next()).rejects.toThrow('Datele s-au schimbat între timp');
});

it('a check ends when its declaration has gone', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const parts = vi.fn(async function* () {
    yield found('one');
    await deleteDeclaration(id);
    yield found('two');
    // The update before the second part finds no row and throws, which closes the generator at its
    // `yield`.
    expect.unreachable();
  });
  await expect(replaceChecks(id, 'D394', parts())).rejects.toThrow('Import D394 negăsit');
  expect(await db.all('SELECT * FROM d394_verificari')).toEqual([]);
});
