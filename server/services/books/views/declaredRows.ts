import type { DeclarationOperation, StoredDeclarationResult } from '../../../../contract/declarations.ts';
import { getDatabase } from '../../../config/database.ts';
import { compareTexts, sortedInTurns } from '../../../utils/longLists.ts';
import { slices } from '../slices.ts';
import { inSlices } from './slices.ts';

/** The rows of an uploaded D394 or D390, some at a time: that of a large shop has hundreds of thousands. */

export function declaredOperations(declarationId: number): AsyncGenerator<DeclarationOperation[]> {
  return inOrder(declarationId, 'd394_operatiuni', ['tip', 'den_partener'], compareOperations);
}

export function compareOperations(
  one: Pick<DeclarationOperation, 'tip' | 'den_partener'>,
  other: Pick<DeclarationOperation, 'tip' | 'den_partener'>,
): number {
  return compareTexts(one.tip, other.tip) || compareTexts(one.den_partener ?? '', other.den_partener ?? '');
}

/** What is wrong first. Summaries of the trade register, which older checks wrote, say nothing of a partner. */
export async function* declaredResults(
  declarationId: number,
  compareResults = byCategory,
): AsyncGenerator<StoredDeclarationResult[]> {
  const where = `COALESCE(line.cod_regula, '') <> 'D394-ONRC-SUM' AND ${await isCounting(declarationId)}`;
  yield* inOrder<StoredDeclarationResult, 'status' | 'categorie'>(
    declarationId,
    'd394_verificari',
    ['status', 'categorie'],
    compareResults,
    where,
  );
}

/** Those with these ids, for whoever has read them all before. */
export async function* theseResults(ids: readonly number[]): AsyncGenerator<StoredDeclarationResult> {
  for await (const rows of rowsOf<StoredDeclarationResult>('d394_verificari', Int32Array.from(ids)))
    yield* rows;
}

/** Some columns of all results, in the order in which they were found. */
export async function* resultsAsFound<Column extends keyof StoredDeclarationResult & string>(
  declarationId: number,
  columns: readonly Column[],
): AsyncGenerator<Pick<StoredDeclarationResult, Column>[]> {
  yield* slices<Pick<StoredDeclarationResult, Column>>(declarationId, {
    select: columns.join(', '),
    from: 'd394_verificari',
    where: await isCounting(declarationId),
    length: 2000,
  });
}

/** While a check replaces results, the ids of those that count: the others are on their way in or out. */
export async function countingResults(declarationId: number) {
  const ids = await getDatabase().get<{ from: number | null; to: number | null }>(
    'SELECT results_from AS `from`, results_to AS `to` FROM d394_imports WHERE id = ?',
    [declarationId],
  );
  return ids ?? { from: null, to: null };
}

async function isCounting(declarationId: number): Promise<string> {
  const { from, to } = await countingResults(declarationId);
  // "+ 0" keeps SQLite from taking this range for that of a slice, or each would read them all.
  return `line.id + 0 BETWEEN ${from ?? 0} AND ${to ?? 2 ** 31 - 1}`;
}

type Ranked = Pick<StoredDeclarationResult, 'status' | 'categorie'>;

export const byStatus = (one: Ranked, other: Ranked) => Math.min(rankOf(one), 3) - Math.min(rankOf(other), 3);

const byCategory = (one: Ranked, other: Ranked) =>
  rankOf(one) - rankOf(other) || compareTexts(one.categorie, other.categorie);

const rankOf = ({ status }: Ranked) => ({ eroare: 1, avertisment: 2, info: 3, ok: 4 })[status];

/** What compares alike stays as it was stored. */
async function* inOrder<Row extends { id: number }, Key extends keyof Row & string>(
  declarationId: number,
  table: string,
  keys: Key[],
  compareRows: (one: Pick<Row, Key>, other: Pick<Row, Key>) => number,
  where?: string,
): AsyncGenerator<Row[]> {
  const all: (Pick<Row, Key> & { id: number })[] = [];
  const select = ['id', ...keys].map((column) => `line.${column}`).join(', ');
  for await (const rows of slices<(typeof all)[number]>(declarationId, { select, from: table, where })) {
    for (const row of rows) all.push(row);
  }
  yield* rowsOf<Row>(table, await sortedInTurns(all, compareRows));
}

function rowsOf<Row extends { id: number }>(table: string, inOrder: { id: number }[] | Int32Array) {
  return inSlices(inOrder, async (these, ids) => {
    const rows = await getDatabase().all<Row>(`SELECT * FROM ${table} WHERE id ${these}`, ids);
    const byId = new Map(rows.map((row) => [row.id, row]));
    return ids.flatMap((id) => byId.get(id) ?? []);
  });
}
