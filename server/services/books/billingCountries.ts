import { getDatabase } from '../../config/database.ts';

/** Of partners abroad whom an invoice gives an address: the country under the code by which it names them. */
export type BillingCountries = Map<string, string>;

/** Called by the importer: an import from before has none. */
export async function storeBillingCountries(importId: number, countries: BillingCountries): Promise<void> {
  await getDatabase().bulkInsert(
    'billing_countries',
    ['import_id', 'nr', 'partner_id', 'country'],
    [...countries].map(([partner, country], nr) => [importId, nr, partner, country]),
  );
}

export async function billingCountries(importId: number): Promise<BillingCountries> {
  const rows = await getDatabase().all<{ partner: string; country: string }>(
    'SELECT partner_id AS partner, country FROM billing_countries WHERE import_id = ?',
    [importId],
  );
  return new Map(rows.map(({ partner, country }) => [partner, country]));
}
