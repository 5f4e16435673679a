import { beforeAll, expect, test } from 'vitest';
import { emptyBooks, type AuditFile } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { smallFiles, smallFirms, type SmallFirm } from '../../../test/fixtures/soundBooks/small/index.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { suspectInvoices } from './suspectInvoices.ts';

beforeAll(migrate);

const db = getDatabase();

async function foundIn(file: AuditFile, userId?: number) {
  return suspectInvoices((await importFixture(db, file, { userId })).importId);
}

test('of all sound books one invoice has two signs, both true', async () => {
  const userId = await createUser(db);
  const files = [
    soundFile('trading', '2025-08'),
    soundFile('services', '2025-09'),
    ...Object.keys(smallFirms).flatMap((firm) => smallFiles(firm as SmallFirm)),
  ];
  const suspects = [];
  for (const file of files) {
    const found = await foundIn(file, userId);
    expect(found.summary.total_facturi_analizate).toBe(file.purchases.length);
    suspects.push(...told(found));
  }
  expect(suspects).toEqual([
    [
      ...['GL 1180', 30, 'atenție', '10 Sumă rotundă (multiplu de 1.000)'],
      '20 Furnizor cu puține facturi (2) dar volum mare (46% din total)',
    ],
  ]);
});

/** Purchases of a quarter: the supplier, the day, what he asks for without VAT, and the number. */
function bought(...invoices: [supplier: string, day: string, amount: number, number?: string][]) {
  const file = emptyBooks({ start_date: '2025-01-01', end_date: '2025-03-31' });
  for (const [supplier, invoice_date, amount, invoice_no] of invoices) {
    const line = { account_id: '628', amount, tax_code: '000000', tax_type: '000' };
    file.purchase({ supplier, invoice_date, lines: [line], ...(invoice_no && { invoice_no }) });
  }
  return file;
}

const told = ({ facturi }: Awaited<ReturnType<typeof suspectInvoices>>) =>
  facturi.map(({ invoice_no, score, nivel, signals }) => [
    ...[invoice_no, score, nivel],
    ...signals.map(({ semnal, puncte }) => `${puncte} ${semnal}`),
  ]);

test('several signs together make an invoice suspect', async () => {
  const file = bought(
    ['Unic SRL', '2025-01-07', 10_000, 'U-1'],
    ['Curent SRL', '2025-03-03', 2_333.3, 'C-1'],
    ['Curent SRL', '2025-03-10', 2_666.7, 'C-3'],
    ['Curent SRL', '2025-03-17', 5_001, 'C-5'],
  );
  const summary = { total_facturi_analizate: 4, facturi_suspecte: 1, valoare_totala_suspecta: 10_000 };
  const found = await foundIn(file);
  expect(found.summary).toMatchObject(summary);
  const signs = [
    '15 Sumă rotundă (multiplu de 5.000)',
    '20 Furnizor cu puține facturi (1) dar volum mare (50% din total)',
  ];
  expect(told(found)).toEqual([['U-1', 47, 'mediu', ...signs, '12 Fără plată identificată (>60 zile)']]);

  // The bank entry does not say what it pays, nor does a later invoice keep the old one open.
  file.pay({ supplier: 'Unic SRL', amount: 10_000, transaction_date: '2025-02-03' });
  expect(told(await foundIn(file))).toEqual([['U-1', 35, 'atenție', ...signs]]);
});

test('a paid rent is an ordinary invoice; the same amount again within days is not', async () => {
  const rents = bought(
    ['Spații SRL', '2025-01-06', 5000, 'S 101'],
    ['Spații SRL', '2025-02-05', 5000, 'S 140'],
    ['Spații SRL', '2025-03-05', 5000, 'S 177'],
  );
  rents.pay({ supplier: 'Spații SRL', amount: 15_000, transaction_date: '2025-03-20' });
  expect(told(await foundIn(rents))).toEqual([]);

  const series = bought(
    ['Serie SRL', '2025-03-03', 1000, 'SR-0099'],
    ['Serie SRL', '2025-03-05', 1000, 'SR-0100'],
    ['Serie SRL', '2025-03-08', 1000, 'SR-0101'],
  );
  const usual = [
    '10 Sumă rotundă (multiplu de 1.000)',
    '18 Aceeași sumă exactă apare de 3 ori de la acest furnizor',
  ];
  expect(told(await foundIn(series))).toEqual([
    [
      ...['SR-0101', 56, 'mediu', usual[0]],
      ...['20 Număr factură secvențial cu factura SR-0100 (interval 3 zile)', usual[1]],
      '8 Factură emisă în weekend (sâmbătă)',
    ],
    [
      'SR-0100',
      48,
      'mediu',
      usual[0],
      '20 Număr factură secvențial cu factura SR-0099 (interval 2 zile)',
      usual[1],
    ],
  ]);
});
