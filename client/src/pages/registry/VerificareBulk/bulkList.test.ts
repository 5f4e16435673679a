/*
 * Checks the bulk list from input to filtered result: reading typed text and workbooks, choosing
 * rows by filter, comparing addresses and wording the register's states. The workbook is built in
 * memory, so no sample file is needed.
 */
import { utils, write } from '@e965/xlsx';
import { expect, it } from 'vitest';
import { registerStateOf, type BulkCheckRow } from '../../../../../contract/bulkCheck.ts';
import { onrcStateText } from '../../../../../contract/tradeRegister.ts';
import { parseBulkEntries, readBulkListFile, unreadDates } from './bulkList.ts';
import { filterBulkResults, isSameAddress, noFilters, type BulkFilters } from './filters.ts';

it('finds codes and dates in a typed list', () => {
  // A1 and the eleven-digit number are dropped, while the foreign code stays as an entry. Slashed
  // dates are read day first: 01/02/2025 is the first of February.
  const list =
    'RO 123.456\r\n\nA1\n12345678901\n11223344,15-01-2026\n55;2025-06-30\n66\t01/02/2025\n77,mâine\nATU33182073';
  expect(parseBulkEntries(list)).toEqual([
    { cui: '123456', data: null },
    { cui: '11223344', data: '2026-01-15' },
    { cui: '55', data: '2025-06-30' },
    { cui: '66', data: '2025-02-01' },
    { cui: '77', data: null },
    { cui: 'ATU33182073', data: null },
  ]);
  // Only text shaped like a date is reported, so neither "mâine" nor "Alfa SRL" appears.
  expect(unreadDates(`${list}\n88,31.12.2025\n99,Alfa SRL`)).toEqual(['31.12.2025']);
});

it('reads a workbook, dates too, and leaves other files alone', async () => {
  // UTC on both the writing and the reading side keeps the 15th from sliding to a neighbouring day
  // in another time zone. The row without a code vanishes, and the textual date passes unchanged,
  // since parseBulkEntries converts it later.
  const sheet = utils.aoa_to_sheet(
    [[11223344, new Date(Date.UTC(2026, 0, 15))], ['RO55', '30-06-2025'], [null, 'x'], [' 66 ']],
    { UTC: true },
  );
  const bytes = write(
    { SheetNames: ['A'], Sheets: { A: sheet } },
    { type: 'array', bookType: 'xlsx' },
  ) as ArrayBuffer;
  expect(await readBulkListFile(new File([bytes], 'Lista.XLSX'))).toBe(
    '11223344,2026-01-15\nRO55,30-06-2025\n66',
  );
  expect(await readBulkListFile(new File(['1,2'], 'lista.csv'))).toBe('1,2');
  expect(await readBulkListFile(new File(['x'], 'lista.pdf'))).toBeNull();
});

it('keeps the companies that every filter lets through', () => {
  const base = {
    _status: 'ok',
    denumire: 'Alfa SRL',
    adresa: '',
    scpTVA: false,
    inactiv_fiscal: false,
  } as BulkCheckRow;
  // The digits expected below are the cui values of the rows kept, in order. Row 4 is invalid, so
  // among the status filters only "invalid" keeps it. Row 2 has a score of 0, which must still
  // count as known.
  const rows: BulkCheckRow[] = [
    { ...base, cui: '1', scpTVA: true, inactiv_fiscal: true, onrc_stare: 'radiată', onrc_has_negative: true },
    { ...base, cui: '2', cifra_afaceri: 500, profit_pierdere: -1, scor_z_altman: 0, scor_z_zona: 'PERICOL' },
    {
      ...base,
      cui: '3',
      adresa: 'JUD. CLUJ, STR. HOREA, NR.7',
      onrc_sediu: 'Str. Horea, nr. 9, Cluj',
      onrc_judet: 'Cluj',
    },
    { ...base, cui: '4', _invalid: true, denumire: '' },
  ];
  // Missing figures count as 0: a turnover of at least 0 keeps everyone, while a missing result is
  // neither profit nor loss.
  const cases: [Partial<BulkFilters>, string][] = [
    [{}, '1234'],
    [{ status: 'tva-inactiv' }, '1'],
    [{ status: 'no-tva' }, '23'],
    [{ status: 'fara-onrc' }, '23'],
    [{ status: 'domiciliu-diferit' }, '3'],
    [{ status: 'invalid' }, '4'],
    [{ county: 'Cluj' }, '3'],
    [{ turnover: 500 }, '2'],
    [{ turnover: 0 }, '1234'],
    [{ result: 'pierdere' }, '2'],
    [{ result: 'profit' }, ''],
    [{ zone: 'pericol' }, '2'],
    [{ search: 'ÁLFA' }, '123'],
  ];
  for (const [filters, kept] of cases) {
    const shown = filterBulkResults(rows, { ...noFilters, ...filters });
    expect(shown.map(({ cui }) => cui).join(''), JSON.stringify(filters)).toBe(kept);
  }
});

// The first pair compares CLUJ, TURDA, HOREA, 7 with the same words plus 2, the block; the postal
// code is ignored. Numbers match whole, so 7 is not found in 17.
it.each([
  ['JUD. CLUJ, MUN. TURDA, STR. HOREA, NR.7', 'Str. Horea, nr. 7, bl. 2, Turda, Cluj, 401087', true],
  [
    'MUNICIPIUL BUCUREŞTI, SECTOR 3, BLD. UNIRII, NR.68',
    'Str. Bulevardul Unirii, nr. 68, București Sectorul 3',
    true,
  ],
  ['JUD. CLUJ, MUN. TURDA, STR. HOREA, NR.7', 'Str. Horea, nr. 17, Turda, Cluj', false],
  ['JUD. CLUJ, MUN. DEJ, STR. HOREA, NR.7', 'Str. Horea, nr. 7, Turda, Cluj', false],
])('"%s" and "%s" are one address: %s', (domicile, office, same) => {
  expect(isSameAddress(domicile, office)).toBe(same);
});

it('says of a firm that trades on that it is insolvent', () => {
  const active = { cod: 1048, denumire: 'funcțiune' };
  expect(onrcStateText([active, { cod: 2001, denumire: 'mențiune' }])).toBe('funcțiune');
  expect(onrcStateText([active, { cod: 1107, denumire: null }])).toBe('funcțiune, cod 1107');
  // The register holds it, and only leaves its state out.
  expect(registerStateOf({ stari: [], stare_cod: null }).onrc_stare).toBe('stare necunoscută');
  // Null means that the register has no such firm, unlike the empty list of states above.
  expect(registerStateOf(null).onrc_stare).toBeNull();
});
