import { holds } from '../../../contract/fileContents.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import type { OnProgress } from '../../../contract/uploads.ts';
import { getDatabase } from '../../config/database.ts';
import { messageOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { asLongRun } from '../../base/outside/outsideService.ts';
import { importsAfter, importsLaterInYear } from '../books/index.ts';
import { continuityRules, verifyContinuitateSolduri } from './checks/continuity.ts';
import { antiFraudRules, verifyAlerteFiscale, verifyAlerteLegea31 } from './checks/risk/antiFraud.ts';
import { deductibilityRules, verifyCheltuieliDeductibilitateLimitata } from './checks/risk/deductibility.ts';
import { interimDividendRules } from './checks/risk/interimDividends.ts';
import { askFamilies, tell } from './families.ts';
import { Results, type VerificationResult } from './results.ts';
import { findRule } from './rules/index.ts';
import { startRun, type Run } from './run.ts';
import { saveResults } from './storedResults.ts';
import { enrichResultsWithTips } from './suggestions.ts';
import { getTolerance } from './tolerance.ts';

export { extractXmlBlock, getSearchTerms, locateFragment } from './xmlFragment.ts';

/**
 * Questions an import with every check family and stores what they found. An import has one run at a
 * time, for which `intake/importChecks` cares.
 */
export function runAllVerifications(importId: number, onProgress?: OnProgress): Promise<Results> {
  return asLongRun(() => verify(importId, onProgress));
}

async function verify(importId: number, onProgress?: OnProgress): Promise<Results> {
  const db = getDatabase();
  const run = startRun(importId, await getTolerance(db), onProgress);
  await stripBlanks(run);
  await askFamilies(run);
  const results = await withoutLacking(run);
  await tell(run, 'save_results', 'Salvare rezultate...');
  await saveResults(db, importId, withTips(results), () =>
    tell(run, 'risk_score', 'Calcul scor risc fiscal...'),
  );
  return results;
}

export interface LooksBack {
  check: (run: Run) => Promise<void>;
  /** It fills this one alone. */
  category: string;
  /** The later files of which it may say something else once a file has come, come again or gone. */
  filesAfter: (file: ImportRow) => Promise<ImportRow[]>;
}

/** Checks that look at the months before an import's own. */
export const lookingBack: LooksBack[] = [
  {
    check: verifyContinuitateSolduri,
    category: continuityRules['CSI-001'].category,
    filesAfter: importsAfter,
  },
  {
    check: verifyCheltuieliDeductibilitateLimitata,
    category: deductibilityRules['CDL-001'].category,
    filesAfter: importsLaterInYear,
  },
  {
    check: verifyAlerteFiscale,
    category: antiFraudRules['AFR-013'].category,
    filesAfter: importsLaterInYear,
  },
  {
    check: verifyAlerteLegea31,
    category: interimDividendRules['AFR-008'].category,
    // Dividends come from the profit of the quarter before.
    filesAfter: (file) => importsAfter(file, 3),
  },
];

/** What one of them finds anew, as it is stored. */
export async function lookBack(importId: number, { check }: LooksBack): Promise<VerificationResult[]> {
  const run = startRun(importId, await getTolerance(getDatabase()));
  await check(run);
  return [...withTips(await withoutLacking(run))].flat();
}

/** Rules are silent of a file that lacks what they need. */
async function withoutLacking({ db, importId, results }: Run): Promise<Results> {
  const file = await db.get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId]);
  if (!file || holds(file, 'all sections')) return results;
  return filtered(results, ({ cod_regula, categorie }) =>
    holds(file, findRule(cod_regula ?? '', categorie)?.needs ?? 'ledger'),
  );
}

async function filtered(results: Results, isKept: (result: VerificationResult) => boolean): Promise<Results> {
  const kept = new Results();
  for (const part of results.parts()) {
    for (const result of part.filter(isKept)) kept.push(result);
    await turnOfEventLoop();
  }
  return kept;
}

/** Tips are long and the same for thousands: they join the results on their way into the database. */
function* withTips(results: Results): Generator<VerificationResult[]> {
  for (const part of results.parts()) {
    enrichResultsWithTips(part);
    yield part;
  }
}

/**
 * Transaction ids are joined as text, and programs group their digits with blanks in one place and not
 * in another. The importer stores them without; imports of other origin are put right here, for good.
 */
async function stripBlanks({ db, importId }: Run): Promise<void> {
  const blanks = [' ', '\t', '\u00a0'];
  const spoiled = `import_id = ?
    AND (INSTR(transaction_id, ?) > 0 OR INSTR(transaction_id, ?) > 0 OR INSTR(transaction_id, ?) > 0)`;
  const strip = (table: string) =>
    db.run(
      `UPDATE ${table} SET transaction_id = REPLACE(REPLACE(REPLACE(transaction_id, ?, ''), ?, ''), ?, '')
       WHERE ${spoiled}`,
      [...blanks, importId, ...blanks],
    );
  try {
    // A line carries the id of its transaction, so all lines are read only where there is a reason. It
    // goes when they are done: a run that is cut off between them leaves it for the next.
    if (await db.get(`SELECT id FROM tranzactii WHERE ${spoiled} LIMIT 1`, [importId, ...blanks])) {
      await strip('transaction_lines');
      await strip('tranzactii');
    }
    for (const table of ['purchase_invoices', 'sales_invoices', 'payments']) await strip(table);
  } catch (error) {
    console.error('[Verificări] Id-urile de tranzacție nu au putut fi curățate:', messageOf(error));
  }
}
