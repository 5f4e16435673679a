import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { getDatabase } from '../../../config/database.ts';
import { placeholders } from '../../../utils/lists.ts';
import { containing } from './search.ts';

type PartnerCode = 'supplier_id' | 'customer_id';

export type NamesOf = ReturnType<typeof partnerNames>;

/**
 * Finds the names of partners by their codes. Lists ask for all whom a slice names, and for each once: a partner may have
 * thousands of records, which a subquery would read again for each row.
 */
export function partnerNames(importId: number, code: PartnerCode) {
  const known = new Map<string | null, string | null>([[null, null]]);
  return async (codes: readonly (string | null)[]): Promise<(string | null)[]> => {
    const unknown = [...new Set(codes)].filter((one) => !known.has(one));
    for (const one of unknown) known.set(one, null);
    if (unknown.length > 0) {
      const rows = await getDatabase().all<{ code: string; name: string }>(
        `SELECT partner.${code} AS code, partner.name ${named(code, `AND ${code} IN (${placeholders(unknown)})`)}`,
        [importId, ...unknown],
      );
      for (const { code, name } of rows) known.set(code, decodeXmlReferences(name));
    }
    return codes.map((one) => known.get(one) ?? null);
  };
}

/** The codes of those whose name contains the text, as a subquery. */
export function partnersNamed(importId: number, code: PartnerCode, text: string) {
  const { condition, values } = containing(text, { texts: ['partner.name'], codes: [] });
  return {
    codes: `(SELECT partner.${code} ${named(code)} WHERE ${condition})`,
    values: [importId, ...values],
  };
}

/** A partner has a record per partner account: the first one with a name counts. */
function named(code: PartnerCode, among = ''): string {
  const table = code === 'supplier_id' ? 'suppliers' : 'customers';
  return `FROM (
      SELECT MIN(id) AS id FROM ${table} WHERE import_id = ? AND name <> '' ${among} GROUP BY ${code}
    ) first_named JOIN ${table} partner ON partner.id = first_named.id`;
}
