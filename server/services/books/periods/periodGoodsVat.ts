import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { groupedBy, placeholders, slicesOf } from '../../../utils/lists.ts';
import { prefixCondition } from '../accountCodes.ts';
import { ensureJournalTotals } from '../journal/journalTotals.ts';

/** The files of a period. */
interface Files {
  imports: readonly { id: number }[];
}

/** Of each of these periods, the accounts of 4428 that its entries use for goods alone. */
export async function goodsVatOf(periods: readonly Files[]): Promise<(period: Files) => ReadonlySet<string>> {
  const importIds = periods.flatMap(({ imports }) => imports.map(({ id }) => id));
  await ensureJournalTotals(...importIds);
  const uses: { import_id: number; account_id: string; tva_marfuri: number | null }[] = [];
  for (const ids of slicesOf(importIds, 10)) {
    const rows = await getDatabase().all<(typeof uses)[number]>(
      `SELECT import_id, account_id, tva_marfuri FROM rulaje
       WHERE import_id IN (${placeholders(ids)}) AND ${prefixCondition('account_id', ['4428'])}`,
      ids,
    );
    // A file may have more of these accounts than a call takes values.
    for (const row of rows) uses.push(row);
    await turnOfEventLoop();
  }
  const byImport = groupedBy(uses, ({ import_id }) => import_id);
  return ({ imports }) => {
    const own = imports.flatMap(({ id }) => byImport.get(id) ?? []);
    const others = new Set(own.flatMap((use) => (use.tva_marfuri === 1 ? [] : use.account_id)));
    return new Set(own.flatMap(({ account_id }) => (others.has(account_id) ? [] : account_id)));
  };
}
