import type { CustomerRow, SupplierRow } from '../../../../contract/importViews.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { slices } from '../slices.ts';
import { sortedByName } from './order.ts';
import { inParts } from './slices.ts';

/** By name, in slices: a shop may have tens of thousands of customers. */
export const suppliers = (importId: number) => partners<SupplierRow>(importId, 'suppliers');
export const customers = (importId: number) => partners<CustomerRow>(importId, 'customers');

async function* partners<Row extends SupplierRow | CustomerRow>(
  importId: number,
  table: 'suppliers' | 'customers',
): AsyncGenerator<Row[]> {
  const all: Row[] = [];
  for await (const rows of slices<Row>(importId, { select: '*', from: table, length: 5000 })) {
    all.push(...withShownTexts(rows, 'name', 'address_city', 'address_region'));
  }
  yield* inParts(sortedByName(all, ({ name }) => name));
}
