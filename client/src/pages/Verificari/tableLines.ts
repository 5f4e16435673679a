import type { CheckGroup, CheckRow } from './results.ts';

/** One row of the table: a single result, the head of several, or one of them. */
export interface TableLine {
  key: string;
  kind: 'single' | 'group' | 'child';
  group: CheckGroup;
  /** None for a head. */
  item: CheckRow | null;
  drawers: Drawer[];
}

/** Something that opens below a row. */
export interface Drawer {
  key: string;
  kind: 'details' | 'account' | 'transaction' | 'fragment';
  label: string;
  /** HTML to show, or the code of what is to be asked for. */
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
      return [{ key, kind: 'single', group, item: first, drawers: drawersOf(first, first.more, hasFile) }];
    }
    const common: Drawer = { key, kind: 'details', label: '', content: commonMore };
    const head: TableLine = { key, kind: 'group', group, item: null, drawers: commonMore ? [common] : [] };
    if (!open.has(key)) return [head];
    const children = items.map((item): TableLine => {
      const drawers = drawersOf(item, commonMore ? '' : item.more, hasFile);
      return { key: `item ${item.id}`, kind: 'child', group, item, drawers };
    });
    return [head, ...children];
  });
}

function drawersOf(item: CheckRow, more: string, hasFile: boolean): Drawer[] {
  const { account, transaction } = namedIn(item);
  const isInFile = item.xml_snippet !== null || (hasFile && item.status !== 'ok' && namesSomething(item));
  const drawers: (Omit<Drawer, 'key'> | false)[] = [
    more !== '' && { kind: 'details', label: item.moreLabel, content: more },
    transaction !== undefined && { kind: 'transaction', label: 'Nota contabilă', content: transaction },
    account !== undefined && { kind: 'account', label: 'Fișa contului', content: account },
    isInFile && { kind: 'fragment', label: 'Fragment XML', content: String(item.id) },
  ];
  return drawers.flatMap((drawer) => (drawer ? [{ ...drawer, key: `${drawer.kind} ${item.id}` }] : []));
}

/** Sums and counts stand nowhere in the audit file; an account, a company or a document does. */
function namesSomething({ regula, lead }: CheckRow): boolean {
  return /cont \d{3}|CUI\W*\d{5}|factur[aă] \S|tranzacți[ea] \S|TaxCode=/i.test(`${regula} ${lead}`);
}

/** The account or the journal entry that a result speaks of, as the checks write them. */
export function namedIn({ regula, lead }: Pick<CheckRow, 'regula' | 'lead'>) {
  const entry = /factur/i.test(regula) ? null : /: (.+)\/\d{4}-\d\d-\d\d$/.exec(regula);
  return {
    account: /^Cont(?:ul)? (\d[\w.]*\w)/.exec(lead)?.[1],
    transaction: (entry ?? /tranzacția (\S+)$/.exec(regula))?.[1],
  };
}
