import type { CustomerRow, SupplierRow } from '../../../../contract/importViews.ts';
import { getDatabase } from '../../../config/database.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { byName } from './order.ts';

export function suppliers(importId: number): Promise<SupplierRow[]> {
  return partners<SupplierRow>(importId, 'suppliers');
}

export function customers(importId: number): Promise<CustomerRow[]> {
  return partners<CustomerRow>(importId, 'customers');
}

async function partners<T extends SupplierRow | CustomerRow>(
  importId: number,
  table: 'suppliers' | 'customers',
): Promise<T[]> {
  const rows = await getDatabase().all<T>(`SELECT * FROM ${table} WHERE import_id = ? ORDER BY id`, [
    importId,
  ]);
  return withShownTexts(rows, 'name', 'address_city', 'address_region').sort(byName(({ name }) => name));
}
