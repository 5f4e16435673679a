/*
 * Checks against a real database how an import's results are written, replaced, counted and read
 * back. Before each test a new user and import are inserted, and `importId` points the queries at
 * that row, so results of other tests do not mix in. The tests save lists made by `records` and
 * then compare two views: the raw table through `stored`, and what readers get through
 * `resultCounts` and `resultRows`.
 */
import { Readable } from 'node:stream';
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { resultsOfImport } from '../intake/apiBatches/report.ts';
import { addResult, type VerificationResult, type ResultStatus } from './results.ts';
import { countAgain, idsOfCounts } from './resultCounts.ts';
import { resultGroups, resultsOf } from './resultGroups.ts';
import { resultCounts, resultRows } from './resultViews.ts';
import { saveFindings, saveResults } from './storedResults.ts';
import { withSubject, type ResultRow } from './storedSubjects.ts';

const db = getDatabase();
let importId = 0;

beforeAll(migrate);
beforeEach(async () => {
  const { lastInsertRowid } = await db.run(
    "INSERT INTO imports (user_id, filename, data_import, status) VALUES (?, 'a.xml', '2025', 'imported')",
    [await createUser(db)],
  );
  importId = lastInsertRowid;
});

/**
 * Reads the table without the condition on which results count now, so rows that are hidden or not
 * yet removed show up here too.
 */
const stored = async () =>
  (await db.all<ResultRow>('SELECT * FROM verificari WHERE import_id = ? ORDER BY id', [importId])).map(
    withSubject,
  );
const importRow = () =>
  db.get('SELECT status, errors_count, risk_score, risk_level FROM imports WHERE id = ?', [importId]);

/** So many records of each status, in one category. */
function records(counts: Partial<Record<ResultStatus, number>>, categorie = 'Balanță'): VerificationResult[] {
  const results: VerificationResult[] = [];
  // The statuses come in this order whatever the order of the keys, so `{ ok: 2, info: 2, eroare:
  // 3 }` gives three errors, two infos, then two oks.
  for (const status of ['eroare', 'avertisment', 'info', 'ok'] as const) {
    for (let i = 0; i < (counts[status] ?? 0); i += 1) {
      addResult(results, categorie, `${status} ${i}`, 'BAL-001', status, null, 0, i);
    }
  }
  return results;
}

