/*
 * Runs the whole verification against a real database and looks at what it returns, stores and
 * tells on the way. Tests import a fixture file, mostly spoil something in it or put made-up
 * families into the run order, call `runAllVerifications`, and compare the results with the rows
 * of `verificari`. The run order is one array shared with the code under test, so it is changed in
 * place and put back after each use. Gates and timers steer the families that start early, so that
 * their order does not hang on chance. The last test reads the rounding tolerance from the
 * settings alone.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { beforeAll, describe, expect, test } from 'vitest';
import { auditFile, credit, debit, type AuditFile } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { importPlaces } from '../../base/work/places.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { runAllVerifications } from './index.ts';
import { addResult, type Results } from './results.ts';
import type { Run } from './run.ts';
import { runOrder, type Family } from './runOrder.ts';
import { getTolerance } from './tolerance.ts';

beforeAll(migrate);

const db = getDatabase();

/**
 * The default builds a new file on each call, so what one test changes in its books does not reach
 * another.
 */
async function imported(file: AuditFile = auditFile()): Promise<number> {
  return (await importFixture(db, file)).importId;
}

async function stored(importId: number) {
  const rows = await db.all<{ regula: string }>(
    'SELECT regula FROM verificari WHERE import_id = ? ORDER BY id',
    [importId],
  );
  return rows.map(({ regula }) => regula);
}

/** Runs with these at the end of the run order, or instead of it. */
async function withFamilies<T>(entries: typeof runOrder, work: () => Promise<T>, first = runOrder.length) {
  // With the default `first` nothing is cut out and the entries are appended; with 0 the whole
  // order is cut out and kept in `replaced`. It must be the same array, because `askFamilies`
  // loops over that one and would not see a copy.
  const replaced = runOrder.splice(first, runOrder.length, ...entries);
  try {
    return await work();
  } finally {
    // Also reached when the run rejects, which several tests expect. It takes out as many entries
    // as were put in, so `work` must not change the length of the order itself.
    runOrder.splice(first, entries.length, ...replaced);
  }
}

function runWith(family: Family, importId: number): Promise<Results> {
  return withFamilies([family], () => runAllVerifications(importId));
}

