/*
 * Reads a whole partner table in slices, sorts it by name in memory and yields it again in parts.
 * Nothing comes out before the last row has been read, because any row might belong at the front.
 */
import type { CustomerRow, SupplierRow } from '../../../../contract/importViews.ts';
import { sortKey } from '../../../utils/alphabet.ts';
import { compareTexts, sortedInTurns } from '../../../utils/longLists.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { slices } from '../slices.ts';
import { inParts } from './slices.ts';

/** By name, in slices: a shop may have tens of thousands of customers. */
export const suppliers = (importId: number) => partners<SupplierRow>(importId, 'suppliers');
export const customers = (importId: number) => partners<CustomerRow>(importId, 'customers');

async function* partners<Row extends SupplierRow | CustomerRow>(
  importId: number,
  table: 'suppliers' | 'customers',
): AsyncGenerator<Row[]> {
  const all: { row: Row; key: string }[] = [];
  for await (const rows of slices<Row>(importId, { select: '*', from: table, length: 5000 })) {
    for (const row of withShownTexts(rows, 'name', 'address_city', 'address_region')) {
      // The key is made once per row, from the name as shown, so comparisons during the sort need
      // not work it out again.
      all.push({ row, key: sortKey(row.name) });
    }
  }
  const inOrder = await sortedInTurns(all, (one, other) => compareTexts(one.key, other.key));
  yield* inParts(inOrder.map(({ row }) => row));
}
