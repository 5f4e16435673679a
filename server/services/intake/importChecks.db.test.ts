/*
 * Exercises the checks of one stored import against a real database, mostly by starting several at
 * once and looking at who shares a run, who waits and what is left afterwards. Each test works on
 * a fresh import whose id lies in `importId`. Calls are often made without awaiting them, because
 * the order in which they are made decides their turns. `known` reads the outcome and on each call
 * also holds the import's counters against its stored rows.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { importPlaces } from '../../base/work/places.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { addResult, type ResultStatus, type VerificationResult } from '../corelatii/results.ts';
import { resultCounts } from '../corelatii/resultViews.ts';
import { checkAgain, checkImport, replaceFindings } from './importChecks.ts';
import { deleteImport } from './importDeletion.ts';

const db = getDatabase();
const eInvoices = 'e-Factura (SPV)';
let importId = 0;

beforeAll(migrate);
beforeEach(async () => {
  ({ importId } = await importFixture(db, auditFile()));
});

/**
 * One finding for each status given, with the same code and category, so that tests can tell them
 * apart by number and status alone.
 */
function findings(...statuses: ResultStatus[]): VerificationResult[] {
  const results: VerificationResult[] = [];
  for (const status of statuses) addResult(results, eInvoices, `Factura ${status}`, 'EF-001', status);
  return results;
}

/** Results by category, the import's own counters, and how many rows there are. */
async function known() {
  // Only the counts are used, so a page of one row is enough.
  const { counts, categoryCounts } = await resultCounts(importId, {
    categorie: '',
    status: '',
    page: 1,
    limit: 1,
  });
  const own = await db.get<{ errors: number; warnings: number; ok: number; rows: number }>(
    `SELECT errors_count AS errors, warnings_count AS warnings, ok_count AS ok,
       (SELECT COUNT(*) FROM verificari WHERE import_id = imports.id) AS \`rows\` FROM imports WHERE id = ?`,
    [importId],
  );
  // A run that wrote rows without bringing the counters into line, or the reverse, fails here
  // whatever the calling test is about.
  expect(own).toEqual({
    errors: counts.eroare,
    warnings: counts.avertisment,
    ok: counts.ok,
    rows: counts.total,
  });
  return { all: counts.total, eInvoices: categoryCounts[eInvoices] ?? 0, errors: counts.eroare };
}

test('a whole check is shared by all who ask while it goes on', async () => {
  const [first, second] = await Promise.all([checkImport(importId), checkImport(importId)]);
  // The very same object, not merely an equal one: the second call joined the run of the first.
  expect(second).toBe(first);
  expect(await known()).toMatchObject({ all: first.length });
});

test('the findings of one category take the place of its earlier ones alone', async () => {
  const { length } = await checkImport(importId);
  const { errors } = await known();
  expect(await replaceFindings(importId, eInvoices, async () => findings('eroare', 'eroare', 'ok'))).toEqual({
    total: 3,
    erori: 2,
    avertismente: 0,
    ok: 1,
  });
  expect(await known()).toEqual({ all: length + 3, eInvoices: 3, errors: errors + 2 });

  // Two findings replace three, so the total goes from `length + 3` to `length + 2`, and the two
  // errors are gone again. The null that follows leaves these two in place.
  await replaceFindings(importId, eInvoices, async () => findings('avertisment', 'info'));
  expect(await known()).toEqual({ all: length + 2, eInvoices: 2, errors });
  expect(await replaceFindings(importId, eInvoices, async () => null)).toBeNull();
  expect(await known()).toEqual({ all: length + 2, eInvoices: 2, errors });
});