describe('a run', () => {
  test('finds nothing in sound books, and marks them verified', async () => {
    const file = auditFile();
    file.account('1012').opening_credit_balance = 17_190;
    file.account('1061').opening_credit_balance = 4000;
    file.post([debit('641', 300), credit('421', 300)], { transaction_date: '2025-03-31' });
    const importId = await imported(file);
    const results = [...(await runAllVerifications(importId))];
    expect(results.filter(({ status }) => status === 'eroare' || status === 'avertisment')).toEqual([]);
    // Rows read by id must match the returned results one for one, so a result lost, doubled or
    // moved while saving shows here.
    expect(await stored(importId)).toEqual(results.map(({ regula }) => regula));
    const ok = results.filter(({ status }) => status === 'ok').length;
    expect(await db.get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId])).toMatchObject({
      status: 'verified',
      errors_count: 0,
      warnings_count: 0,
      ok_count: ok,
      risk_score: 0,
      risk_level: 'scăzut',
    });
  });

  test('tells its steps in the order of the run', async () => {
    const steps: string[] = [];
    await runAllVerifications(await imported(), (step) => steps.push(step));
    const announced = runOrder.flatMap((entry) => ('step' in entry ? [entry.step] : []));
    // The comparison is exact: the two last steps come from `verify`, after all families, and a
    // family that told a step of its own on this file would break it.
    expect(steps).toEqual([...announced, 'save_results', 'risk_score']);
  });

  test('joins documents and journal whose transaction ids differ by blanks', async () => {
    const importId = await imported();
    const ids = 'SELECT DISTINCT transaction_id AS id FROM';
    const before = await db.all(`${ids} tranzactii WHERE import_id = ? ORDER BY id`, [importId]);
    // Puts the blank before every zero, so an id like "T100" becomes "T1 0 0". Ids without a zero
    // stay as they are.
    const spoil = (table: string, blank: string) =>
      db.run(`UPDATE ${table} SET transaction_id = REPLACE(transaction_id, '0', ?) WHERE import_id = ?`, [
        `${blank}0`,
        importId,
      ]);
    // Transactions have to be spoiled along with their lines: the run looks for blanks in
    // `tranzactii` first and touches `transaction_lines` only if it finds some there.
    await spoil('tranzactii', ' ');
    await spoil('transaction_lines', ' ');
    await spoil('purchase_invoices', '\t');
    await spoil('payments', '\u00a0');

    await runAllVerifications(importId);

    expect(await db.all(`${ids} tranzactii WHERE import_id = ? ORDER BY id`, [importId])).toEqual(before);
    for (const table of ['transaction_lines', 'purchase_invoices', 'payments']) {
      const found = await db.all<{ id: string }>(`${ids} ${table} WHERE import_id = ?`, [importId]);
      // Each id found must be among those of the transactions; the reverse is not asked, since not
      // every transaction has an invoice or a payment.
      expect(before).toEqual(expect.arrayContaining(found));
    }
  });

  test('keeps the earlier results when a family fails, unless the family stands alone', async () => {
    const importId = await imported();
    const before = await runAllVerifications(importId);
    const failing = async ({ results }: Run) => {
      addResult(results, 'Alerte', 'Găsit înainte de eșec', 'ALR-001', 'avertisment');
      throw new Error('tabela lipsește');
    };

    await expect(runWith({ check: failing }, importId)).rejects.toThrow('tabela lipsește');
    // The failure ends the run before `saveResults`, so the rows of the earlier run still stand.
    expect(await stored(importId)).toHaveLength(before.length);

    const isolated = { tag: '[ALR]', about: 'avansurile' };
    await runWith({ check: failing, isolated }, importId);
    const found = ['Găsit înainte de eșec', 'Verificare neefectuată: avansurile'];
    expect((await stored(importId)).slice(-2)).toEqual(found);

    // Whoever cannot read the database has found nothing wrong, and knows nothing.
    const lost = async () => {
      // Has the shape of a lost connection as the database driver reports it. Even a family that
      // stands alone must pass it on instead of turning it into a "Verificare neefectuată" result.
      throw Object.assign(new Error('Connection lost'), { code: 'PROTOCOL_CONNECTION_LOST', fatal: true });
    };
    await expect(runWith({ check: lost, isolated }, importId)).rejects.toThrow('Connection lost');
    const noTable = async () => void (await db.get('SELECT id FROM no_such_table'));
    await expect(runWith({ check: noTable, isolated }, importId)).rejects.toThrow('no_such_table');
    expect((await stored(importId)).slice(-2)).toEqual(found);
  });

  test('helps with errors and warnings, once each', async () => {
    const file = auditFile();
    file.journalLine('604').debit_amount = 900;
    file.account('5121').closing_debit_balance = 7;
    const importId = await imported(file);
    await runAllVerifications(importId);
    const results = await db.all<{ cod_regula: string; detalii: string | null }>(
      'SELECT cod_regula, detalii FROM verificari WHERE import_id = ?',
      [importId],
    );
    // Counts the tips in the first stored result of a rule; a rule that found nothing gives 0, so
    // a 1 also proves that it fired. Without the `g` flag the match would stop at the first block
    // and hide a second one.
    const blocks = (code: string) =>
      results.find(({ cod_regula }) => cod_regula === code)?.detalii?.match(/class="cv-tips"/g)?.length ?? 0;
    expect({ jrn: blocks('JRN-001'), bal: blocks('BAL-001'), cor: blocks('COR-002') }).toEqual({
      jrn: 1,
      bal: 1,
      cor: 1,
    });
  });
});

function gate() {
  let open = () => {};
  // The promise calls its function at once, so `open` is already the resolver when the gate is
  // returned. Opening it twice does no harm.
  const opened = new Promise<void>((resolve) => (open = resolve));
  return { opened, open: () => open() };
}

