/*
 * Checks how stored results become rows of the table. Most tests build results with `stored`, let
 * `parseDetailMarkers` add the readings, then group them and look at the groups or at the lines
 * made from them. The filter test goes through `readResults` instead, with counts handed over as a
 * server's answer would carry them.
 */
import { expect, test } from 'vitest';
import type { StoredResult } from '../../../../contract/results.ts';
import { parseDetailMarkers } from './details.ts';
import { filterResults, groupVerificationRows, readResults } from './results.ts';
import { tableLines } from './tableLines.ts';

/**
 * Shared by all tests and only ever raised, so no two results get the same id; the keys of child
 * rows and drawers are built from it.
 */
let lastId = 0;
function stored(changes: Partial<StoredResult> = {}): StoredResult {
  // The defaults give each result the same status and rule code, so results fall into one group
  // unless a test changes either. The changes are spread last and win over the defaults.
  return {
    id: ++lastId,
    import_id: 1,
    categorie: 'Balanță',
    regula: 'Regulă',
    cod_regula: 'BAL-001',
    status: 'eroare',
    detalii: null,
    valoare_asteptata: null,
    valoare_gasita: null,
    diferenta: null,
    referinta_legala: null,
    created_at: '2025-04-01T08:00:00Z',
    xml_snippet: null,
    ...changes,
  };
}
/**
 * The readings must be added before grouping, since the items of a group are expected to carry
 * `_label` and the split details.
 */
const groupsOf = (...rows: Partial<StoredResult>[]) =>
  groupVerificationRows(parseDetailMarkers(rows.map(stored)));
const detailsOf = (detalii: string) => parseDetailMarkers([stored({ detalii })])[0];

/**
 * Begins with the very text by which `splitDetails` recognises causes; another class or attribute
 * order would make it an ordinary block.
 */
const tips = '<div class="cv-tips"><ul><li>Verificați</li></ul></div>';

// Only the fields named in a case are compared. The account pattern takes word characters alone,
// so after 401 the dot in 401.1 breaks the match and `_compare` stays null. Text of up to 300
// characters without blocks stays whole, line breaks included; the 300 repeated lines exceed that
// and are cut at the first break, which leaves "Facturi:".
test.each([
  [
    'a marker of an account',
    'Cont 401.\n<!--COMPARE:suppliers:401-->',
    { _detaliiText: 'Cont 401.', _compare: { type: 'suppliers', accountId: '401', balanceType: 'sf' } },
  ],
  [
    'a marker with its balance',
    'SI<!--COMPARE:customers:4111:si-->',
    { _compare: { type: 'customers', accountId: '4111', balanceType: 'si' } },
  ],
  ['an account with a dot', 'Cont<!--COMPARE:suppliers:401.1-->', { _compare: null }],
  ['a marker of payments', 'Plăți.\n<!--PAYDETAIL:RO 12/a-->', { lead: 'Plăți.', _payDetail: 'RO 12/a' }],
  [
    'both markers',
    'Text<!--COMPARE:suppliers:401--><!--PAYDETAIL:7-->',
    { _detaliiText: 'Text', _payDetail: '7' },
  ],
  ['lines without markup', 'Unu:\n  doi', { lead: 'Unu:\n  doi', more: '' }],
  [
    'causes behind the text',
    `Doi\nrânduri${tips}`,
    { lead: 'Doi\nrânduri', more: tips, moreLabel: 'Posibile cauze și soluții' },
  ],
  [
    'a list',
    `Din 9.<br><strong>Top:</strong><ul><li>1</li></ul>`,
    { lead: 'Din 9.', more: '<strong>Top:</strong><ul><li>1</li></ul>', moreLabel: 'Toate detaliile' },
  ],
  [
    'a folded table',
    `<details class="cv-details"><summary class="cv-summary">2 conturi</summary><table></table>${tips}</details>`,
    { lead: '', more: `<table></table>${tips}`, moreLabel: '2 conturi' },
  ],
  ['hundreds of lines', `Facturi:\n${'F1 și F2\n'.repeat(300)}`, { lead: 'Facturi:' }],
])('details with %s', (_, detalii, expected) => {
  expect(detailsOf(detalii)).toMatchObject(expected);
});

