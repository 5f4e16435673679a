import { getDatabase, type Statements, type Value } from '../../config/database.ts';
import { storeCounts, storeFindings } from '../../migrate/imports.ts';
import { cutText } from '../../utils/cutText.ts';
import { placeholders, slicesOf } from '../../utils/lists.ts';
import type { ResultStatus, VerificationResult } from './results.ts';

/*
 * `result_counts` says how many results an import has of each category, code and status, so that neither its pages
 * nor statistics over all imports count the results themselves. Only what writes results changes it.
 */

type Kind = Pick<VerificationResult, 'categorie' | 'cod_regula' | 'status'>;

export interface CountedKind extends Kind {
  results: number;
}

/** How many results an import has of each kind, categories in the order in which its checks ran. */
export function countedKinds(importId: number): CountedKind[] | Promise<CountedKind[]> {
  return getDatabase().all<CountedKind>(
    'SELECT categorie, cod_regula, status, results FROM result_counts WHERE import_id = ? ORDER BY id',
    [importId],
  );
}

export function resultsAmong(kinds: Iterable<CountedKind>, isMeant: (kind: Kind) => boolean): number {
  let count = 0;
  for (const kind of kinds) if (isMeant(kind)) count += kind.results;
  return count;
}

/** The counts of the results that are being written. */
export class CountedKinds {
  private readonly kinds = new Map<string, CountedKind>();

  add(results: VerificationResult[]): void {
    for (const { categorie, cod_regula, status } of results) {
      const key = `${categorie}\0${cod_regula}\0${status}`;
      const known = this.kinds.get(key);
      if (known) known.results += 1;
      else this.kinds.set(key, { categorie, cod_regula: cutText(cod_regula, 50), status, results: 1 });
    }
  }

  count(isMeant: (kind: Kind) => boolean): number {
    return resultsAmong(this.kinds.values(), isMeant);
  }

  all(): CountedKind[] {
    return [...this.kinds.values()];
  }

  counts(): { errors: number; warnings: number; ok: number } {
    const withStatus = (wanted: ResultStatus) => this.count(({ status }) => status === wanted);
    return { errors: withStatus('eroare'), warnings: withStatus('avertisment'), ok: withStatus('ok') };
  }

  rows(importId: number): Value[][] {
    return [...this.kinds.values()].map((kind) => [
      importId,
      kind.categorie,
      kind.cod_regula,
      kind.status,
      kind.results,
    ]);
  }
}

/** The stored counts that newer ones will replace: those of the import, or of one of its categories. */
export async function idsOfCounts(importId: number, category?: string): Promise<number[]> {
  const rows = await getDatabase().all<{ id: number }>(
    `SELECT id FROM result_counts WHERE import_id = ?${category === undefined ? '' : ' AND categorie = ?'}`,
    category === undefined ? [importId] : [importId, category],
  );
  return rows.map(({ id }) => id);
}

/** In the transaction that makes the results count. The import's own counters follow. */
export async function replaceCounts(
  transaction: Statements,
  importId: number,
  earlier: number[],
  kinds: CountedKinds,
): Promise<void> {
  await removeCounts(transaction, earlier);
  for (const rows of slicesOf(kinds.rows(importId), 100)) {
    await transaction.run(
      `INSERT INTO result_counts (import_id, categorie, cod_regula, status, results)
       VALUES ${rows.map(() => '(?, ?, ?, ?, ?)').join(', ')}`,
      rows.flat(),
    );
  }
  await setCounters(transaction, importId);
}

/** For results that somebody has removed by themselves. */
export async function countAgain(
  transaction: Statements,
  importId: number,
  earlier: number[],
): Promise<void> {
  await removeCounts(transaction, earlier);
  await transaction.run(storeCounts, [importId]);
  await setCounters(transaction, importId);
}

/** By id: on MySQL a search in the middle of a transaction would lock the place where other imports write. */
async function removeCounts(transaction: Statements, ids: number[]): Promise<void> {
  for (const slice of slicesOf(ids, 500)) {
    await transaction.run(`DELETE FROM result_counts WHERE id IN (${placeholders(slice)})`, slice);
  }
}

async function setCounters(transaction: Statements, importId: number): Promise<void> {
  const count = `(SELECT COALESCE(SUM(results), 0) FROM result_counts WHERE import_id = ? AND status = ?)`;
  await transaction.run(
    `UPDATE imports SET errors_count = ${count}, warnings_count = ${count}, ok_count = ${count} WHERE id = ?`,
    [importId, 'eroare', importId, 'avertisment', importId, 'ok', importId],
  );
  await storeFindings(transaction, importId);
}
