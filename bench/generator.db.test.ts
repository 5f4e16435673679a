/*
 * Checks that the books made for tests and measurements pass the verifications, so that a finding
 * in a changed copy comes from the change. One migrated database and one generated file of about 3
 * MB serve the whole run. Each test imports what it needs and reads the findings through
 * complaints, which drops the rules matched by suspicions. The last test makes a single value
 * wrong and expects exactly that finding.
 */
import { join } from 'node:path';
import { readFileSync } from 'node:fs';
import { beforeAll, describe, expect, it } from 'vitest';
import { getDatabase } from '../server/config/database.ts';
import { migrate } from '../server/migrate/index.ts';
import { runAllVerifications } from '../server/services/corelatii/index.ts';
import { auditFile } from '../test/fixtures/auditFile.ts';
import { importFixture } from '../test/fixtures/importFixture.ts';
import { testFolder } from '../test/setup/environment.ts';
import { generateAuditFile } from './generator.ts';

const db = getDatabase();
const generated = join(testFolder, 'generated.xml');
beforeAll(async () => {
  await migrate();
  generateAuditFile(generated, 3);
});

/** A fault planted in a file shows only against books that have none. */
describe('books without faults', () => {
  it('of the fixtures, over several months', async () => {
    const { importId, userId } = await importFixture(db, auditFile());
    const quarter = auditFile({ start_date: '2025-01-01' });
    for (const file of [auditFile().next(), quarter, quarter.next()]) {
      const { importId } = await importFixture(db, file, { userId });
      expect(await complaints(importId, ['eroare', 'avertisment'])).toEqual([]);
    }
    // The outer importId is the first file's. It is verified last, when the later files of the
    // same user are stored beside it.
    expect(await complaints(importId, ['eroare', 'avertisment'])).toEqual([]);
  });

  it('of the generated files, whose lines stay with their parents from one part to the next', async () => {
    const { importId } = await importFixture(db, readFileSync(generated));
    expect(await complaints(importId, ['eroare'])).toEqual([]);

    for (const [lines, parent, key, code] of [
      ['transaction_lines', 'tranzactii', 'tranzactie_id', 'transaction_id'],
      ['purchase_invoice_lines', 'purchase_invoices', 'invoice_id', 'invoice_no'],
      ['sales_invoice_lines', 'sales_invoices', 'invoice_id', 'invoice_no'],
      ['payment_lines', 'payments', 'payment_id', 'payment_ref_no'],
    ]) {
      // The LEFT JOIN keeps a line whose parent is missing, with a null code; a line tied to the
      // wrong parent shows by its own copy of the code.
      const strays = await db.get(
        `SELECT COUNT(*) AS count FROM ${lines} line LEFT JOIN ${parent} parent ON parent.id = line.${key}
         WHERE line.import_id = ? AND (parent.${code} IS NULL OR parent.${code} <> line.${code})`,
        [importId],
      );
      expect(strays, lines).toEqual({ count: 0 });
    }
  });
});

/** The text that leads to a value of the generated file, and the error that a slip there is. */
it.each([
  ['CNT-006', /<SalesInvoices>[^]*?<UnitPrice>/, '9999'],
  ['CNT-008', /<TransactionLine>[^]*?<SupplierID>/, '0'],
  ['ANAF-021', /<PurchaseInvoices>[^]*?<TaxAmount>\s*<Amount>/, '7'],
])('a single wrong value is a single error: %s', async (code, place, wrong) => {
  const xml = readFileSync(generated, 'utf8').replaceAll('nsSAFT:', '');
  // The lazy pattern ends at the first such element, and replace without the g flag changes one
  // value. The named group keeps the digits of the wrong value apart from a group number.
  const value = new RegExp(`(?<before>${place.source})[^<]+`);
  const { importId } = await importFixture(db, xml.replace(value, `$<before>${wrong}`));
  expect(await complaints(importId, ['eroare'])).toEqual([expect.stringMatching(`^${code} `)]);
});

/** What looks suspicious is none of these files' faults: their amounts are round, and nobody is employed. */
const suspicions = /^(AFR|ALR|CAB|CDL|CIP|CNP|CRN|DUB-003|EOQ|FGN|FIR|FPS|SRD|WKD)/;

async function complaints(importId: number, statuses: string[]): Promise<string[]> {
  const results = [...(await runAllVerifications(importId))];
  // Without this, a run that returned no results would pass for books without complaints.
  expect(results.length).toBeGreaterThan(20);
  return results
    .filter(({ status }) => statuses.includes(status))
    .filter(({ cod_regula }) => !suspicions.test(cod_regula ?? ''))
    .map(({ cod_regula, regula, detalii }) => `${cod_regula} ${regula}: ${detalii?.slice(0, 300)}`);
}