test('who asks for the one while the other goes on gets a run of its own, after it', async () => {
  const { length } = await checkImport(importId);
  const order: string[] = [];
  // The name is noted when `find` is called, which is when its turn has come, not when the run was
  // asked for.
  const find = (name: string, ...statuses: ResultStatus[]) =>
    replaceFindings(importId, eInvoices, async () => {
      order.push(name);
      return findings(...statuses);
    });
  const again = async () => {
    expect(await checkAgain(importId)).toHaveLength(length);
    order.push('all');
  };
  await Promise.all([find('first', 'eroare'), again(), importPlaces.use(async () => undefined)]);
  expect(order).toEqual(['first', 'all']);
  // The whole check has taken the findings of before along.
  expect(await known()).toMatchObject({ all: length, eInvoices: 0 });

  // Not awaited, so that the whole check holds its turn before the other two ask for theirs. Both
  // still run, one after the other: the two findings of the third replace the one of the second.
  const whole = checkImport(importId).then(() => order.push('all'));
  await Promise.all([whole, find('second', 'ok'), find('third', 'ok', 'ok')]);
  expect(order.slice(2)).toEqual(['all', 'second', 'third']);
  expect(await known()).toMatchObject({ all: length + 2, eInvoices: 2 });
});

test('uploads get their places back from those who wait for the same checks', async () => {
  const imports = [importId, (await importFixture(db, auditFile())).importId];
  const { use } = importPlaces;
  let inside = 0;
  // Counts work when it gets inside a place, while the spy counts who has asked for one; the
  // difference is who still waits.
  const asking = vi
    .spyOn(importPlaces, 'use')
    .mockImplementation((work, turn) => use(() => ((inside += 1), work()), turn));
  const [whileAsked, asked] = gate();
  const [whileOthersWrite, written] = gate();
  const uploads = imports.map((id) => importPlaces.use(() => whileAsked.then(() => checkImport(id))));
  // These take the turn of each import first and hold it until `written`, so the checks of the
  // uploads have to queue behind them.
  const others = imports.map((id) => replaceFindings(id, eInvoices, () => whileOthersWrite.then(() => null)));
  const again = imports.map((id) => checkAgain(id));
  await vi.waitFor(() => expect(asking).toHaveBeenCalledTimes(4));
  // Four have asked and two are inside: the uploads hold the places, and both calls of
  // `checkAgain` wait.
  expect(inside).toBe(2);
  asked();
  // Both calls of `checkAgain` get in while the uploads wait for their turn. They find the checks
  // running and step away from their places; if they kept them, the uploads could not come back to
  // finish what they wait for.
  await vi.waitFor(() => expect(inside).toBe(4));
  written();
  const [results] = await Promise.all([Promise.all(uploads), ...others]);
  expect(await Promise.all(again)).toEqual(results);
  asking.mockRestore();
});

/**
 * A promise and the function that resolves it, to hold work at a chosen point.
 */
function gate(): [opened: Promise<void>, open: () => void] {
  let open = () => {};
  return [new Promise<void>((resolve) => (open = resolve)), () => open()];
}

test('a run that fails takes only its own rows along', async () => {
  await checkImport(importId);
  await replaceFindings(importId, eInvoices, async () => findings('eroare', 'ok'));
  const before = await known();
  // With 1500 good rows the bad one comes after the first thousand have been taken, so the failure
  // has to undo rows that were already written.
  const broken = findings(...Array.from({ length: 1500 }, () => 'eroare' as const));
  // @ts-expect-error The database refuses it, after it has taken the first thousand.
  broken.push({ ...broken[0], regula: null });
  const failing = replaceFindings(importId, eInvoices, async () => broken);
  // Asked for before the first has failed: the failure must not reach the run that waits behind
  // it.
  const next = replaceFindings(importId, 'Alta', async () => []);
  await expect(failing).rejects.toThrow();
  expect(await next).toMatchObject({ total: 0 });
  expect(await known()).toEqual(before);
});

// The deletion is called first and so has the first turn. The two checks behind it look the import
// up when theirs comes, and are refused instead of storing results for an import that is gone.
test('nothing is checked any more once the import is to go', async () => {
  const deletion = deleteImport(importId);
  const late = replaceFindings(importId, eInvoices, async () => findings('eroare'));
  const again = checkImport(importId);
  for (const check of [late, again]) await expect(check).rejects.toThrow('Import negăsit');
  await deletion;
  await expect(checkAgain(importId)).rejects.toThrow('Import negăsit');
});
