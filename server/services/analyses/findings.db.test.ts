/*
 * Checks how saved findings become a risk score, an audit simulation, a timeline and a narrative
 * report, against a real database. A test usually imports a fixture file, saves findings invented
 * for it and then asks an analysis for the result by import id. Findings are written as short
 * literals; resultsOf fills in the rest and importWith stores them along with a new import. The
 * database is shared by the tests here, so their own queries and updates are bound to the id of
 * the import just made.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import type { ResultStatus, ResultSubject, VerificationResult } from '../../../contract/results.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { addResult } from '../corelatii/results.ts';
import { saveResults } from '../corelatii/storedResults.ts';
import { auditSimulation } from './auditSimulation.ts';
import { narrativeReport } from './narrative.ts';
import { calculateRiskScore } from './riskScore.ts';
import { auditTimeline } from './timeline.ts';

const db = getDatabase();
// The tables must exist before the first import, so the migrations run ahead of every test here.
beforeAll(migrate);

/**
 * What a test wants to say about a finding; whatever it leaves out is filled in by resultsOf, so
 * an empty object is already a complete error.
 */
interface Finding {
  category?: string;
  status?: ResultStatus;
  rule?: string;
  title?: string;
  details?: string;
  /**
   * The order matters: expected comes first, found second. [100, 70.5] makes a difference of 29.5
   * in the totals.
   */
  values?: [expected: number, found: number];
  subject?: ResultSubject;
}

/**
 * Goes through addResult instead of building the results by hand, so they have the shape that
 * saveResults takes. The defaults apply to each finding by itself, and the rest object keeps the
 * fields without a default: details, values and subject.
 */
function resultsOf(findings: Finding[]): VerificationResult[] {
  const results: VerificationResult[] = [];
  for (const {
    category = 'Balanță',
    status = 'eroare',
    rule = 'BAL-002',
    title = 'Titlu',
    ...one
  } of findings) {
    // Without values both sides are null and not 0, so the finding carries no amounts at all.
    const [expected = null, found = null] = one.values ?? [];
    addResult(results, category, title, rule, status, one.details, expected, found, 'Lege', one.subject);
  }
  return results;
}

/**
 * The default file is built anew on each call, so no two imports share one. A test that needs
 * certain invoices prepares its own file first, as the timeline test does.
 */
async function importWith(findings: Finding[], file = auditFile()): Promise<number> {
  const { importId } = await importFixture(db, file);
  await saveResults(db, importId, [resultsOf(findings)]);
  return importId;
}

/**
 * The same object is repeated and not copied, which is enough because resultsOf only reads it.
 * Findings that are alike still become separate results, as the counts below show.
 */
const times = (count: number, finding: Finding) => Array.from({ length: count }, () => finding);

describe('the risk score', () => {
  test('is the stored one, with the counts of every category', async () => {
    // Five errors, four warnings and one info make ten checks. The info counts as ok within its
    // category, Plăți, yet the ok of the whole stays 0.
    const importId = await importWith([
      ...times(5, { category: 'Jurnal' }),
      ...times(4, { category: 'Jurnal', status: 'avertisment' }),
      { category: 'Plăți', status: 'info' },
    ]);
    const score = {
      score: 40,
      level: 'mediu',
      total_verificari: 10,
      erori: 5,
      avertismente: 4,
      ok: 0,
      categorii: {
        Jurnal: { erori: 5, avertismente: 4, ok: 0 },
        Plăți: { erori: 0, avertismente: 0, ok: 1 },
      },
    };
    expect(await calculateRiskScore(importId)).toEqual(score);

    // With the stored score wiped, the next call has to work it out again from the findings. It
    // must reach the same figures and also write score and level back to the import, which the
    // last query looks up.
    await db.run('UPDATE imports SET risk_score = NULL, risk_level = NULL WHERE id = ?', [importId]);
    expect(await calculateRiskScore(importId)).toEqual(score);
    expect(await db.get('SELECT risk_score, risk_level FROM imports WHERE id = ?', [importId])).toEqual({
      risk_score: 40,
      risk_level: 'mediu',
    });
  });

  test('is unknown before anything was checked, and stays unstored', async () => {
    // This import has no saved findings at all. The score of 0 then comes with the level
    // necunoscut, so it can't be taken for a good result, and the column must still be null
    // afterwards.
    const { importId } = await importFixture(db, auditFile());
    expect(await calculateRiskScore(importId)).toMatchObject({
      score: 0,
      level: 'necunoscut',
      categorii: {},
    });
    expect(await db.get('SELECT risk_score FROM imports WHERE id = ?', [importId])).toEqual({
      risk_score: null,
    });
    // Without any checks the simulation refuses, where the score still gives an answer.
    await expect(auditSimulation(importId)).rejects.toThrow('Rulați mai întâi verificările');
  });
});

