import { turnsOfEach } from '../../../base/work/singleRuns.ts';
import { deleteInSlices } from '../../../base/work/slicedDeletion.ts';
import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { keptAnswers } from '../../../utils/keptAnswers.ts';
import { valueAt } from './columns.ts';
import { importSums, type ImportSums } from './importSums.ts';
import { havingKept, keep, readKept, type Shelf } from './keptPieces.ts';
import {
  eachProductOf,
  nameAt,
  noFigures,
  numbered,
  readRow,
  SeveralLines,
  SumsWriter,
  type SideSums,
} from './sideSums.ts';

/** The sums of several imports in one, which is read several times as fast. */
interface MergedSums extends ImportSums {
  imports: number[];
}

const shelf: Shelf = { table: 'produse_firma', form: 2 };

/** So many of the latest stay beside the merged ones, since they are the ones that are sent again; and at most so many. */
const [fewestBeside, mostBeside] = [3, 8];

/**
 * The sums of a firm's imports, which come in the order of its periods, in as few parts as there are. They are merged
 * anew when one of those that were has gone, or too many have come since.
 */
export function sumsOfFirm(importIds: number[]): Promise<ImportSums[]> {
  return inTurn(importIds[0] ?? 0, async () => {
    const merged = await mergedSums(importIds);
    const members = new Set(merged?.imports);
    const all: ImportSums[] = merged ? [merged] : [];
    for (const id of importIds) {
      if (!members.has(id)) all.push(...(await single.get(String(id), () => sumsOf([id]))));
    }
    return all;
  });
}

const inTurn = turnsOfEach();

/** Filters seldom come alone, and reading the sums of a large firm takes as long as adding them up. */
const single = keptAnswers<ImportSums[]>({ minutes: 5, most: mostBeside });
const latest = keptAnswers<MergedSums | null>({ minutes: 5, most: 1 });

async function mergedSums(importIds: number[]): Promise<MergedSums | null> {
  const present = new Set(importIds);
  const [keeper] = await havingKept(shelf, importIds);
  const kept =
    keeper === undefined
      ? null
      : await latest.get(String(keeper), async () => (await readKept(shelf, keeper)) as MergedSums | null);
  const known = kept?.imports.every((id) => present.has(id)) ? kept : null;
  if (importIds.length - (known?.imports.length ?? 0) <= mostBeside) return known;
  latest.clear();
  return merge(importIds.slice(0, -fewestBeside));
}

async function sumsOf(importIds: number[]): Promise<ImportSums[]> {
  const all: ImportSums[] = [];
  for (const id of importIds) {
    const sums = await importSums(id);
    // One may have gone meanwhile.
    if (sums) all.push(sums);
    await turnOfEventLoop();
  }
  return all;
}

/** Kept with the first import, which is seldom sent again. */
async function merge(imports: number[]): Promise<MergedSums> {
  const all = await sumsOf(imports);
  const merged = {
    imports,
    purchase: await mergeSides(all.map(({ purchase }) => purchase)),
    sales: await mergeSides(all.map(({ sales }) => sales)),
  };
  for (const id of await havingKept(shelf, imports)) {
    await getDatabase().run(`DELETE FROM ${shelf.table} WHERE import_id = ?`, [id]);
  }
  await keep(shelf, imports[0] ?? 0, merged);
  await getDatabase().run(`UPDATE ${shelf.table} SET importuri = ? WHERE import_id = ? AND bucata = 0`, [
    ` ${imports.join(' ')} `,
    imports[0] ?? 0,
  ]);
  return merged;
}

/** What has been deleted stays in no sum. */
export async function forgetSumsWith(importId: number): Promise<void> {
  latest.clear();
  single.clear();
  for (const table of [shelf.table, 'analize_produse']) {
    const keepers = await getDatabase().all<{ id: number }>(
      `SELECT import_id AS id FROM ${table} WHERE importuri LIKE ?`,
      [`% ${importId} %`],
    );
    for (const { id } of keepers) await deleteInSlices(table, 'import_id', id);
  }
}

async function mergeSides(all: SideSums[]): Promise<SideSums> {
  const partners = numbered<SideSums['partners'][number]>();
  const kinds = numbered<SideSums['kinds'][number]>();
  const parts = all.map((sums) => ({
    sums,
    several: new SeveralLines(sums),
    partners: sums.partners.map((partner) => {
      const place = partners.of(partner.id, () => ({ ...partner }));
      const known = partners.list[place];
      // Months may spell it differently.
      if (known && partner.name > known.name) known.name = partner.name;
      return place;
    }),
    kinds: sums.kinds.map((kind) => kinds.of(Object.values(kind).join(' '), () => kind)),
  }));
  const writer = await SumsWriter.forRows(all.reduce((count, { amount }) => count + amount.values.length, 0));
  const figures = noFigures();
  let name: string | null = null;
  await eachProductOf(
    all,
    (index, place, start, end) => {
      const part = parts[index];
      if (!part) return;
      const { sums } = part;
      name ??= nameAt(sums, place);
      for (let row = start; row < end; row += 1) {
        readRow(sums, row, part.several.placeOf(row), figures);
        writer.add(
          part.partners[sums.partner.values[row] ?? 0] ?? 0,
          part.kinds[sums.kind.values[row] ?? 0] ?? 0,
          valueAt(sums.vat, row),
          figures,
        );
      }
    },
    (key) => {
      writer.endProduct(key, name ?? '');
      name = null;
    },
  );
  return writer.sums(partners.list, kinds.list);
}
