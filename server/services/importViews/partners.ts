/*
 * Reads the suppliers or the customers of an import and returns them sorted by name.
 */
import type { CustomerRow, SupplierRow } from '../../../contract/importViews.ts';
import type { Database } from '../../config/database.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';
import { byName } from './order.ts';

export async function suppliers(db: Database, importId: number): Promise<SupplierRow[]> {
  return ordered(await db.all<SupplierRow>('SELECT * FROM suppliers WHERE import_id = ?', [importId]));
}

export async function customers(db: Database, importId: number): Promise<CustomerRow[]> {
  return ordered(await db.all<CustomerRow>('SELECT * FROM customers WHERE import_id = ?', [importId]));
}

/**
 * The texts are made ready before sorting, so names are compared in the form withShownTexts gives
 * them. Partners of the same name go by id, which keeps their order the same on every call.
 */
function ordered<T extends SupplierRow | CustomerRow>(partners: T[]): T[] {
  return withShownTexts(partners, 'name', 'address_city', 'address_region').sort(
    (a, b) => byName<T>((partner) => partner.name)(a, b) || a.id - b.id,
  );
}
