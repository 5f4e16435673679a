import type { ResultCounts, ResultStatus } from '../../../contract/results.ts';
import type { OnProgress } from '../../../contract/uploads.ts';
import { importPlaces, singleRuns, turnsOfEach } from '../../base/work/background.ts';
import { wholeImport } from '../books/views/record.ts';
import { countedKinds, resultsAmong } from '../corelatii/resultCounts.ts';
import { runAllVerifications } from '../corelatii/index.ts';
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
      await expectComparison(importId);
      return runAllVerifications(importId, onProgress);
    }),
  );
}

/** The same for an import that is stored already: it waits for a place among the uploads. */
export async function checkAgain(importId: number, userId: number): Promise<ResultCounts> {
  await wholeImport(importId);
  // A run that goes on has its place.
  if (checks.isRunning(importId)) return countResults(await checkImport(importId));
  const results = await waiting.run(importId, () =>
    importPlaces.use(
      async () => {
        // It may have been deleted by now.
        await wholeImport(importId);
        return checkImport(importId);
      },
      undefined,
      userId,
    ),
  );
  return countResults(results);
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

export function countResults(results: Results): ResultCounts {
  return {
    total: results.length,
    erori: results.count('eroare'),
    avertismente: results.count('avertisment'),
    ok: results.count('ok'),
  };
}
