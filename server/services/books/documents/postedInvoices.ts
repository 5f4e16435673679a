import { columnSlices } from '../slices.ts';
import { ensureDocumentSums } from './documentSums.ts';
import { invoiceTables, type InvoiceKind } from './invoiceTables.ts';

/** Which journal entries post which invoices: see `invoiceEntries`. */
export interface PostedInvoices {
  /** The group of entries that posts each invoice, by row id. Where the file doesn't tell, there is none. */
  groups: Record<InvoiceKind, ReadonlyMap<number, number>>;
  /** The group of an entry, by its row id. */
  groupOf: (entry: number) => number;
  /** Whether an entry belongs to some invoice. */
  postsInvoice: (entry: number) => boolean;
}

export async function postedInvoices(importId: number): Promise<PostedInvoices> {
  await ensureDocumentSums(importId);
  const groups = {
    purchase: await groupsIn(importId, invoiceTables.purchase.entries, 'invoice_id'),
    sales: await groupsIn(importId, invoiceTables.sales.entries, 'invoice_id'),
  };
  const joined = await groupsIn(importId, 'entry_groups', 'tranzactie_id');
  const withInvoice = new Set<number>();
  for (const ofKind of Object.values(groups)) for (const group of ofKind.values()) withInvoice.add(group);
  const groupOf = (entry: number) => joined.get(entry) ?? entry;
  return { groups, groupOf, postsInvoice: (entry) => withInvoice.has(groupOf(entry)) };
}

async function groupsIn(importId: number, table: string, document: string): Promise<Map<number, number>> {
  const groups = new Map<number, number>();
  for await (const rows of columnSlices<{ id: number; entries: number }>(importId, ['id', 'entries'], {
    select: `line.${document} AS id, line.entry_group AS entries`,
    from: table,
    key: document,
  })) {
    for (const [place, id] of rows.id.entries()) groups.set(id, rows.entries[place] ?? 0);
  }
  return groups;
}