describe('the save', () => {
  test('replaces every earlier row and keeps the order of the list', async () => {
    await saveResults(db, importId, [records({ ok: 3 }, 'e-Factura (SPV)')]);
    // Of these 251 rows, the five with `info` appear in none of the returned counts.
    const results = records({ eroare: 240, avertisment: 2, info: 5, ok: 4 });
    Object.assign(results[0] ?? {}, { subject: { kind: 'sales', code: 'V&amp;8', id: 7, line: 9 } });
    Object.assign(results[1] ?? {}, { subject: { kind: 'account', code: '401.10' } });

    expect(await saveResults(db, importId, [results])).toEqual({ errors: 240, warnings: 2, ok: 4 });

    const rows = await stored();
    expect(rows).toMatchObject(results.map((result) => ({ ...result, subject: result.subject ?? null })));
    expect(rows[0]).toMatchObject({ xml_snippet: null, created_at: expect.stringMatching(/^\d{4}-/) });
    expect(await importRow()).toMatchObject({ status: 'verified', errors_count: 240 });
  });

  test('takes texts of any length; titles, codes and references are cut between characters', async () => {
    const results: VerificationResult[] = [];
    // Two such texts exceed the 1,000,000 characters allowed together in one statement, so the
    // results are written in two.
    const details = 'ș'.repeat(700_000);
    // 498 letters, an emoji and `b` are 500 characters but 501 UTF-16 units. This title must fit
    // whole; with `c` added it has 501 characters, and 499 of them plus `…` remain.
    const title = `${'a'.repeat(498)}😀b`;
    addResult(results, 'Jurnal', title, 'c'.repeat(60), 'info', details, null, null, 'l'.repeat(300));
    addResult(results, 'Jurnal', `${title}c`, null, 'info', details);

    await saveResults(db, importId, [results]);

    const [fits, cut] = await stored();
    expect(fits?.regula).toBe(title);
    expect(cut?.regula).toBe(`${'a'.repeat(498)}😀…`);
    expect(fits?.detalii === details && cut?.detalii === details).toBe(true);
    expect([fits?.cod_regula?.length, fits?.referinta_legala?.length]).toEqual([50, 255]);
  });

  test.each<[string, () => Promise<AsyncGenerator> | AsyncGenerator]>([
    ['a paper', async () => resultsOf(await resultGroups(importId))],
    ['a page', () => resultRows(importId, { categorie: '', status: '', page: 1, limit: 1000 })],
    ['a list for programs', () => resultsOfImport(importId)],
  ])(
    'refuses %s of the earlier results that is still being made: it would lack the rest',
    async (_, make) => {
      await saveResults(db, importId, [records({ eroare: 501 })]);
      const drawn = await make();
      // A generator runs nothing until its first `next`, so this starts the reading before the
      // results are replaced.
      await drawn.next();
      await saveResults(db, importId, [records({ eroare: 501 })]);
      await expect(Readable.from(drawn).toArray()).rejects.toThrow('Datele s-au schimbat între timp');
    },
  );

  test('that fails leaves the earlier results and counters', async () => {
    await saveResults(db, importId, [records({ eroare: 2 })]);
    // The valid and the invalid row go into the same insert. Its failure comes before the
    // transaction that would make new results count, and the cleanup then removes anything above
    // `results_to`.
    const broken = records({ eroare: 1 });
    // @ts-expect-error No family can write this; the database refuses it.
    broken.push({ ...broken[0], categorie: null });

    await expect(saveResults(db, importId, [broken])).rejects.toThrow();

    expect(await stored()).toHaveLength(2);
    expect(await importRow()).toMatchObject({ errors_count: 2 });
  });

  test('shows the earlier results until all new ones are written, also after a stop in between', async () => {
    const shown = async () =>
      (await resultCounts(importId, { categorie: '', status: '', page: 1, limit: 10 })).counts.total;
    const shownRows = async () => {
      let rows = 0;
      const all = { categorie: '', status: '', page: 1, limit: 1000 };
      for await (const part of resultRows(importId, all)) rows += part.length;
      return rows;
    };
    await saveResults(db, importId, [records({ ok: 3 })]);
    const seen: number[] = [];
    function* parts() {
      for (let part = 0; part < 3; part += 1) yield records({ eroare: 150 });
    }
    // The callback runs when all parts are inserted but before the transaction: readers still get
    // 3 while the table holds 3 + 450 = 453. Afterwards the earlier three are deleted.
    await saveResults(db, importId, parts(), async () => {
      seen.push(await shown(), await shownRows(), (await stored()).length);
    });
    expect([...seen, await shown(), (await stored()).length]).toEqual([3, 3, 453, 450, 450]);

    // What a server that was stopped while it wrote leaves behind.
    const last = (await stored()).at(-1)?.id ?? 0;
    // Ids above `results_to` are hidden, so readers lose the last 50 of 450 rows. The next save
    // removes those 50 before it writes its own.
    await db.run('UPDATE imports SET results_to = ? WHERE id = ?', [last - 50, importId]);
    expect(await shownRows()).toBe(400);
    await saveResults(db, importId, [records({ ok: 2 })]);
    expect([await shown(), (await stored()).length]).toEqual([2, 2]);
  });

  test('pages go from rank to rank and miss none, whatever is being replaced', async () => {
    const results = [
      ...records({ ok: 2, info: 2, eroare: 3 }, 'TVA'),
      ...records({ avertisment: 3, eroare: 2, ok: 1 }),
    ];
    await saveResults(db, importId, [results]);
    const read = async (filters: { status?: string; categorie?: string } = {}) => {
      const titles: string[] = [];
      // The 13 rows fill three pages of 4 and one of 1; page 5 must add nothing. Page 2 crosses
      // ranks: one error, then three warnings.
      for (let page = 1; page < 6; page += 1) {
        for await (const part of resultRows(importId, {
          status: '',
          categorie: '',
          page,
          limit: 4,
          ...filters,
        }))
          titles.push(...part.map(({ categorie, regula }) => `${categorie} ${regula}`));
      }
      return titles;
    };
    // Errors come first, then warnings, then `info` and `ok` as one rank. Within a rank the
    // category decides, so `Balanță ok 0` precedes `TVA info 0`.
    const all = [
      ...['Balanță eroare 0', 'Balanță eroare 1', 'TVA eroare 0', 'TVA eroare 1', 'TVA eroare 2'],
      ...['Balanță avertisment 0', 'Balanță avertisment 1', 'Balanță avertisment 2'],
      ...['Balanță ok 0', 'TVA info 0', 'TVA info 1', 'TVA ok 0', 'TVA ok 1'],
    ];
    expect(await read()).toEqual(all);
    expect(await read({ categorie: 'TVA' })).toEqual(all.filter((title) => title.startsWith('TVA')));
    expect(await read({ status: 'ok' })).toEqual(all.filter((title) => title.includes('ok')));

    const last = (await stored()).at(-1)?.id ?? 0;
    // Marks the TVA rows as replaced without writing new ones: they stay in the table, but pages
    // must skip them. No save runs here, so the counts are renewed separately.
    await db.run("UPDATE imports SET replaced_category = 'TVA', replaced_to = ? WHERE id = ?", [
      last,
      importId,
    ]);
    await countAgain(db, importId, await idsOfCounts(importId));
    expect(await read()).toEqual(all.filter((title) => title.startsWith('Balanță')));
  });

  test('of an import that is gone stores nothing', async () => {
    await db.run('DELETE FROM imports WHERE id = ?', [importId]);
    expect(await saveResults(db, importId, [records({ eroare: 1 })])).toEqual({
      errors: 0,
      warnings: 0,
      ok: 0,
    });
    expect(await stored()).toEqual([]);
  });
});

