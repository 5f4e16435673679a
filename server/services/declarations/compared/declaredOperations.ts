import { deflateSync, inflateSync } from 'node:zlib';
import { getDatabase, type Statements } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { slices } from '../../books/slices.ts';
import { madeOfDeclarations } from '../../books/views/declaredRows.ts';
import type { OperationRow } from '../uploaded/declarationParser.ts';

export type DeclaredOperation = Omit<OperationRow, 'tip_document'>;

/** Gives a declaration's operations one by one: a file may have a million. */
export type Operations = (take: (operation: DeclaredOperation) => void) => Promise<void>;

/** Those of an uploaded declaration. */
export const uploadedOperations =
  (declarationId: number): Operations =>
  async (take) => {
    madeOfDeclarations([declarationId]);
    const parts = slices<DeclaredOperation>(declarationId, {
      select: `tip, COALESCE(tip_partener, '') AS tip_partener, COALESCE(cota, 0) AS cota,
        COALESCE(cui_partener, '') AS cui_partener, COALESCE(den_partener, '') AS den_partener,
        COALESCE(nr_fact, 0) AS nr_fact, COALESCE(baza, 0) AS baza, COALESCE(tva, 0) AS tva`,
      from: 'd394_operatiuni',
    });
    for await (const rows of parts) rows.forEach(take);
  };

/** Packs operations while they are read; `end` gives what is kept of them. */
export function packer() {
  const parts: Uint8Array[] = [];
  let open: DeclaredOperation[] = [];
  const close = () => {
    parts.push(deflateSync(JSON.stringify(open)));
    open = [];
  };
  return {
    add({ tip, tip_partener, cota, cui_partener, den_partener, nr_fact, baza, tva }: DeclaredOperation) {
      open.push({ tip, tip_partener, cota, cui_partener, den_partener, nr_fact, baza, tva });
      if (open.length === operationsOfPart) close();
    },
    /** One part at least: a declaration may have no operations. */
    end() {
      close();
      return parts;
    },
  };
}

const operationsOfPart = 2000;

/** A comparison keeps the operations of its declaration, whatever is uploaded or deleted later. */
export async function keepOperations(
  statements: Statements,
  comparisonId: number,
  parts: readonly Uint8Array[],
): Promise<void> {
  await statements.run('DELETE FROM compared_operations WHERE comparison_id = ?', [comparisonId]);
  for (const [place, operations] of parts.entries()) {
    await statements.run(
      'INSERT INTO compared_operations (comparison_id, place, operations) VALUES (?, ?, ?)',
      [comparisonId, place, operations],
    );
  }
}

/** Whether it keeps 20,000 or more. */
export async function hasManyOperations(comparisonId: number): Promise<boolean> {
  const sql = 'SELECT place FROM compared_operations WHERE comparison_id = ? AND place >= ? LIMIT 1';
  return (await getDatabase().get(sql, [comparisonId, 20_000 / operationsOfPart])) !== null;
}

/** Null for older comparisons, which kept none. */
export async function keptOperations(comparisonId: number): Promise<Operations | null> {
  const db = getDatabase();
  const places = await db.all<{ place: number }>(
    'SELECT place FROM compared_operations WHERE comparison_id = ? ORDER BY place',
    [comparisonId],
  );
  if (places.length === 0) return null;
  return async (take) => {
    for (const { place } of places) {
      const part = await db.get<{ operations: Uint8Array }>(
        'SELECT operations FROM compared_operations WHERE comparison_id = ? AND place = ?',
        [comparisonId, place],
      );
      if (part) (JSON.parse(inflateSync(part.operations).toString()) as DeclaredOperation[]).forEach(take);
      await turnOfEventLoop();
    }
  };
}
