import { setTimeout as delay } from 'node:timers/promises';
import type { ImportRow } from '../../../contract/imports.ts';
import type { ResultCounts, ResultStatus } from '../../../contract/results.ts';
import type { OnProgress } from '../../../contract/uploads.ts';
import { importPlaces } from '../../base/work/places.ts';
import { placesFor } from '../../base/work/placesFor.ts';
import { singleRuns, turnsOfEach } from '../../base/work/singleRuns.ts';
import { getDatabase } from '../../config/database.ts';
import { isDatabaseFailure, messageOf } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';
import { wholeImport } from '../books/record.ts';
import { countedKinds, resultsAmong } from '../corelatii/resultCounts.ts';
import { lookBack, lookingBack, runAllVerifications, type LooksBack } from '../corelatii/index.ts';
import type { Results, VerificationResult } from '../corelatii/results.ts';
import { saveFindings } from '../corelatii/storedResults.ts';
import { expectComparison } from '../efactura/comparisons.ts';

/*
 * Whoever has an import checked comes here. What writes its results, or takes the import away, does so one after
 * the other, so that each finds whole what the one before has left, and a failure costs only its own rows.
 */

/** Every check, for the upload. Who asks while such a run goes on gets its results. */
export function checkImport(importId: number, onProgress?: OnProgress): Promise<Results> {
  return checks.run(importId, () =>
    inTurn(importId, async () => {
      // Its deletion may have come first.
      await wholeImport(importId);
      await expectComparison(importId);
      return runAllVerifications(importId, onProgress);
    }),
  );
}

/** The same for an import that is stored already: it waits for a place among the uploads. */
export async function checkAgain(importId: number): Promise<Results> {
  await wholeImport(importId);
  // A run that goes on has its place.
  if (checks.isRunning(importId)) return checkImport(importId);
  return waiting.run(importId, () =>
    importPlaces.use(async () => {
      // It may have been deleted by now.
      await wholeImport(importId);
      // An upload may have begun them by now, and comes back for this place.
      const check = () => checkImport(importId);
      return checks.isRunning(importId) ? importPlaces.away(check) : check();
    }),
  );
}

/**
 * Replaces what is known of one category that the other checks leave alone; every caller gets a run of its own,
 * since `find` may know more than the one before. It hands back its findings, or null to keep the earlier ones.
 * Whatever waits for outside services comes before: the import's other checks wait for `find`. `alongside` is stored
 * together with the findings.
 */
export function replaceFindings(
  importId: number,
  category: string,
  find: () => Promise<VerificationResult[] | null>,
  alongside?: Parameters<typeof saveFindings>[3],
): Promise<ResultCounts | null> {
  return inTurn(importId, async () => {
    await wholeImport(importId);
    const findings = await find();
    return findings && saveFindings(importId, category, findings, alongside);
  });
}

/**
 * What is said of a month's opening balances speaks of the month before, what is said of limits of the year of all
 * months since January, and dividends come from the profit of the last quarter: once one has come, come again or gone,
 * they are judged anew. Only a failure of the database is the caller's, who tries again.
 */
export async function checkLaterMonths(importId: number): Promise<void> {
  // One that is being deleted still tells its period.
  const file = await getDatabase().get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId]);
  if (!file) return;
  const due = await Promise.all(
    lookingBack.map(async (one) => (await one.filesAfter(file)).map(({ id }) => ({ id, one }))),
  );
  const checking = due.flat().map(({ id, one }) => checkFromBefore(id, one));
  if (checking.length === 0) return;
  // A later month may be in the middle of its own checks, for which nobody waits here.
  await importPlaces.away(() =>
    Promise.race([Promise.all(checking), delay(5000, undefined, { ref: false })]),
  );
}

async function checkFromBefore(importId: number, one: LooksBack): Promise<void> {
  try {
    await replaceFindings(importId, one.category, () => looksBack.use(() => lookBack(importId, one)));
  } catch (error) {
    // It may have gone itself by now.
    if (!(error instanceof Refusal)) console.error(`[${one.category}]`, messageOf(error));
    if (isDatabaseFailure(error)) throw error;
  }
}

/** Each reads books of its own, and a period may have come in many segments. */
const looksBack = placesFor(2);

/** For what must not meet a check of the import: it waits for those that were asked for before. */
export const inTurn = turnsOfEach();

const checks = singleRuns<Results>();
const waiting = singleRuns<Results>();

/** All that is stored of an import, with what is worked out apart from its other checks. */
export async function countStored(importId: number): Promise<ResultCounts> {
  const kinds = await countedKinds(importId);
  const having = (wanted: ResultStatus) => resultsAmong(kinds, ({ status }) => status === wanted);
  return {
    total: resultsAmong(kinds, () => true),
    erori: having('eroare'),
    avertismente: having('avertisment'),
    ok: having('ok'),
  };
}
