import { computed, onScopeDispose, ref } from 'vue';
import { round2 } from '../../../../contract/money.ts';
import type { Column } from '../../ui/index.ts';
import type { TableLine } from './tableLines.ts';

const columns: Column<TableLine>[] = [
  { key: 'status', label: 'Status', width: '7.75rem' },
  { key: 'categorie', label: 'Categorie', width: '8.25rem' },
  { key: 'regula', label: 'Regulă', width: '13rem' },
  { key: 'detalii', label: 'Detalii' },
  amount('asteptat', 'Așteptat', ({ item }) => item?.valoare_asteptata),
  amount('gasit', 'Găsit', ({ item, group }) => (item ? item.valoare_gasita : group.totalGasit)),
  { ...amount('diferenta', 'Diferența', difference), bad: (line) => difference(line) !== null },
  { key: 'referinta', label: 'Ref. Legislativă', width: '8rem' },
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
  const rounded = round2(item?.diferenta ?? 0);
  return rounded > 0 ? rounded : null;
}

/** On a phone the rule stands beside the status, in sight at once; its category is told below it. */
export function useResultColumns() {
  const phone = window.matchMedia('(max-width: 40rem)');
  const isPhone = ref(phone.matches);
  const follow = () => (isPhone.value = phone.matches);
  phone.addEventListener('change', follow);
  onScopeDispose(() => phone.removeEventListener('change', follow));
  const shown = computed(() => (isPhone.value ? columns.filter(({ key }) => key !== 'categorie') : columns));
  return { isPhone, columns: shown };
}
