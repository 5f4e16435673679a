/*
 * Follows stored results through the steps that make table rows of them: parseDetailMarkers splits
 * the details, groupVerificationRows folds rows together, and filterResults narrows a reply
 * already read. invoicesMeant is tried apart, on invoices built in its own test. The shared
 * builder fills a complete result, so each case names what matters to it.
 */
import { expect, test } from 'vitest';
import type { AdvisedResult } from '../../../../../contract/importViews.ts';
import { parseDetailMarkers } from './details.ts';
import { invoicesMeant } from './invoicesMeant.ts';
import { filterResults, groupVerificationRows, readResults } from './results.ts';

/**
 * Gives each built result its own id. Results without a rule code are keyed by id when grouped, so
 * equal ids would fold them together.
 */
let lastId = 0;
function stored(changes: Partial<AdvisedResult> = {}): AdvisedResult {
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
    subject: null,
    created_at: '2025-04-01T08:00:00Z',
    xml_snippet: null,
    sfaturi: '',
    ...changes,
  };
}
/**
 * Each row is parsed in a call of its own, so none takes over fields from the row before it.
 */
const groupsOf = (...rows: Partial<AdvisedResult>[]) =>
  groupVerificationRows(rows.flatMap((row) => parseDetailMarkers([stored(row)])));

/**
 * Holds a list, yet as advice it is appended to `more` without being searched for a place to cut.
 */
const tips = '<div class="cv-tips"><ul><li>Verificați</li></ul></div>';

// Details of up to 300 characters without block markup stay whole in the lead, line breaks
// included; others are cut at the first break. The list case is short but has a ul, so it is cut
// at its br, which is then dropped. The last case has about 2,700 characters and is cut at its
// first newline. An account with a dot does not fit the marker's pattern, hence the null.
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
  // Compares the listed fields alone, but also requires exactly one row.
  expect(parseDetailMarkers([stored({ detalii })])).toMatchObject([expected]);
});

test('results that repeat others tell only what is different', () => {
  const first = stored({ detalii: 'Doi\nrânduri', sfaturi: tips });
  // The second result leaves out all but its id and details; the rest, advice included, is filled
  // in from the first.
  const [one, two] = parseDetailMarkers([first, { id: 0, detalii: 'Alții' }]);
  expect(one).toMatchObject({ lead: 'Doi\nrânduri', more: tips, moreLabel: 'Posibile cauze și soluții' });
  expect(two).toMatchObject({ ...first, id: 0, detalii: 'Alții', lead: 'Alții', more: tips });
});

// With a colon in the first title, the part before it must begin every other title, or the first
// title is used whole. Without one, the common beginning is cut back to a blank: "Neconcordanță
// cont 371" also begins the 3712 title, and the cut keeps that number out. "Sold la 5 mai" and
// "Sold la 6 mai" share "Sold la ", which loses its "la" as well. Equal titles return before any
// cutting.
test.each([
  [['Cont lipsă: 401', 'Cont lipsă: 4111'], 'Cont lipsă', ['401', '4111']],
  [['Cont lipsă: 401', 'Altul: 4111'], 'Cont lipsă: 401', ['401', '4111']],
  [
    ['Neconcordanță cont 371', 'Neconcordanță cont 3712'],
    'Neconcordanță cont',
    ['Neconcordanță cont 371', 'Neconcordanță cont 3712'],
  ],
  [['Sold la 5 mai', 'Sold la 6 mai'], 'Sold', ['Sold la 5 mai', 'Sold la 6 mai']],
  [['Unu', 'Doi'], 'Unu', ['Unu', 'Doi']],
  [['Lipsă din SPV', 'Lipsă din SPV'], 'Lipsă din SPV', ['Lipsă din SPV', 'Lipsă din SPV']],
])('results %j are titled "%s"', (titles, title, labels) => {
  // Status, category and rule code are the builder's defaults, so all titles of a case land in one
  // group.
  const [group] = groupsOf(...titles.map((regula) => ({ regula })));
  expect(group?.groupTitle).toBe(title);
  expect(group?.items.map(({ _label }) => _label)).toEqual(labels);
});

