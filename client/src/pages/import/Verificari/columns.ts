import { computed } from 'vue';
import { round2 } from '../../../../../contract/money.ts';
import { formatAmountRo, useMedia, type Column } from '../../../ui/index.ts';
import type { TableLine } from './tableLines.ts';

const columns: Column<TableLine>[] = [
  { key: 'status', label: 'Status', width: '7.25rem' },
  { key: 'categorie', label: 'Categorie', width: '8rem' },
  { key: 'regula', label: 'Regulă', width: '13.5rem' },
  { key: 'detalii', label: 'Detalii' },
  amount('asteptat', 'Așteptat', ({ item }) => item?.valoare_asteptata),
  amount('gasit', 'Găsit', ({ item, group }) => (item ? item.valoare_gasita : group.totalGasit)),
  { ...amount('diferenta', 'Diferența', difference), bad: isFault },
  { key: 'referinta', label: 'Ref. Legislativă', width: '7.75rem' },
];

function amount(
  key: string,
  label: string,
  value: (line: TableLine) => number | null | undefined,
): Column<TableLine> {
  return { key, label, value, kind: 'amount', width: '7.25rem' };
}

/** That of e-invoices has a sign, which tells the side with more. */
function difference({ item }: TableLine): number | null {
  return round2(item?.diferenta ?? 0) || null;
}

/** What keeps within a limit differs from it as well. */
function isFault(line: TableLine): boolean {
  return line.group.status !== 'ok' && difference(line) !== null;
}

/** The amounts of a row, for a narrow window: there they stand below its text. */
export function figuresOf(line: TableLine) {
  return columns.flatMap(({ key, label, kind, value, bad }) => {
    const amount = kind === 'amount' ? value?.(line) : null;
    return typeof amount === 'number' ? { key, label, text: formatAmountRo(amount), bad: bad?.(line) } : [];
  });
}

/**
 * Where eight columns would leave no room for the details, category and reference stand below the rule; in
 * a narrow window everything stands in one column.
 */
export function useResultColumns() {
  const isWide = useMedia('(min-width: 102rem)');
  const isNarrow = useMedia('(max-width: 72rem)');
  const hidden = computed(() => (isWide.value ? [] : ['categorie', 'referinta']));
  const shown = computed(() =>
    columns.filter(({ key }) => (isNarrow.value ? key === 'detalii' : !hidden.value.includes(key))),
  );
  return { isWide, isNarrow, columns: shown };
}
