import { setTimeout as delay } from 'node:timers/promises';
import type { ImportRow } from '../../../contract/imports.ts';
import { importPlaces, runInBackground } from '../../base/work/background.ts';
import { tryLater } from '../../base/work/laterTries.ts';
import { getDatabase } from '../../config/database.ts';
import { messageOf } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';
import { importsAfter } from '../books/index.ts';
import { continuityOf, CONTINUITATE } from '../corelatii/index.ts';
import { replaceFindings } from './importChecks.ts';

/**
 * What is said of a month's opening balances speaks of the month before: once that has come, come again or gone, they are
 * compared anew. A failure is no reason to lose what has changed; the comparison follows later.
 */
export async function compareOpeningsAfter(importId: number): Promise<void> {
  // One that is being deleted still tells its period.
  const file = await getDatabase().get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId]);
  const comparing = (file ? await importsAfter(file) : []).map(({ id }) => compareOpenings(id));
  if (comparing.length === 0) return;
  const all = Promise.all(comparing);
  runInBackground('Continuitate', () => all);
  // The next month may be in the middle of its own checks, for which nobody waits here.
  await importPlaces.away(() => Promise.race([all, delay(patience, undefined, { ref: false })]));
}

const patience = 5000;

async function compareOpenings(importId: number): Promise<void> {
  try {
    await replaceFindings(importId, CONTINUITATE, () => continuityOf(importId));
  } catch (error) {
    // It has gone itself by now.
    if (error instanceof Refusal) return;
    console.error('[Continuitate]', messageOf(error));
    tryLater(`continuity ${importId}`, () => compareOpenings(importId));
  }
}
