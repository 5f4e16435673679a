import type { Database } from '../../../../config/database.ts';
import type { Results } from '../../results.ts';
import { applyRules } from '../lineRules.ts';
import { chartOfAccounts } from '../shared.ts';
import { currencyTests } from './currencies.ts';
import { readDeclaredBases } from './declaredBases.ts';
import { completeAccounts, completePartners, completeTaxTable, evenBalances } from './masterFiles.ts';
import { invoicePercentageTests } from './percentages.ts';
import { journalTaxTests } from './taxes.ts';
import { readTaxTable, taxTableJoin } from './taxTable.ts';

/** ANAF-001 to ANAF-021: the consistency tests that the tax authority published for audit files. */
export async function verifyTesteANAF(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  const run = { db, importId, results };
  const accounts = await chartOfAccounts(db, importId, results);
  const taxTable = await readTaxTable(db, importId);
  const tests = [
    ...journalTaxTests(taxTable, await readDeclaredBases(db, importId)),
    ...currencyTests,
    completeAccounts(accounts),
    ...(await completePartners(run)),
    completeTaxTable(taxTable.entries),
    ...evenBalances(accounts, tolerance),
    ...invoicePercentageTests(taxTable),
  ];
  await applyRules(run, tests, { join: taxTableJoin, parameters: [importId] });
}
