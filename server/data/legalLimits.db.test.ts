import { beforeAll, expect, test, vi } from 'vitest';
import { debit, credit, emptyBooks } from '../../test/fixtures/auditFile.ts';
import { resultsOf } from '../../test/fixtures/checkResults.ts';
import { importFixture } from '../../test/fixtures/importFixture.ts';
import { getDatabase } from '../config/database.ts';
import { migrate } from '../migrate/index.ts';
import { verifyPlafonObiectInventarMijlocFix } from '../services/corelatii/checks/fixedAssets.ts';
import { verifyPlatiCashPesteLimit } from '../services/corelatii/checks/risk/cash.ts';
import { verifyTVA } from '../services/corelatii/checks/vat.ts';
import { tipsFor } from '../services/corelatii/suggestions.ts';

vi.mock('./legalLimits.ts', async (original) => {
  const table = await original<typeof import('./legalLimits.ts')>();
  table.legalLimits.fixedAsset.since.push(['2027', 8000, 'Legea 9/2027 art.2']);
  table.legalLimits.cashPerPartner.since.push(['2027', 4000, 'Legea 8/2027']);
  const standard = table.vatRates.find(({ rate }) => rate === 21);
  if (standard) standard.until = '2026-12-31';
  table.vatRates.push({ rate: 23, isStandard: true, from: '2027-01-01' }, { rate: 9, from: '2027-01-01' });
  return table;
});

beforeAll(migrate);

test('next year is a line in these tables, and the checks say what it says', async () => {
  const file = emptyBooks({ start_date: '2027-01-01', end_date: '2027-01-31' });
  const lines = [{ account_id: '303', unit_price: 8200, amount: 8200, description: 'Strung' }];
  const supplier = file.supplier('Utilaje SRL');
  file.purchase({ supplier: 'Utilaje SRL', invoice_no: 'U 1', lines });
  file.post([debit('401', 4500), credit('5311', 4500)], { supplier_id: supplier.supplier_id });
  for (const [invoice_no, day, tax_code] of [
    ['A 1', '15', '310344'],
    ['A 2', '16', '310344'],
    // Of the rate that has come back.
    ['A 3', '16', '310310'],
  ]) {
    const sold = [{ account_id: '704', amount: 100, tax_code }];
    file.sale({ customer: 'Atelier SRL', invoice_no, invoice_date: `2027-01-${day}`, lines: sold });
  }
  const { importId } = await importFixture(getDatabase(), file);
  const said = [];
  for (const check of [verifyPlafonObiectInventarMijlocFix, verifyPlatiCashPesteLimit, verifyTVA]) {
    said.push(...(await resultsOf({ check }, importId)));
  }
  expect(
    said
      .filter(({ status }) => status !== 'ok')
      .map(({ cod_regula, detalii, referinta_legala }) => [cod_regula, detalii, referinta_legala]),
  ).toEqual([
    [
      'PLF-001',
      expect.stringContaining('Peste plafonul de 8.000 RON'),
      'Legea 9/2027 art.2 — plafon 8.000 RON',
    ],
    ['PCL-001', expect.stringContaining('cash este 4.000 RON/zi/partener PJ'), 'Legea 8/2027'],
    [
      'TVA-003',
      '21%, în vigoare până la 31.12.2026 (TaxCode=310344): A 2 din 16.01.2027 (client Atelier SRL). O cotă veche ' +
        'rămâne numai pe corecțiile vânzărilor de atunci.',
      'Cod Fiscal art.291 - Cotele de TVA (cote valide RO: 0%, 5%, 9%, 11%, 19%, 21%, 23%)',
    ],
  ]);
  expect(tipsFor({ cod_regula: 'TVA-003' })).toContain(
    'Din 1 ianuarie 2027 cota standard este 23%, iar cea redusă 11% și 9%; înainte a fost 21%.',
  );
  expect(tipsFor({ cod_regula: 'TVA-003' })).toContain('O cotă veche (5%, 19%, 20%, 21%, 24%)');
});
