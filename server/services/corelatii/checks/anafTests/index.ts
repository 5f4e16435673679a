/*
 * Gathers the tests for one import into a single list and hands them to applyRules() together.
 * Accounts, tax table and declared bases are read beforehand, because tests are built from them.
 */
import { applyRules } from '../lineRules.ts';
import type { Run } from '../shared.ts';
import { currencyTests } from './currencies.ts';
import { readDeclaredBases } from './declaredBases.ts';
import { completeAccounts, completePartners, completeTaxTable, evenBalances } from './masterFiles.ts';
import { invoicePercentageTests } from './percentages.ts';
import { journalTaxTests } from './taxes.ts';
import { readTaxTable, taxTableJoin } from './taxTable.ts';

/** ANAF-001 to ANAF-021: the consistency tests that the tax authority published for audit files. */
export async function verifyTesteANAF(run: Run): Promise<void> {
  const accounts = await run.books.chartOfAccounts();
  // Read once and shared by the journal, tax table and invoice tests.
  const taxTable = await readTaxTable(run);
  const tests = [
    ...journalTaxTests(taxTable, await readDeclaredBases(run)),
    ...currencyTests,
    completeAccounts(accounts),
    ...(await completePartners(run)),
    completeTaxTable(taxTable.entries),
    ...evenBalances(accounts, run.tolerance),
    ...(await invoicePercentageTests(run, taxTable)),
  ];
  // Results follow the order of the list above.
  await applyRules(run, tests, { join: taxTableJoin, parameters: [run.importId] });
}
