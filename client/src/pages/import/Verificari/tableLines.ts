import { subjectOf, type ResultSubject } from '../../../../../contract/resultSubject.ts';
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
  /** The account that the result speaks of. */
  account?: string;
}

/** Something that opens below a row. */
export interface Drawer {
  key: string;
  kind: 'details' | 'fragment' | Exclude<ResultSubject['kind'], 'account'>;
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

function behind(item: CheckRow, more: string, hasFile: boolean): Pick<TableLine, 'drawers' | 'account'> {
  const subject = subjectOf(item);
  const isInFile = item.xml_snippet !== null || (hasFile && item.status !== 'ok' && namesSomething(item));
  const drawers: (Omit<Drawer, 'key'> | false)[] = [
    more !== '' && { kind: 'details', label: item.moreLabel, content: more },
    subject !== null &&
      subject.kind !== 'account' && {
        kind: subject.kind,
        label: subject.kind === 'transaction' ? 'Nota contabilă' : 'Factura',
        content: subject.code,
      },
    isInFile && { kind: 'fragment', label: 'Fragment XML', content: String(item.id) },
  ];
  return {
    drawers: drawers.flatMap((drawer) => (drawer ? [{ ...drawer, key: `${drawer.kind} ${item.id}` }] : [])),
    account: subject?.kind === 'account' ? subject.code : undefined,
  };
}

/** Sums and counts stand nowhere in the audit file; an account, a company or a document does. */
function namesSomething({ regula, lead }: CheckRow): boolean {
  return /cont \d{3}|CUI\W*\d{5}|factur[aă] \S|tranzacți[ea] \S|TaxCode=/i.test(`${regula} ${lead}`);
}