test('results share a row by status and rule code', () => {
  const groups = groupsOf(
    { valoare_gasita: 0.1, detalii: 'Unu', sfaturi: tips },
    { status: 'avertisment' },
    { cod_regula: null },
    { valoare_gasita: 0.2, detalii: 'Doi', sfaturi: tips },
    { cod_regula: null },
  );
  // The first and fourth rows share a key, and the group stands where the first one came. The two
  // rows without a code stay apart.
  expect(groups.map(({ items }) => items.length)).toEqual([2, 1, 1, 1]);
  // The sum 0.1 + 0.2 is rounded, as floating point would otherwise give 0.30000000000000004. The
  // details differ, so nothing common is told, while the repeated advice is shown once.
  expect(groups[0]).toMatchObject({ totalGasit: 0.3, commonDetalii: null, commonMore: tips });
  // With no amount found in any item the total is null, not 0.
  expect(groupsOf({ detalii: 'La fel' }, { detalii: 'La fel' })[0]).toMatchObject({
    totalGasit: null,
    commonDetalii: 'La fel',
  });
});

test('of several invoices of one number those are meant whose date and partner the result tells', () => {
  // All three invoices have the same id, so the choice has to come from the text; with a null
  // subject no id matches.
  const invoice = (invoice_date: string, partner_name: string) => ({
    id: 1,
    import_id: 1,
    invoice_no: '1',
    account_id: '401',
    period: 3,
    period_year: 2025,
    invoice_type: '380',
    self_billing_indicator: '0',
    transaction_id: '7',
    supplier_id: `F ${partner_name}`,
    invoice_date,
    partner_name,
    total_amount: 1,
    total_tax: 0,
  });
  const one = invoice('2025-03-05', 'Unu & Fiii SRL');
  const all = [one, invoice('2025-03-05', 'Doi SRL'), invoice('2025-03-06', 'Unu & Fiii SRL')];
  const meant = (regula: string, lead: string) => invoicesMeant(all, { subject: null, regula, lead });
  // The date leaves two invoices, the supplier id fits neither and so changes nothing, and the
  // partner's name decides once &amp; is decoded.
  expect(meant('Cont venituri: 1/2025-03-05', 'Factura 1 (Unu &amp; Fiii SRL)')).toEqual([one]);
  expect(meant('Cont venituri: 1/2025-03-05', 'Factura 1')).toEqual(all.slice(0, 2));
  // Both ways of writing the day find the same invoices, since text and invoice date pass through
  // withShownDays.
  expect(meant('Cont venituri: 1/05.03.2025', 'Factura 1')).toEqual(all.slice(0, 2));
  // A hint that fits no invoice is passed over, so without any match all of them remain.
  expect(meant('Cont venituri: 1/', 'Factura 1')).toEqual(all);
});

test('filters count categories under the status alone', () => {
  // The shortened rows take what they lack from the row before: the second is an error, the third
  // belongs to TVA.
  const all = readResults({
    data: [stored(), { categorie: 'TVA' }, { status: 'ok' }],
    total: 3,
    page: 1,
    limit: 9,
    counts: { total: 3, ok: 1, avertisment: 0, eroare: 2 },
    categoryCounts: { Balanță: 1, TVA: 2 },
  });
  const errors = filterResults(all, { status: 'eroare', categorie: 'TVA' });
  // Balanță keeps its count although TVA is chosen, because categories are counted before that
  // filter applies. The counts by status stay those of the whole reply.
  expect(errors).toMatchObject({ total: 1, categoryCounts: { Balanță: 1, TVA: 1 }, counts: { total: 3 } });
  // A category with no result under the status is left out, not listed with 0.
  expect(filterResults(all, { status: 'ok', categorie: '' }).categoryCounts).toEqual({ TVA: 1 });
});
