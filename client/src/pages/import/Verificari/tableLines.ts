import type { ResultSubject } from '../../../../../contract/results.ts';
import type { CheckRow } from './details.ts';
import type { CheckGroup } from './results.ts';

/** One row of the table: a single result, the head of several, or one of them. */
export interface TableLine {
  key: string;
  kind: 'single' | 'group' | 'child';
  group: CheckGroup;
  /** None for a head. */
  item: CheckRow | null;
  drawers: Drawer[];
  door?: Door;
}

/** A button to what a result speaks of: an account's ledger, a place in the page of the documents, an e-invoice. */
export interface Door {
  icon: string;
  label: string;
  account?: string;
  query?: Record<string, string | number>;
  eInvoice?: number;
}

/** Something that opens below a row. */
export interface Drawer {
  key: string;
  kind: 'details' | 'fragment' | 'transaction' | 'purchase' | 'sales';
  label: string;
  /** The HTML to show, the code of the transaction or invoice, the id of the result. */
  content: string;
}

/**
 * The rows of some groups. The items of a group stand below its head while it is open; what they all
 * repeat opens once, with the head.
 */
export function tableLines(
  groups: readonly CheckGroup[],
  open: ReadonlySet<string>,
  hasFile: boolean,
): TableLine[] {
  return groups.flatMap((group): TableLine[] => {
    const { key, items, commonMore } = group;
    const [first] = items;
    if (items.length === 1 && first) {
      return [{ key, kind: 'single', group, item: first, ...behind(first, first.more, hasFile) }];
    }
    const common: Drawer = { key, kind: 'details', label: '', content: commonMore };
    const head: TableLine = { key, kind: 'group', group, item: null, drawers: commonMore ? [common] : [] };
    if (!open.has(key)) return [head];
    const children = items.map((item): TableLine => {
      const more = commonMore ? '' : item.more;
      return { key: `item ${item.id}`, kind: 'child', group, item, ...behind(item, more, hasFile) };
    });
    return [head, ...children];
  });
}

function behind(item: CheckRow, more: string, hasFile: boolean): Pick<TableLine, 'drawers' | 'door'> {
  const { id, subject } = item;
  const drawers: Drawer[] = [];
  const add = (kind: Drawer['kind'], label: string, content: string) =>
    drawers.push({ key: `${kind} ${id}`, kind, label, content });

  if (more !== '') add('details', item.moreLabel, more);
  if (subject?.kind === 'transaction') add(subject.kind, 'Nota contabilă', subject.code);
  if (subject?.kind === 'purchase' || subject?.kind === 'sales') add(subject.kind, 'Factura', subject.code);
  const isInFile =
    hasFile &&
    item.status !== 'ok' &&
    subject?.kind !== 'eInvoice' &&
    (subject !== null || namesSomething(item));
  if (item.xml_snippet !== null || isInFile) add('fragment', 'Fragment XML', String(id));
  return { drawers, door: subject ? doorTo(subject) : undefined };
}

function doorTo({ kind, code, id }: ResultSubject): Door | undefined {
  switch (kind) {
    case 'account':
      return { icon: '📒', label: 'Fișa contului', account: code };
    case 'payment':
      return { icon: '💳', label: 'Plata', query: { plata: id ?? code } };
    case 'supplier':
      return { icon: '🏢', label: 'Furnizorul', query: { furnizor: code } };
    case 'customer':
      return { icon: '🏢', label: 'Facturile clientului', query: { client: code } };
    case 'eInvoice':
      return { icon: '🧾', label: 'Factura din SPV', eInvoice: id };
  }
}

/** Sums and counts stand nowhere in the audit file; an account, a company or a document does. */
function namesSomething({ regula, lead }: CheckRow): boolean {
  return /cont \d{3}|CUI\W*\d{5}|(?<!e-)factur[aă] \S|tranzacți[ea] \S|TaxCode=/i.test(`${regula} ${lead}`);
}
