import type { Database } from '../../../../config/database.ts';
import type { Results } from '../../results.ts';
import { chartOfAccounts } from '../shared.ts';
import { currencyTests } from './currencies.ts';
import { readDeclaredBases } from './declaredBases.ts';
import { testLines } from './lines.ts';
import {
  completeAccounts,
  completePartners,
  completeTaxTable,
  evenBalances,
  partnerTests,
} from './masterFiles.ts';
import { invoicePercentageTests } from './percentages.ts';
import { journalTaxTests } from './taxes.ts';
import { readTaxTable } from './taxTable.ts';

/** ANAF-001 to ANAF-021: the consistency tests that the tax authority published for audit files. */
export async function verifyTesteANAF(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  const accounts = await chartOfAccounts(db, importId, results);
  const taxTable = await readTaxTable(db, importId);
  const first = [...journalTaxTests(taxTable, await readDeclaredBases(db, importId)), ...currencyTests];
  const last = invoicePercentageTests(taxTable);
  const ofLines = await testLines(db, importId, [...first, ...last]);

  const reports = [
    ...ofLines.slice(0, first.length),
    completeAccounts(accounts),
    await completePartners(db, importId, partnerTests.customers),
    await completePartners(db, importId, partnerTests.suppliers),
    completeTaxTable(taxTable.entries),
    evenBalances(accounts, tolerance),
    ...ofLines.slice(first.length),
  ];
  for (const report of reports) for (const result of report) results.push(result);
}
