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
  const ofJournal = [...journalTaxTests(taxTable, await readDeclaredBases(db, importId)), ...currencyTests];
  const ofLines = await testLines(db, importId, [...ofJournal, ...invoicePercentageTests(taxTable)]);

  const reports = [
    ...ofLines.slice(0, ofJournal.length),
    completeAccounts(accounts),
    await completePartners(db, importId, partnerTests.customers),
    await completePartners(db, importId, partnerTests.suppliers),
    completeTaxTable(taxTable.entries),
    evenBalances(accounts, tolerance),
    ...ofLines.slice(ofJournal.length),
  ];
  for (const report of reports) for (const result of report) results.push(result);
}
