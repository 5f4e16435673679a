/*
 * Runs the PDF reports and Excel exports against a database and checks what a reader would see.
 * Rows are inserted, a generator runs, and the assertions look at the texts caught while drawing
 * or at the cells of the workbook read back from its bytes. The tables are migrated once, and the
 * tests with data create their own import or declaration and ask for it by id, so they need no
 * emptied tables. The grading of risk and the choice of recommendations are checked on plain
 * values.
 */
import { buffer } from 'node:stream/consumers';
import { read, utils } from '@e965/xlsx';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ResultStatus, VerificationResult } from '../../../contract/results.ts';
import { emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { workbookStream } from '../../base/documents/workbook.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { importRecord } from '../books/record.ts';
import { recommendationsFor } from '../corelatii/recommendations.ts';
import { generateAuditReportPdf, reportRisk } from './auditReportPdf.ts';
import type { Category } from '../corelatii/rules/categories.ts';
import { exportD394, exportVerificari } from './excelExporter.ts';
import { generateSaftVerifyPdf } from './saftVerifyPdfGenerator.ts';

const db = getDatabase();
beforeAll(migrate);
// Spies of an earlier test are undone before the next one starts. The void keeps the hook from
// returning anything, since Vitest gives a meaning to what a hook returns.
beforeEach(() => void vi.restoreAllMocks());

/** An import whose checks found exactly this. */
async function importWith(...results: Partial<VerificationResult>[]): Promise<number> {
  const { importId } = await importFixture(db, emptyBooks({ company_name: 'Alfa & Beta SRL' }));
  // These names and the values returned for each row below must stay in the same order.
  const columns = ['categorie', 'regula', 'status', 'cod_regula', 'detalii', 'diferenta', 'referinta_legala'];
  await db.bulkInsert(
    'verificari',
    ['import_id', ...columns],
    results.map((result) => {
      // The defaults let a test state only what matters to it: importWith({}) stores one passed
      // result, importWith() none at all.
      const { categorie = 'Balanță', regula = 'Regulă', status = 'ok', cod_regula = 'BAL-001' } = result;
      const { detalii = null, diferenta = null, referinta_legala = null } = result;
      return [importId, categorie, regula, status, cod_regula, detalii, diferenta, referinta_legala];
    }),
  );
  return importId;
}

/**
 * Details with all that needs cleaning: a summary with a click hint, a table, an entity, a tip and
 * a comment marker. The print keeps "2 conturi:" and "5121 · A & B" and drops the tip; the
 * workbook keeps the tip's text too.
 */
const table =
  '<details><summary>2 conturi — click pentru detalii</summary><table><tr><td>5121</td><td>A &amp; B</td></tr></table>' +
  '<div class="cv-tips">Sfat</div></details><!--COMPARE:suppliers:401-->';

test('errors first, texts without markup, laws once: in print and in the workbook', async () => {
  const law = 'OMFP 1802/2014';
  // The order of insertion is deliberately not the expected one: a warning of another category
  // comes first, and the error follows two warnings.
  const importId = await importWith(
    {
      categorie: 'Alerte',
      status: 'avertisment',
      diferenta: -5,
      regula: 'a'.repeat(85),
      referinta_legala: law,
    },
    {
      categorie: 'TVA',
      status: 'avertisment',
      regula: 'Avertisment TVA',
      cod_regula: 'TAXTYPE-ERR',
      detalii: `O constatare ${'lungă '.repeat(40)}până la capăt.`,
    },
    { categorie: 'TVA', status: 'eroare', regula: 'Eroare TVA', detalii: table, diferenta: 1234.5 },
    { categorie: 'Jurnal', status: 'ok', regula: 'Jurnal în ordine', referinta_legala: law },
    { categorie: 'Jurnal', status: 'info', regula: 'De știut' },
  );
  const drawn = watchPdfs();
  await generateSaftVerifyPdf(importId);
  const texts = drawn.texts.map(({ text }) => text);
  // TVA must precede Alerte because it holds an error, and within TVA the error precedes the
  // warning.
  const places = ['TVA (2)', 'Eroare TVA', 'Avertisment TVA', 'Alerte (1)', 'Jurnal (1)', 'Jurnal în ordine'];
  // Compares the positions with their own sorted copy. A text that was not drawn has position -1,
  // which could still pass in first place, so the next assertion also demands that all of them are
  // present.
  expect(places.map((text) => texts.indexOf(text))).toEqual(
    places.map((text) => texts.indexOf(text)).toSorted((a, b) => a - b),
  );
  expect(texts).toEqual(
    expect.arrayContaining([...places, 'TAXTYPE-ERR', '2 conturi:', '5121 · A & B', '1.234,50']),
  );
  // Two results cite this law, one a warning and one passed, yet it is printed once.
  expect(texts.filter((text) => text === law)).toHaveLength(1);
  // In print, results of status info are left out, a negative difference is not shown, and tips
  // are dropped.
  expect(texts.join(' ')).not.toMatch(/De știut|-5,00|Sfat/);
  // Nothing that a finding says is cut.
  expect(texts.join(' ')).toMatch(/O constatare (?:lungă ){40}până la capăt\./);
  // Joined without spaces, because a word of 85 letters may be drawn in several pieces.
  expect(texts.join('')).toContain('a'.repeat(85));

  const { wb } = exportVerificari(await importRecord(importId));
  // Writing the workbook and reading it back tests the real cells, and it is the writing that
  // pulls the rows from the database.
  const book = read(await buffer(workbookStream(wb)));
  const rows: Record<string, unknown>[] = utils.sheet_to_json(book.Sheets['Verificări'] ?? {});
  // Here the status alone decides across categories, so the Alerte warning stands between the two
  // TVA results, unlike in print. The info result, absent from the print, comes last.
  expect(rows.map((row) => row.Regulă)).toEqual([
    'Eroare TVA',
    'a'.repeat(85),
    'Avertisment TVA',
    'Jurnal în ordine',
    'De știut',
  ]);
  expect(rows[0]).toMatchObject({ Detalii: '2 conturi: 5121 A & B Sfat', Diferență: 1234.5 });
});

test('an import without results', async () => {
  const importId = await importWith();
  const drawn = watchPdfs();
  await generateSaftVerifyPdf(importId);
  expect(drawn.find('Rezultat')).toHaveLength(1);
  // The bracket belongs to the heading of the passed checks with its count; neither that section
  // nor the one on laws may appear when there is nothing to list.
  expect(drawn.texts.map(({ text }) => text).join()).not.toMatch(/trecute cu succes \(|Referințe/);

  // Emptied in place, since the same watcher goes on collecting; what follows is the audit report
  // alone.
  drawn.texts.length = 0;
  await generateAuditReportPdf(importId);
  const texts = drawn.texts.map(({ text }) => text);
  expect(texts).toEqual(expect.arrayContaining(['Alfa & Beta SRL', '100%', 'SCĂZUT']));
  expect(texts.join(' ')).toContain('nu a identificat probleme semnificative');
});

test('papers about the checks name the errors of declarations', async () => {
  const importId = await importWith({});
  const drawn = watchPdfs();
  // Draws both papers afresh and returns their texts as one string, so a single match can be
  // counted across the two.
  const told = async () => {
    drawn.texts.length = 0;
    await generateSaftVerifyPdf(importId);
    await generateAuditReportPdf(importId);
    return drawn.texts.map(({ text }) => text).join(' ');
  };
  expect(await told()).toContain('Nicio problemă detectată.');
  await db.run('UPDATE imports SET comparison_errors = 2 WHERE id = ?', [importId]);
  const texts = await told();
  // Two matches mean one note in each paper. The only stored check result is still a passed one,
  // so the changed wording comes from the import's counter.
  expect(texts.match(/Comparația cu declarațiile depuse are 2 erori/g)).toHaveLength(2);
  expect(texts).not.toMatch(/Nicio problemă|sunt consistente/);
});

// The rows sit around the steps: with one error, 10 warnings are medium and 11 high; without
// errors, 5 warnings are low and 6 medium.
test.each([
  [6, 0, 'ridicat'],
  [1, 11, 'ridicat'],
  [1, 10, 'mediu'],
  [0, 6, 'mediu'],
  [0, 5, 'scăzut'],
])('%i errors and %i warnings: %s', (errors, warnings, level) => {
  expect(reportRisk({ errors, warnings })).toBe(level);
});

test('recommendations are those of the rules that reported something', () => {
  // Builds a single group with the given codes, the least that recommendationsFor needs here.
  const advised = (categorie: Category, status: ResultStatus, ...codes: string[]) =>
    recommendationsFor([{ categorie, status, codes: new Set(codes) }]);
  // The tax authority was silent: nothing is known of any supplier.
  const general = [expect.stringMatching(/^Verificați constatările, corectați/)];
  expect(advised('Verificare ANAF', 'avertisment', 'ANAF-ERR')).toEqual([{ about: null, tips: general }]);
  // Once a rule with advice of its own reports too, the general tips move behind it under a
  // heading; slice(1) skips that first entry.
  expect(advised('Verificare ANAF', 'eroare', 'ANAF-001', 'ANAF-ERR').slice(1)).toEqual([
    { about: 'Celelalte constatări', tips: general },
  ]);
  const [inactive] = advised('Verificare ANAF', 'eroare', 'ANAF-001');
  expect(inactive?.about).toBe('ANAF-001 — Verificare ANAF');
  expect(inactive?.tips).toContain('Scoateți TVA din 4426 și corectați D300 și D394 pentru luna facturii.');
  // A passed check earns no advice, even when its code has some.
  expect(advised('Verificare ANAF', 'ok', 'ANAF-001')).toEqual([]);
  // Two codes of one group that lead to the same advice share one entry, with both codes in its
  // heading.
  const twins = advised('TaxCode eronat', 'eroare', 'CNT-017', 'CNT-018');
  expect(twins.map(({ about }) => about)).toEqual(['CNT-017, CNT-018 — TaxCode eronat']);
});

test('the audit report counts in words, and advises', async () => {
  // One error and two warnings of the same category make both the singular and the plural wording
  // appear.
  const importId = await importWith(
    { categorie: 'Verificare ANAF', status: 'eroare', cod_regula: 'ANAF-001', regula: 'Furnizor inactiv' },
    { categorie: 'Verificare ANAF', status: 'avertisment', cod_regula: 'ANAF-ERR' },
    { categorie: 'Verificare ANAF', status: 'avertisment', cod_regula: 'ANAF-ERR' },
    { categorie: 'Verificare VIES', status: 'info', regula: 'VIES nu a răspuns' },
    { categorie: 'TVA', status: 'info', regula: 'De știut' },
    { categorie: 'TVA', status: 'ok', regula: 'TVA în ordine' },
  );
  const drawn = watchPdfs();
  await generateAuditReportPdf(importId);
  const last = drawn.pages().at(-1)?.join(' ') ?? '';
  expect(last).toContain('A fost identificată 1 eroare care necesită atenție imediată:');
  expect(last).toContain('Verificare ANAF: 2 avertismente');
  expect(last).toContain('lista contribuabililor inactivi');
  expect(last).toContain('Celelalte constatări • Verificați constatările din capitolul 2, corectați');
  // Keeps what is drawn before chapter 3, so the summary table cannot satisfy the assertions about
  // categories.
  const [categories = ''] = drawn.pages().join(' ').split('3. Tabel Sinoptic');
  // Each pattern runs from a category's numbered heading to the next "2.x" number or the end,
  // which isolates the text of that one category.
  const [vat, vies] = [/2\.\d {2}TVA.*?(?=2\.\d|$)/, /2\.\d {2}Verificare VIES.*?(?=2\.\d|$)/].map(
    (part) => part.exec(categories)?.[0],
  );
  expect(vat).toContain('✓ Fără probleme');
  expect(vies).toContain('VIES nu a răspuns');
  // A category with nothing but an info result must not be declared free of problems, whereas TVA,
  // which also has a passed check, is.
  expect(vies).not.toContain('✓');
});

test('an uploaded declaration: its operations and findings', async () => {
  const { lastInsertRowid: id } = await db.run(
    `INSERT INTO d394_imports (user_id, filename, tip_declaratie, company_name, cui, luna, an, data_import, status)
     VALUES (?, 'd390.xml', 'D390', 'Alfa &amp; Fiii SRL', '123', 3, 2025, '2025-04-10', 'verified')`,
    [await createUser(db)],
  );
  // Zeta goes in first but is expected second, so the order must come from the export, not from
  // insertion.
  await db.bulkInsert(
    'd394_operatiuni',
    ['import_id', 'tip', 'den_partener', 'cota', 'baza', 'tva'],
    [
      [id, 'L', 'Zeta', 19, 100, 19],
      [id, 'L', 'Beta &amp; Co', 9, 50.5, 4.55],
    ],
  );
  await db.bulkInsert(
    'd394_verificari',
    ['import_id', 'categorie', 'regula', 'cod_regula', 'status'],
    [
      [id, 'ONRC', 'Sumar', 'D394-ONRC-SUM', 'info'],
      [id, 'ANAF', 'În ordine', null, 'ok'],
      [id, 'ANAF', 'Inactiv', 'D394-001', 'eroare'],
    ],
  );
  const { wb, filename } = await exportD394(id);
  expect(filename).toBe('D390_Alfa & Fiii SRL_3_2025.xlsx');
  const book = read(await buffer(workbookStream(wb)));
  expect(utils.sheet_to_json(book.Sheets['Operațiuni D390'] ?? {})).toMatchObject([
    { 'Denumire Partener': 'Beta & Co', Baza: 50.5, TVA: 4.55 },
    { 'Denumire Partener': 'Zeta', 'Cotă TVA': 19, Baza: 100 },
  ]);
  // On arrays toMatchObject also compares lengths, so this proves that the summary row is left
  // out, besides checking that the error comes first.
  expect(utils.sheet_to_json(book.Sheets['Verificări'] ?? {})).toMatchObject([
    { Regulă: 'Inactiv', Status: 'eroare' },
    { Regulă: 'În ordine' },
  ]);
  await expect(exportD394(id + 1)).rejects.toThrow('Import D394 negăsit');
});
