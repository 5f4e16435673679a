/*
 * Describes the columns of the results table and chooses which of them show at the window's width.
 * The value functions read a line's own result; for a group head, which has none, the found amount
 * comes from the group's total.
 */
import { computed, onScopeDispose, ref } from 'vue';
import { round2 } from '../../../../contract/money.ts';
import type { Column } from '../../ui/index.ts';
import type { TableLine } from './tableLines.ts';

const columns: Column<TableLine>[] = [
  { key: 'status', label: 'Status', width: '7.75rem' },
  { key: 'categorie', label: 'Categorie', width: '8rem' },
  { key: 'regula', label: 'Regulă', width: '12rem' },
  { key: 'detalii', label: 'Detalii' },
  amount('asteptat', 'Așteptat', ({ item }) => item?.valoare_asteptata),
  amount('gasit', 'Găsit', ({ item, group }) => (item ? item.valoare_gasita : group.totalGasit)),
  { ...amount('diferenta', 'Diferența', difference), bad: (line) => difference(line) !== null },
  { key: 'referinta', label: 'Ref. Legislativă', width: '7.75rem' },
];

function amount(
  key: string,
  label: string,
  value: (line: TableLine) => number | null | undefined,
): Column<TableLine> {
  return { key, label, value, kind: 'amount', width: '6.25rem' };
}

/** Only a difference above 0 is one. */
function difference({ item }: TableLine): number | null {
  // Rounding comes before the comparison, so an amount that rounds to 0 is no difference. A head
  // has no item and ends as null too.
  const rounded = round2(item?.diferenta ?? 0);
  return rounded > 0 ? rounded : null;
}

/** Where eight columns would leave no room for the details, category and reference stand below the rule. */
export function useResultColumns() {
  const wide = window.matchMedia('(min-width: 88rem)');
  const isWide = ref(wide.matches);
  const follow = () => (isWide.value = wide.matches);
  wide.addEventListener('change', follow);
  // Needs an active effect scope, such as a component's setup; without the removal the listener
  // would outlive it.
  onScopeDispose(() => wide.removeEventListener('change', follow));
  const shown = computed(() =>
    isWide.value ? columns : columns.filter(({ key }) => key !== 'categorie' && key !== 'referinta'),
  );
  return { isWide, columns: shown };
}
