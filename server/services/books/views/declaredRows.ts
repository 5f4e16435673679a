import type {
  DeclarationOperation,
  StoredDeclarationResult,
  ViesHistoryEntry,
} from '../../../../contract/declarations.ts';
import { sourcesIn } from '../../../base/documents/source.ts';
import { getDatabase } from '../../../config/database.ts';
import { compareTexts, sortedInTurns } from '../../../utils/longLists.ts';
import { slices } from '../slices.ts';
import { allInSlices, resultsInSlices } from './slices.ts';

/** The rows of an uploaded D394 or D390, some at a time: that of a large shop has hundreds of thousands. */

/** Called by whatever finds a declaration or reads its operations. */
export const madeOfDeclarations = sourcesIn('d394_imports', "status <> 'deletion'");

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
  const where = `COALESCE(line.cod_regula, '') <> 'D394-ONRC-SUM' AND ${await isCounting(declarationId, 'd394_verificari')}`;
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
  yield* resultsInSlices<Pick<StoredDeclarationResult, Column>>(declarationId, {
    select: columns.join(', '),
    from: 'd394_verificari',
    where: await isCounting(declarationId, 'd394_verificari'),
  });
}

/** What VIES has answered about the partners of a D390, in the order in which it is read: what is wrong first. */
export async function* viesHistory(declarationId: number): AsyncGenerator<ViesHistoryEntry[]> {
  const where = await isCounting(declarationId, 'd390_vies_istoric');
  yield* inOrder<ViesHistoryEntry, 'status' | 'den_partener'>(
    declarationId,
    'd390_vies_istoric',
    ['status', 'den_partener'],
    compareAnswers,
    where,
  );
}

/** Those that failed, in the order in which they came. */
export async function* failedViesAnswers(declarationId: number): AsyncGenerator<ViesHistoryEntry[]> {
  const where = `status = 'eroare' AND ${await isCounting(declarationId, 'd390_vies_istoric')}`;
  yield* slices<ViesHistoryEntry>(declarationId, {
    select: '*',
    from: 'd390_vies_istoric',
    where,
    length: 5000,
  });
}

export async function countViesAnswers(declarationId: number): Promise<number> {
  const answers = await getDatabase().get<{ count: number }>(
    `SELECT COUNT(*) AS count FROM d390_vies_istoric AS line
     WHERE import_id = ? AND ${await isCounting(declarationId, 'd390_vies_istoric')}`,
    [declarationId],
  );
  return answers?.count ?? 0;
}

/** The answers that a check has written by now, and that do not count yet: by status, in the order in which they came. */
export async function* newViesAnswers(declarationId: number): AsyncGenerator<ViesHistoryEntry[]> {
  const { to } = await countingIds(declarationId, 'd390_vies_istoric');
  yield* inOrder<ViesHistoryEntry, 'status'>(
    declarationId,
    'd390_vies_istoric',
    ['status'],
    compareVerdicts,
    `line.id + 0 > ${to ?? 0}`,
  );
}

type Answer = Pick<ViesHistoryEntry, 'status' | 'den_partener'>;

const verdicts = ['invalid', 'eroare', 'valid'];
const compareVerdicts = (one: Pick<Answer, 'status'>, other: Pick<Answer, 'status'>) =>
  verdicts.indexOf(one.status) - verdicts.indexOf(other.status);
const compareAnswers = (one: Answer, other: Answer) =>
  compareVerdicts(one, other) || compareTexts(one.den_partener, other.den_partener);

/** Of these a check replaces all rows of a declaration at once; the columns of its row tell which of them count. */
const replacedTables = { d394_verificari: 'results', d390_vies_istoric: 'history' } as const;
export type ReplacedTable = keyof typeof replacedTables;

/** The ids of the rows that count while a check replaces them: the others are on their way in or out. */
export async function countingIds(declarationId: number, table: ReplacedTable) {
  const name = replacedTables[table];
  const ids = await getDatabase().get<{ from: number | null; to: number | null }>(
    `SELECT ${name}_from AS \`from\`, ${name}_to AS \`to\` FROM d394_imports WHERE id = ?`,
    [declarationId],
  );
  return ids ?? { from: null, to: null };
}

async function isCounting(declarationId: number, table: ReplacedTable): Promise<string> {
  const { from, to } = await countingIds(declarationId, table);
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
  return allInSlices(inOrder, async (these, ids) => {
    const rows = await getDatabase().all<Row>(`SELECT * FROM ${table} WHERE id ${these}`, ids);
    const byId = new Map(rows.map((row) => [row.id, row]));
    return ids.flatMap((id) => byId.get(id) ?? []);
  });
}