describe('the audit simulation', () => {
  test('puts the gravest areas first and shows five findings of each, without their tags', async () => {
    // The errors add up to |100 - 70.5| = 29.5 and the warnings to |10 - 4| = 6. Ten findings are
    // three errors, five warnings, one ok and one info, so the info shows only in the total.
    const importId = await importWith([
      { category: 'Jurnal', status: 'avertisment', values: [10, 4] },
      { category: 'TVA', values: [100, 70.5], details: 'Baza <b>100</b><div class="cv-tips">Sfat</div>' },
      ...times(2, { category: 'TVA', details: 'x'.repeat(9000) }),
      ...times(3, { category: 'TVA', status: 'avertisment' }),
      { category: 'Continuitate solduri', status: 'info', rule: 'CSI-000' },
      { category: 'Tranzacții suspecte', rule: 'WKD-001', status: 'avertisment', values: [0, 37] },
      { category: 'Plăți', status: 'ok' },
    ]);
    const { summary, risk_areas: areas, inspector_focus: focus } = await auditSimulation(importId);
    // 37 entries on Sundays are no 37 lei.
    expect(summary).toEqual({
      total_verificari: 10,
      erori: 3,
      avertismente: 5,
      ok: 1,
      impact_estimat_erori: 29.5,
      impact_estimat_avertismente: 6,
    });
    // The area with errors leads, and those with warnings alone follow. Plăți has nothing but an
    // ok and makes no area. The info of Continuitate solduri does make one, where it counts under
    // both avertismente and informari although the summary leaves it out of the warnings.
    expect(
      areas.map(({ categorie, severitate, erori, avertismente, informari }) => [
        categorie,
        severitate,
        erori,
        avertismente,
        informari,
      ]),
    ).toEqual([
      ['TVA', 'ridicată', 3, 3, 0],
      ['Jurnal', 'medie', 0, 1, 0],
      ['Tranzacții suspecte', 'medie', 0, 1, 0],
      ['Continuitate solduri', 'medie', 0, 1, 1],
    ]);
    const [vat] = areas;
    // TVA has six findings and five are shown: its three errors come first, and two of the three
    // warnings fill what is left.
    expect(vat?.detalii.map(({ status }) => status)).toEqual([
      ...times(3, {}).map(() => 'eroare'),
      'avertisment',
      'avertisment',
    ]);
    // The tags go but their text stays, except for the block of tips, which disappears with its
    // content.
    expect(vat?.detalii[0]?.detalii).toBe('Baza 100');
    // The details were 9000 characters long; what is left has at most 1000 of them and an ellipsis
    // that tells of the cut.
    expect(vat?.detalii[1]?.detalii).toMatch(/^x{900,1000} …$/);
    expect(focus).toEqual([{ zona: 'TVA', probabilitate_verificare: 'foarte ridicată', numar_probleme: 6 }]);
  });

  test('advises by rule, and takes silent registries for no area', async () => {
    // ANAF-ERR, VIES-ERR and VIES-SUM are counted as warnings in the summary but belong to no
    // area. So Verificare VIES is missing below, and Verificare ANAF has one problem instead of
    // two.
    const importId = await importWith([
      { category: 'Sold casă zilnic', rule: 'CSZ-002', status: 'avertisment' },
      { category: 'Verificare ANAF', rule: 'TAXTYPE-004' },
      { category: 'Verificare ANAF', rule: 'ANAF-ERR', status: 'avertisment' },
      { category: 'Verificare VIES', rule: 'VIES-ERR', status: 'avertisment' },
      { category: 'Verificare VIES', rule: 'VIES-SUM', status: 'avertisment' },
    ]);
    const { summary, risk_areas: areas, inspector_focus: focus } = await auditSimulation(importId);
    expect(summary).toMatchObject({ total_verificari: 5, erori: 1, avertismente: 4 });
    expect(
      areas.map(({ categorie, recomandare, detalii }) => [categorie, recomandare, detalii.length]),
    ).toEqual([
      ['Verificare ANAF', expect.stringMatching(/^TAXTYPE-004 — .*regimul de TVA/), 1],
      [
        'Sold casă zilnic',
        'Verificați constatările, corectați ce este greșit și încărcați din nou fișierul.',
        1,
      ],
    ]);
    // It is the only finding there: no others need advice.
    expect(areas[0]?.recomandare).not.toMatch(/inactiv|Celelalte constatări/);
    expect(focus.map(({ zona, numar_probleme }) => [zona, numar_probleme])).toEqual([
      ['Verificare ANAF', 1],
      ['Sold casă zilnic', 1],
    ]);
  });
});

