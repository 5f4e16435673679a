import type { CustomerRow, SupplierRow } from '../../../../contract/importViews.ts';
import type { Database } from '../../../config/database.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { byName } from './order.ts';

export function suppliers(db: Database, importId: number): Promise<SupplierRow[]> {
  return partners<SupplierRow>(db, importId, 'suppliers');
}

export function customers(db: Database, importId: number): Promise<CustomerRow[]> {
  return partners<CustomerRow>(db, importId, 'customers');
}

async function partners<T extends SupplierRow | CustomerRow>(
  db: Database,
  importId: number,
  table: 'suppliers' | 'customers',
): Promise<T[]> {
  const rows = await db.all<T>(`SELECT * FROM ${table} WHERE import_id = ? ORDER BY id`, [importId]);
  return withShownTexts(rows, 'name', 'address_city', 'address_region').sort(byName(({ name }) => name));
}
