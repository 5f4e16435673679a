import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { type AnafFirm, startAnaf } from '../../../test/peers/anaf.ts';
import { startScript } from '../../../test/setup/jobProcess.ts';
import { getDatabase, lockDatabase, unlockDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { cleanUpConsultancyOn628, cleanUpUnregisteredSuppliers } from './resultCleanups.ts';

const db = getDatabase();
const firms: AnafFirm[] = [];
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let importId: number;

/** Suppliers of March 2025, by what became of their registration for VAT. */
const file = auditFile();
/**
 * Puts the supplier in both worlds, the audit file and ANAF's answers, under one code. The first
 * two characters are cut off because `codeIn` wants digits right after "CUI ".
 */
const supplier = (name: string, registered: Partial<AnafFirm>, tax_code = '301101') => {
  file.purchase({ supplier: name, lines: [{ account_id: '604', amount: 100, tax_code, tax_amount: 19 }] });
  const code = file.supplier(name).tax_registration_number.slice(2);
  firms.push({ name, code, ...registered });
  return code;
};
const again = { vat: { from: '2025-05-01' }, vatBefore: [{ from: '2010-01-01', to: '2025-04-01' }] };
/**
 * With invoices of March, Alfa's ended registration leaves the alert standing, while Beta's lasted
 * until June and clears it. Gama's is cleared by its tax code, which starts with 35.
 */
const alerts = [
  ['cancelled before the invoice', supplier('Alfa SRL', { vat: { from: '2010-01-01', to: '2025-02-01' } })],
  ['cancelled after the invoice', supplier('Beta SRL', { vat: { from: '2010-01-01', to: '2025-06-01' } })],
  ['not deducted', supplier('Gama SRL', { vat: null }, '350101')],
  ['registered again', supplier('Delta SRL', again)],
  ['no such supplier', '18547290'],
];

beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  await migrate();
  anaf = await startAnaf(firms);
  settings.outside.anaf = anaf.url;
  ({ importId } = await importFixture(db, file));
  const add = (categorie: string, cod: string, status: string, detalii: string) =>
    db.run(
      'INSERT INTO verificari (import_id, categorie, regula, cod_regula, status, detalii) VALUES (?,?,?,?,?,?)',
      [importId, categorie, detalii, cod, status, detalii],
    );
  for (const [what, code] of alerts)
    await add('Verificare ANAF', 'ANAF-002', 'eroare', `CUI ${code} (${what})`);
  // `codeIn` would accept this code, so only the category in the query keeps the row out.
  await add('Teste ANAF', 'ANAF-002', 'eroare', 'CUI 12 is of another rule');
  await add('Alerte', 'CDL-005', 'avertisment', 'Cheltuieli consultanță/management (628): 100');
  await add('Alerte', 'CDL-005', 'avertisment', 'Cheltuieli consultanță/management (617, 618): 100');
  await add('Alerte', 'X', 'ok', 'fine');
});
afterAll(() => anaf.close());

const stored = async () => {
  // The label in brackets stands for the whole text; details without brackets come back as they
  // are.
  const rows = await db.all<{ detalii: string }>('SELECT detalii FROM verificari ORDER BY id');
  const counters = await db.get('SELECT errors_count AS e, warnings_count AS w, ok_count AS o FROM imports');
  return [...rows.map(({ detalii }) => /\((.*)\)/.exec(detalii)?.[1] ?? detalii), counters];
};

test('alerts that the mended rules would not raise go, and the import counts those that stay', async () => {
  await cleanUpUnregisteredSuppliers();
  const kept = [
    'cancelled before the invoice',
    'registered again',
    'no such supplier',
    'CUI 12 is of another rule',
  ];
  // Six errors went in; Beta's and Gama's are gone, which leaves four.
  expect(await stored()).toEqual([...kept, '628', '617, 618', 'fine', { e: 4, w: 2, o: 1 }]);
  await cleanUpConsultancyOn628();
  expect(await stored()).toEqual([...kept, '617, 618', 'fine', { e: 4, w: 1, o: 1 }]);
  // With nothing left to find, a second run must pass without an error.
  await cleanUpConsultancyOn628();
});

test('beside a server, which may be writing results, nothing is removed', async () => {
  // The test holds the lock as a running server would, so both scripts must stop with code 1.
  expect(await lockDatabase(() => undefined)).toBe(true);
  const before = await stored();
  for (const name of ['anaf002', 'cdl005-628']) {
    expect(await startScript(`cleanup-${name}.ts`).ended).toEqual({
      code: 1,
      text: expect.stringContaining('Opriți serverul'),
    });
  }
  expect(await stored()).toEqual(before);
  unlockDatabase();
  expect(await startScript('cleanup-cdl005-628.ts').ended).toMatchObject({ code: 0 });
});