describe('the timeline', () => {
  test('dates a finding by the row that it speaks of, though its number recurs', async () => {
    const file = auditFile();
    // Both invoices bear the number F1, so the number alone can't tell which day or supplier a
    // finding means.
    for (const [supplier, day, amount] of [
      ['Papetărie SRL', '2025-03-04', 100],
      ['Mobilă & Fii SRL', '2025-03-18', 200],
    ] as const) {
      const lines = [{ account_id: '604', amount }];
      file.purchase({ supplier, invoice_no: 'F1', invoice_date: day, lines });
    }
    const { importId } = await importFixture(db, file);
    // Sorted by id, the second row is the invoice of 18 March, as the files' rows are expected in
    // the order they were added.
    const [, second] = await db.all<{ id: number }>(
      "SELECT id FROM purchase_invoices WHERE import_id = ? AND invoice_no = 'F1' ORDER BY id",
      [importId],
    );
    const [entry] = await db.all<{ id: number; code: string; day: string }>(
      'SELECT id, transaction_id AS code, transaction_date AS day FROM tranzactii WHERE import_id = ? ORDER BY id',
      [importId],
    );
    // Each title names the way to a date: by row id for factura and nota, by the date written in
    // the title for the cash balance, by the invoice number in the details for text. An account
    // alone has no day, and neither has T9.
    await saveResults(db, importId, [
      resultsOf([
        { title: 'factura', subject: { kind: 'purchase', code: 'F1', id: second?.id } },
        {
          title: 'nota',
          status: 'info',
          subject: { kind: 'transaction', code: entry?.code ?? '', id: entry?.id },
        },
        { title: 'cont', subject: { kind: 'account', code: '401' }, values: [5, 2] },
        { title: 'Sold negativ casă 5311 la 18.03.2025', subject: { kind: 'account', code: '5311' } },
        { title: 'text', details: 'Vezi factura F1, a unui furnizor reprezintă 65% din total' },
        { title: 'absent', details: 'Tranzacția T9 a clientului' },
      ]),
    ]);

    const { summary, timeline, undated } = await auditTimeline(importId);
    // Five of the six are errors, as nota is an info. The impact is |5 - 2| = 3, from the only
    // finding with values. The two days with problems are 4 and 18 March; the day of nota isn't
    // among them.
    expect(summary).toEqual({
      total_events: 6,
      evenimente_afisate: 6,
      erori: 5,
      avertismente: 0,
      impact_total: 3,
      zile_cu_probleme: 2,
    });
    const days = timeline.map(({ data, erori, events }) => [data, erori, events.map(({ regula }) => regula)]);
    // The lists of events are compared whole, so nothing else may fall on these two days. The
    // finding that knows only the number F1 lands on the first invoice that bears it, 4 March.
    expect(days).toContainEqual(['2025-03-18', 2, ['factura', 'Sold negativ casă 5311 la 18.03.2025']]);
    expect(days).toContainEqual(['2025-03-04', 1, ['text']]);
    expect(timeline.flatMap(({ events }) => events).find(({ regula }) => regula === 'nota')).toMatchObject({
      data: entry?.day,
      tranzactie: entry?.code,
    });
    // Supplier and amount must come from the second invoice, whose line is 200, and not from the
    // first with its line of 100.
    expect(timeline.flatMap(({ events }) => events).find(({ regula }) => regula === 'factura')).toMatchObject(
      {
        factura: 'F1',
        partener: 'Mobilă & Fii SRL',
        tip_partener: 'furnizor',
        suma: 238,
      },
    );
    // Findings without a day are kept apart instead of being dropped. The word clientului in a
    // text is no name, so partener stays null.
    expect(undated.map(({ regula, cont, suma, partener }) => [regula, cont, suma, partener])).toEqual([
      ['cont', '401', 3, null],
      ['absent', null, null, null],
    ]);
  });

  test('of thousands of findings lists the errors, and says of how many', async () => {
    // The warnings are saved first on purpose: a plain cut at 5000 would keep 3000 of them and
    // only 2000 errors. All 4000 errors must be listed, which leaves room for 1000 warnings, while
    // the summary still counts 7000.
    const importId = await importWith([
      ...times(3000, { status: 'avertisment' }),
      ...times(4000, { status: 'eroare' }),
    ]);
    const { summary, undated } = await auditTimeline(importId);
    expect(summary).toMatchObject({ total_events: 7000, evenimente_afisate: 5000, erori: 4000 });
    expect(undated.filter(({ status }) => status === 'eroare')).toHaveLength(4000);
  });
});

