/*
 * Checks what is shown of stored declarations: how several results merge into one row per partner,
 * how the texts of tax states are split and judged, and how the list groups, filters and orders
 * declarations. The fixtures fill in only the fields that the tested functions read and are cast
 * to the full types, so a function that starts to read another field needs it added here.
 */
import { describe, expect, it, test } from 'vitest';
import type { DeclarationImport, StoredDeclarationResult } from '../../../../../contract/declarations.ts';
import { linesOf, type ListFilter } from './list.ts';
import {
  authorityLook,
  declaredLook,
  mergePartnerResults,
  partnerTypeLabel,
  shortObservation,
  splitAnafStates,
} from './partners.ts';

describe('the results of a partner', () => {
  const result = (cui: string | null, more: Partial<StoredDeclarationResult>) =>
    ({
      cui_partener: cui,
      tip_rol: 'Client',
      status: 'info',
      detalii: '',
      ...more,
    }) as StoredDeclarationResult;

  it('stand in one row, with the worst status and the fullest state', () => {
    const rows = mergePartnerResults([
      result('1', {
        status: 'avertisment',
        stare_anaf: 'Vezi D394-ANAF',
        detalii: 'CUI 1 (A (B) SRL) — inactiv.',
      }),
      result('2', { tip_rol: 'Furnizor' }),
      result(null, { status: 'eroare' }),
      result('1', { status: 'eroare', stare_anaf: 'Neplătitor TVA', detalii: 'CUI 1 (A) NU aplică.' }),
      result('3', { tip_rol: 'Furnizor / Client' }),
    ]);
    // Suppliers come first, then clients, then any other role, here the double one. The result
    // without a CUI gets no row.
    expect(rows.map(({ cui, status }) => `${cui} ${status}`)).toEqual(['2 info', '1 eroare', '3 info']);
    // A state beginning with "Vezi" loses to any real one. The partner's name is cut from the
    // details even with brackets inside it.
    expect(rows[1]).toMatchObject({ stare_anaf: 'Neplătitor TVA', details: ['inactiv.', 'NU aplică.'] });
  });

  it('begin with the first of them, cut after a whole word', () => {
    // Null means that there is nothing more to open; a second detail is enough to return the
    // first, however short.
    expect(shortObservation({ details: ['scurt'] })).toBe(null);
    expect(shortObservation({ details: ['unu', 'doi'] })).toBe('unu');
    // Each word takes 7 characters, so 150 hold 21 whole words and three letters of the next,
    // which are dropped.
    expect(shortObservation({ details: ['cuvânt '.repeat(30)] })).toBe(`${'cuvânt '.repeat(21).trim()}…`);
  });
});

test.each([
  ['Plătitor TVA, TVA la încasare din 2024-01-01', ['Plătitor TVA la încasare din 2024-01-01'], 'ok'],
  ['Neplătitor TVA, TVA la facturare', ['Neplătitor TVA'], 'avertisment'],
  ['TVA la facturare (ieșit, de la 2024)', ['TVA la facturare (ieșit, de la 2024)'], 'avertisment'],
  ['Inactiv din 2023-10-05, Plătitor TVA', ['Inactiv din 2023-10-05', 'Plătitor TVA'], 'eroare'],
  [null, [], undefined],
])('the state %s is told in parts', (text, states, look) => {
  // A comma inside brackets does not split, payment on collection merges into the payer's state,
  // and a non-payer loses the invoicing state.
  expect(splitAnafStates(text)).toEqual(states);
  // Only the first part is judged here; the empty text for null matches no pattern.
  expect(authorityLook(states[0] ?? '')).toBe(look);
});

test('a partner declared in both ways is neither', () => {
  expect(
    ['Plătitor TVA / Neplătitor TVA (mixt)', 'Neplătitor TVA', 'Plătitor TVA'].map(declaredLook),
  ).toEqual([undefined, 'avertisment', 'ok']);
});

test('a partner is named by his kind, or by his country in a D390', () => {
  // Codes without a name of their own, such as a country, are returned unchanged, and null becomes
  // empty text.
  const named = ['1', '2', '3', '4', 'DE', null].map((tip_partener) => partnerTypeLabel({ tip_partener }));
  expect(named).toEqual([
    'Înregistrat în scopuri de TVA',
    'Neînregistrat în scopuri de TVA',
    'Din alt stat UE',
    'Din afara UE',
    'DE',
    '',
  ]);
});

test('the list groups declarations by company, the newest first', () => {
  const row = (id: number, cui: string, company_name: string, more: Partial<DeclarationImport>) =>
    ({
      id,
      cui,
      company_name,
      data_import: `2025-04-0${id}`,
      verified_at: null,
      ...more,
    }) as DeclarationImport;
  // Listed from the newest upload down, as linesOf expects: it takes the company's name from the
  // first row it meets.
  const rows = [
    row(4, '2', 'Șapte SRL', {}),
    row(3, '1', 'Alfa SRL', { tip_declaratie: 'D390' }),
    row(2, '2', 'Vechi SRL', {}),
    row(1, '1', 'Alfa', { verified_at: '2025-05-01' }),
  ];
  const keys = (filter: Partial<ListFilter>) =>
    linesOf(rows, { type: '', text: '', order: 'verified_at', ...filter }).map(({ key }) => key);
  // Declaration 1 was verified in May and lifts its company to the top; the others have no such
  // date and fall back on their upload.
  expect(keys({})).toEqual(['firma 1', 1, 3, 'firma 2', 4, 2]);
  // By upload, the 4th of April beats the 3rd, so the second company leads.
  expect(keys({ order: 'data_import' })).toEqual(['firma 2', 4, 2, 'firma 1', 3, 1]);
  expect(keys({ type: 'D390' })).toEqual(['firma 1', 3]);
  // The search overlooks case and accents, and tests each declaration by itself: number 2 bears
  // the older name and drops out.
  expect(keys({ text: 'sapte' })).toEqual(['firma 2', 4]);
  // Two company lines and four declarations.
  expect(keys({ text: 's' })).toHaveLength(6);
});
