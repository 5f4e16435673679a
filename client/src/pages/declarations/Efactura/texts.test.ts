/*
 * Checks the texts shown for e-invoices: the outcome of a synchronisation, the number of an
 * invoice, times, exact figures and the lines of the totals.
 */
import { expect, test } from 'vitest';
import type { EfacturaRow, InvoiceContent } from '../../../../../contract/efactura.ts';
import { exactly, messageTime, numberOf, syncText, totalsOf } from './texts.ts';

test('a synchronisation names what it could not fetch', () => {
  const result = { cif: '123', found: 500, new: 0, skipped: 0, errors: 500 };
  expect(syncText(result)).toBe('123: 0 noi / 500 găsite / 500 nedescărcate');
  // One invoice takes the singular, and the part about failures vanishes at 0.
  expect(syncText({ ...result, found: 1, new: 1, errors: 0 })).toBe('123: 1 nouă / 1 găsită');
  expect(syncText({ cif: '123', error: 'Fără drept' })).toBe('123: EROARE — Fără drept');
});

test('a rejected invoice is named by its upload', () => {
  const row = { directie: 'eroare', invoice_number: null, detalii: 'Erori la id_incarcare=5001 din SPV' };
  const shown = (change: object) => numberOf({ ...row, ...change } as EfacturaRow);
  // Without an invoice number, the upload index is read out of the details.
  expect(shown({})).toBe('index 5001');
  expect(shown({ detalii: 'Erori' })).toBe('—');
  expect(shown({ directie: 'emisa', invoice_number: 'X 77' })).toBe('X 77');
  expect(shown({ directie: 'mesaj' })).toBe('—');
});

test('times, prices and quantities are shown as they were written', () => {
  // Text that is not a time stamp stays as it is; empty text becomes a dash.
  expect(['202603091405', 'ieri', ''].map(messageTime)).toEqual(['09.03.2026 14:05', 'ieri', '—']);
  // The second argument is the least number of decimals, not a limit: 0.0375 keeps all four.
  expect([exactly(0.0375, 2), exactly(12, 2), exactly(0.125), exactly(1200)]).toEqual([
    '0,0375',
    '12,00',
    '0,125',
    '1.200',
  ]);
});

test('the totals add up', () => {
  const totaluri = { valoare_linii: 100, reduceri: 20, baza: 85, tva: 17.85, total: 102.85 };
  const shown = (more: object) =>
    totalsOf({ moneda: 'EUR', totaluri: { ...totaluri, ...more } } as InvoiceContent).map(
      ({ label, amount }) => `${label} ${amount}`,
    );
  // 100 less 20 is 80, so a base of 85 leaves 5 of extra charges.
  expect(shown({ avans: 50, de_plata: 52.85 })).toEqual([
    'Valoare linii 100',
    'Reduceri -20',
    'Taxe suplimentare 5',
    'Bază (fără TVA) 85',
    'TVA 17.85',
    'TOTAL (EUR) 102.85',
    'Avans plătit -50',
    'De plată 52.85',
  ]);
  // Without reductions, and with a base equal to the lines, the rows above the base are left out.
  expect(shown({ avans: 0, reduceri: 0, baza: 100 })[0]).toBe('Bază (fără TVA) 100');
});