describe('a family that starts early', () => {
  const found = ({ results }: Run, title: string) => addResult(results, 'Test', title, 'T-001', 'info');
  const titles = async (entries: typeof runOrder, importId: number) => {
    const results = await withFamilies(entries, () => runAllVerifications(importId), 0);
    return [...results].map(({ regula }) => regula);
  };

  test.each(['before', 'after'])('has its results where the run awaits it; it ends %s that', async (when) => {
    const { opened: reached, open: reach } = gate();
    const lookup = async (run: Run) => {
      found(run, 'căutat');
      if (when === 'after') await reached;
      found(run, 'aflat');
    };
    const last = async (run: Run) => {
      found(run, 'ultima dinainte');
      // The delay lets the run get past this family and wait at `awaits` before the lookup can go
      // on. In the "before" case nobody waits for the gate.
      setTimeout(reach, 20);
    };
    const next = async (run: Run) => found(run, 'următoarea');
    const entries = [{ check: lookup, early: true as const }, { check: last }, { awaits: lookup }];
    const order = ['ultima dinainte', 'căutat', 'aflat'];
    expect(await titles([...entries, { check: next }], await imported())).toEqual([...order, 'următoarea']);
    // Without a place of its own it is awaited at the end.
    expect(await titles(entries.slice(0, 2), await imported())).toEqual(order);
  });

  test('tells how far it is once the run waits for it', async () => {
    const { opened: reached, open: reach } = gate();
    const lookup = async ({ onProgress }: Run) => {
      onProgress('căutare', '1/3');
      onProgress('căutare', '2/3');
      await reached;
      onProgress('căutare', '3/3');
    };
    const entries = [
      { check: lookup, early: true as const },
      { step: 'altele', message: '' },
      { step: 'căutare', message: '' },
      { awaits: lookup },
    ];
    const told: string[] = [];
    const importId = await imported();
    const tell = (step: string, message: string) => {
      told.push(`${step} ${message}`);
      // The lookup stands still until "2/3" is told, which happens only when the run begins to
      // wait for it. "1/3" is never told, as later news replaces it, while "3/3" then passes
      // straight through.
      if (message === '2/3') reach();
    };
    await withFamilies(entries, () => runAllVerifications(importId, tell), 0);
    expect(told.slice(0, 4)).toEqual(['altele ', 'căutare ', 'căutare 2/3', 'căutare 3/3']);
  });

  test('ends the run if it fails, unless it stands alone', async () => {
    const importId = await imported();
    const failing = async (run: Run) => {
      found(run, 'găsit înainte');
      throw new Error('serviciul tace');
    };
    const early = { check: failing, early: true as const };
    await expect(titles([early, { awaits: failing }], importId)).rejects.toThrow('serviciul tace');
    const isolated = { tag: '[T]', about: 'serviciul' };
    expect(await titles([{ ...early, isolated }], importId)).toEqual([
      'găsit înainte',
      'Verificare neefectuată: serviciul',
    ]);
  });

  test('lets others work only while the whole run waits for it', async () => {
    const imports = await Promise.all(Array.from({ length: 8 }, () => imported()));
    const { opened: answered, open: answer } = gate();
    let [working, most, waiting] = [0, 0, 0];
    // As those who ask outside services do, it offers its place; the families beside it still stand there.
    const lookup = () => importPlaces.away(() => answered);
    // Counts how many runs are in this family at once; the short wait makes them overlap if they
    // can.
    const busy = async () => {
      working += 1;
      most = Math.max(most, working);
      await wait(5);
      working -= 1;
      waiting += 1;
      // Nobody answers before all have come this far: that takes the places of those who wait.
      if (waiting === imports.length) answer();
    };
    const entries = [{ check: lookup, early: true as const }, { check: busy }, { awaits: lookup }];
    const runs = () =>
      Promise.all(imports.map((importId) => importPlaces.use(() => runAllVerifications(importId))));
    await withFamilies(entries, runs, 0);
    // More than 2 would mean that a lookup gave away its run's place while the run was still
    // working. If waiting runs kept their places, the eighth would never get here and the gate
    // would stay shut.
    expect(most).toBe(2);
  });
});

// A decimal comma counts as a point, and zero is a valid tolerance. Negative, unreadable, empty
// and null values fall back to 0.01; the empty one needs care, since `Number('')` is 0 in
// JavaScript.
test.each([
  ['0.05', 0.05],
  ['0,05', 0.05],
  ['0', 0],
  ['-1', 0.01],
  ['abc', 0.01],
  ['', 0.01],
  [null, 0.01],
])('a tolerance setting of %j counts as %d', async (value, tolerance) => {
  await db.run('UPDATE setari SET value = ? WHERE `key` = ?', [value, 'toleranta_rotunjire']);
  expect(await getTolerance(db)).toBe(tolerance);
  await db.run('UPDATE setari SET value = ? WHERE `key` = ?', ['0.01', 'toleranta_rotunjire']);
});