// A label is what follows the first colon, or the whole title where there is none. A shared title
// ends at a whole word: 371 and 3712 have three digits in common, yet the title stops at "cont".
// Titles with nothing in common fall back to the first.
test.each([
  [['Cont lipsă: 401', 'Cont lipsă: 4111'], 'Cont lipsă', ['401', '4111']],
  [['Cont lipsă: 401', 'Altul: 4111'], 'Cont lipsă: 401', ['401', '4111']],
  [
    ['Neconcordanță cont 371', 'Neconcordanță cont 3712'],
    'Neconcordanță cont',
    ['Neconcordanță cont 371', 'Neconcordanță cont 3712'],
  ],
  [['Unu', 'Doi'], 'Unu', ['Unu', 'Doi']],
])('results %j are titled "%s"', (titles, title, labels) => {
  const [group] = groupsOf(...titles.map((regula) => ({ regula })));
  expect(group?.groupTitle).toBe(title);
  expect(group?.items.map(({ _label }) => _label)).toEqual(labels);
});

test('results share a row by status and rule code', () => {
  const groups = groupsOf(
    { valoare_gasita: 0.1, detalii: `Unu${tips}` },
    { status: 'avertisment' },
    { cod_regula: null },
    { valoare_gasita: 0.2, detalii: `Doi${tips}` },
    { cod_regula: null },
  );
  // The first and fourth results share status and code. The two without a code stay apart, though
  // they are alike.
  expect(groups.map(({ items }) => items.length)).toEqual([2, 1, 1, 1]);
  // In floating point 0.1 + 0.2 is not exactly 0.3, so the total has to be rounded to match. The
  // texts differ and give no common details, while the identical causes are kept once.
  expect(groups[0]).toMatchObject({ totalGasit: 0.3, commonDetalii: null, commonMore: tips });
  // Without any found amount the total is null, not 0.
  expect(groupsOf({ detalii: 'La fel' }, { detalii: 'La fel' })[0]).toMatchObject({
    totalGasit: null,
    commonDetalii: 'La fel',
  });
});

test('filters count categories under the status alone', () => {
  const data = [stored(), stored({ categorie: 'TVA' }), stored({ categorie: 'TVA', status: 'ok' })];
  const all = readResults({
    data,
    total: 3,
    page: 1,
    limit: 9,
    counts: { total: 3, ok: 1, avertisment: 0, eroare: 2 },
    categoryCounts: { Balanță: 1, TVA: 2 },
  });
  const errors = filterResults(all, { status: 'eroare', categorie: 'TVA' });
  // One error is left in TVA, but Balanță is still counted, because the chosen category does not
  // narrow the category counts. The counts by status keep covering all three results.
  expect(errors).toMatchObject({ total: 1, categoryCounts: { Balanță: 1, TVA: 1 }, counts: { total: 3 } });
  // A category without results under the status is absent instead of standing at 0.
  expect(filterResults(all, { status: 'ok', categorie: '' }).categoryCounts).toEqual({ TVA: 1 });
});

// The date at the end is cut off, so "A/12/2025-03-08" gives "A/12" although the number itself
// holds a slash. A rule that mentions an invoice is not read that way: "EX 1" is no journal entry,
// and the empty object expects neither transaction nor account.
test.each([
  ['Debit ≠ Credit: tranzacția NC-7', '', { transaction: 'NC-7' }],
  ['TaxCode eronat: A/12/2025-03-08', 'Chirie - TaxCode trebuie', { transaction: 'A/12' }],
  ['Cont 4426 cu TaxAmount', 'Tranzacția NC 7, cont 4426: TaxAmount=19', { transaction: 'NC 7' }],
  ['Neconcordanță cont 401.01', 'Cont 401.01 (Furnizori): Rulaj', { account: '401.01' }],
  ['TaxCode 000000 pe factură vânzare: EX 1/2025-03-08', 'Factura vânzare EX 1', {}],
])('"%s" leads to the journal', (regula, detalii, expected) => {
  const [line] = tableLines(groupsOf({ regula, detalii }), new Set(), false);
  const transaction = line?.drawers.find(({ kind }) => kind === 'transaction')?.content;
  expect({ transaction, account: line?.account }).toEqual({
    transaction: undefined,
    account: undefined,
    ...expected,
  });
});
