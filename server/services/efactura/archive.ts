/*
 * Answers questions about a user's archived e-invoices and the companies they are fetched for: a
 * filtered page of invoices, totals by direction, invoices that still lack their file, and the
 * state of each company. The queries only select, and each is bound to the user's id. The state of
 * a running synchronisation is not stored with the companies but asked for whenever they are
 * listed.
 */
import type { Direction, EfacturaRow, EfacturaStatus, SyncedFirm } from '../../../contract/efactura.ts';
import { cuiCanonic, firmCode } from '../../../contract/companyCodes.ts';
import { pageWanted, readPage } from '../../base/paging.ts';
import { containsText } from '../../base/textSearch.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { placeholders } from '../../utils/lists.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';
import { textOf } from '../../utils/records.ts';
import { isSyncing } from './synchronisation.ts';

/** What the pages show of the archive and of the companies that fill it. */

export async function listInvoices(userId: number, query: Record<string, unknown>) {
  const conditions = ['user_id = ?'];
  const values: Value[] = [userId];
  // Adds a condition together with its values, so that the question marks and the values stay in
  // the same order. The condition becomes part of the SQL text, so whatever the user typed belongs
  // in the values.
  const demand = (condition: string, ...of: Value[]) => {
    conditions.push(condition);
    values.push(...of);
  };
  const search = textOf(query.search);
  if (textOf(query.cif)) demand('cif = ?', cuiCanonic(textOf(query.cif)));
  if (textOf(query.directie)) demand('directie = ?', textOf(query.directie));
  if (search) {
    const found = ['invoice_number', 'partner_name', 'partner_cif'].map((column) =>
      // Wildcards of LIKE are taken as such.
      /[%_]/.test(search)
        ? { condition: `${column} LIKE ?`, values: [`%${search}%`] }
        : containsText(column, search),
    );
    // The brackets matter: AND binds tighter than OR, so without them a match in the second or
    // third column would bring in rows of other users.
    demand(
      `(${found.map(({ condition }) => condition).join(' OR ')})`,
      ...found.flatMap((column) => column.values),
    );
  }
  const wanted = pageWanted(query.page, query.limit, { usual: 50, least: 1, most: 200 });
  // The id settles the order of messages with the same time; otherwise a row could show up on two
  // pages or on none.
  const { total, page, limit, rows } = await readPage<EfacturaRow>(wanted, {
    columns: `id, cif, anaf_id, directie, data_mesaj, invoice_number, issue_date, partner_cif, partner_name,
      currency, total_fara_tva, total_tva, total, detalii`,
    from: `efactura_invoices WHERE ${conditions.join(' AND ')}`,
    values,
    order: 'data_mesaj DESC, id DESC',
  });
  return { total, page, limit, rows };
}

export async function syncedFirms(userId: number): Promise<SyncedFirm[]> {
  // The left join keeps companies without a signature, whose label is then null.
  const firms = await getDatabase().all<Omit<SyncedFirm, 'syncing'>>(
    `SELECT firm.id, firm.cif, firm.denumire, firm.enabled, firm.cont_id, firm.last_sync_at, firm.last_sync_error,
       signature.label AS cont_label
     FROM efactura_firms firm LEFT JOIN efactura_conturi signature ON signature.id = firm.cont_id
     WHERE firm.user_id = ? ORDER BY firm.id`,
    [userId],
  );
  return withShownTexts(firms, 'denumire').map((firm) => ({ ...firm, syncing: isSyncing(userId, firm) }));
}

/** What would go on without the company's books: its archived e-invoices, and whether new ones are fetched. */
export async function archiveOfFirm(userId: number, cui: string) {
  const code = firmCode(cui);
  // Both sides are brought to the same form, since the stored code may be written differently from
  // the one given.
  const firms = (await syncedFirms(userId)).filter(({ cif }) => firmCode(cif) === code);
  // Older versions archived under other forms of the code.
  const codes = [code, ...firms.map(({ cif }) => cif)];
  // A code may stand in the list twice, but IN still counts a row once. Only invoices sent and
  // received count, not errors or other messages.
  const counted = await getDatabase().get<{ total: number }>(
    `SELECT COUNT(*) AS total FROM efactura_invoices
     WHERE user_id = ? AND cif IN (${placeholders(codes)}) AND directie IN ('emisa', 'primita')`,
    [userId, ...codes],
  );
  return {
    eInvoices: Number(counted?.total ?? 0),
    synchronised: firms.some(({ enabled }) => enabled),
  };
}

export async function countMessages(userId: number): Promise<EfacturaStatus['counts']> {
  const kinds = await getDatabase().all<{ directie: Direction; total: number }>(
    'SELECT directie, COUNT(*) AS total FROM efactura_invoices WHERE user_id = ? GROUP BY directie',
    [userId],
  );
  // A direction without rows has no group in the answer and counts as 0.
  const of = (directie: Direction) => Number(kinds.find((kind) => kind.directie === directie)?.total ?? 0);
  // The total also includes rows of direction 'mesaj', which have no figure of their own: 5
  // received, 2 sent, 1 error and 1 such message make 9.
  return {
    total: kinds.reduce((sum, { total }) => sum + Number(total), 0),
    primite: of('primita'),
    emise: of('emisa'),
    erori: of('eroare'),
  };
}

/** Invoices that stand in the archive without their file. */
export async function unfetchedInvoices(userId: number): Promise<EfacturaStatus['nedescarcate']> {
  // A row that has either an invoice number or a file is left out. At most the 50 newest are
  // returned, so the length of the list is not their full number.
  return getDatabase().all(
    `SELECT id, cif, anaf_id, directie, data_mesaj, partner_cif FROM efactura_invoices
     WHERE user_id = ? AND directie IN ('primita', 'emisa') AND invoice_number IS NULL AND file_path IS NULL
     ORDER BY data_mesaj DESC, id DESC LIMIT 50`,
    [userId],
  );
}
