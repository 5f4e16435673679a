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
beforeAll(migrate);

/** A fault planted in a file shows only against books that have none. */
describe('books without faults', () => {
  it('of the fixtures, over several months', async () => {
    const { importId, userId } = await importFixture(db, auditFile());
    const quarter = auditFile({ start_date: '2025-01-01' });
    for (const file of [auditFile().next(), quarter, quarter.next()]) {
      const { importId } = await importFixture(db, file, { userId });
      expect(await complaints(importId, ['eroare', 'avertisment'])).toEqual([]);
    }
    expect(await complaints(importId, ['eroare', 'avertisment'])).toEqual([]);
  });

  it('of the generated files, whose lines stay with their parents from one part to the next', async () => {
    const path = join(testFolder, 'generated.xml');
    generateAuditFile(path, 3);
    const { importId } = await importFixture(db, readFileSync(path));
    expect(await complaints(importId, ['eroare'])).toEqual([]);

    for (const [lines, parent, key, code] of [
      ['transaction_lines', 'tranzactii', 'tranzactie_id', 'transaction_id'],
      ['purchase_invoice_lines', 'purchase_invoices', 'invoice_id', 'invoice_no'],
      ['sales_invoice_lines', 'sales_invoices', 'invoice_id', 'invoice_no'],
      ['payment_lines', 'payments', 'payment_id', 'payment_ref_no'],
    ]) {
      const strays = await db.get(
        `SELECT COUNT(*) AS count FROM ${lines} line LEFT JOIN ${parent} parent ON parent.id = line.${key}
         WHERE line.import_id = ? AND (parent.${code} IS NULL OR parent.${code} <> line.${code})`,
        [importId],
      );
      expect(strays, lines).toEqual({ count: 0 });
    }
  });
});

async function complaints(importId: number, statuses: string[]): Promise<string[]> {
  const results = await runAllVerifications(importId);
  expect(results.length).toBeGreaterThan(20);
  return results
    .filter(({ status }) => statuses.includes(status))
    .map(({ cod_regula, regula, detalii }) => `${cod_regula} ${regula}: ${detalii?.slice(0, 300)}`);
}
