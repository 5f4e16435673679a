/*
 * Pins how names of downloads are made from a firm, a period and an extension.
 */
import { describe, expect, it } from 'vitest';
import { buildFilename, formatPeriod, safeName } from './fileNames.ts';

describe('names of downloads', () => {
  it.each([
    ['S.C. Țăndărică  & Fiii S.R.L.', 'SC_Țăndărică_Fiii_SRL'],
    ['Unu &amp; Doi/../x', 'Unu_Doix'],
    ['ŢUICĂ ŞTEFAN & Müller Gießerei Łódź', 'ȚUICĂ_ȘTEFAN_Muller_Giesserei_Lodz'],
    ['x'.repeat(80), 'x'.repeat(60)],
    [null, ''],
  ])('%s', (text, expected) => {
    expect(safeName(text)).toBe(expected);
  });

  // Start and end in one month give that month once, `03_2025`; an end year of 0 gives no period
  // at all.
  const quarter = { period_start: 1, period_start_year: 2025, period_end: 3, period_end_year: 2025 };
  it.each([
    [quarter, '01_2025-03_2025'],
    [{ ...quarter, period_start: 3 }, '03_2025'],
    [{ luna: 7, an: 2025 }, '07_2025'],
    [{ ...quarter, period_end_year: 0 }, ''],
  ])('%o', (row, expected) => {
    expect(formatPeriod(row)).toBe(expected);
  });

  it('leave out what is missing', () => {
    expect(buildFilename('Balanta', { company_name: 'Unu SRL', ...quarter }, 'xlsx')).toBe(
      'Balanta_Unu_SRL_01_2025-03_2025.xlsx',
    );
    expect(buildFilename('Balanta', { company_name: '', cui: 'RO12' }, 'pdf')).toBe('Balanta_RO12.pdf');
    // Nothing of a Cyrillic name survives `safeName`, so the `cui` takes its place, just as for an
    // empty name.
    expect(buildFilename('Balanta', { company_name: 'София', cui: 'BG12' }, 'pdf')).toBe('Balanta_BG12.pdf');
  });
});