// Each case holds results, score and level. The category matters: eight errors give 75 under `TVA`
// but 60 under `Balanță`. An empty list has no score, which differs from a score of 0.
test.each([
  [
    [...records({ eroare: 1 }, 'Plăți cash peste limită'), ...records({ eroare: 1, avertisment: 3, ok: 5 })],
    23,
    'scăzut',
  ],
  [records({ eroare: 8 }, 'Alerte antifrauda'), 75, 'ridicat'],
  [records({ eroare: 8 }, 'TVA'), 75, 'ridicat'],
  [records({ eroare: 8 }), 60, 'mediu'],
  [records({ info: 4, ok: 1 }), 0, 'scăzut'],
  [[], null, null],
])('risk of case %#', async (results, risk_score, risk_level) => {
  await saveResults(db, importId, [results]);
  expect(await importRow()).toMatchObject({ risk_score, risk_level });
});

test('the risk follows where one category is judged anew, and leaves out the e-invoices', async () => {
  await saveResults(db, importId, [[...records({ eroare: 8 }, 'TVA'), ...records({ ok: 8 })]]);
  expect(await importRow()).toMatchObject({ risk_score: 45 });
  // Replaces the TVA rows alone, so the score now rests on the eight stored oks of the other
  // category and these eight new ones.
  await saveFindings(importId, 'TVA', records({ ok: 8 }, 'TVA'));
  await saveFindings(importId, 'e-Factura (SPV)', records({ eroare: 8 }, 'e-Factura (SPV)'));
  // The eight errors are those of the e-invoices: they enter `errors_count` but are filtered out
  // before the score is computed.
  expect(await importRow()).toMatchObject({ errors_count: 8, risk_score: 0, risk_level: 'scăzut' });
});