test('the narrative calls no books sound that a declaration contradicts', async () => {
  const importId = await importWith([{ status: 'ok' }]);
  const told = async () => (await narrativeReport(importId)).sectiuni.map(({ continut }) => continut).join();
  // The g flag makes match return every occurrence, so the length counts both phrases; without it
  // only the first would come back.
  const praise = /nu prezintă anomalii|în general conformă/g;
  expect((await told()).match(praise)).toHaveLength(2);
  // The findings stay as they were, a single ok. Only the count of errors on the import changes,
  // and that must be enough to silence both phrases.
  await db.run('UPDATE imports SET comparison_errors = 2 WHERE id = ?', [importId]);
  expect(await told()).toContain('Comparația cu declarațiile depuse are 2 erori.');
  expect((await told()).match(praise)).toBeNull();
});

test('the narrative names errors of equal weight by their codes, whichever were found first', async () => {
  // The codes are out of order, and A-1 is saved last, so the order in which they were found would
  // give another answer. Three of the five are named, sorted by code.
  const errors = ['Z-3', 'Z-1', 'Z-2', 'Z-4'].map((rule) => ({ category: 'Jurnal', rule, title: rule }));
  const found = [...errors, { category: 'Balanță', rule: 'A-1', title: 'A-1' }];
  const { sectiuni } = await narrativeReport(await importWith(found));
  // Takes the text after each bullet; the m flag lets ^ and $ match at every line of a section.
  const told = sectiuni.flatMap(({ continut }) => continut.match(/(?<=^• ).*$/gm) ?? []);
  expect(told).toEqual(['A-1', 'Z-1', 'Z-2']);
});
