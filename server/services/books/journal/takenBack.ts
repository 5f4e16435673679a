import { groupedBy } from '../../../utils/lists.ts';
import { round2 } from '../../../utils/money.ts';

/** Without the amounts that others take back. Of those that are the same the first go; the rest keep their order. */
export function withoutTakenBack<T>(list: readonly T[], amountOf: (item: T) => number): T[] {
  const byAmount = groupedBy(list, (item) => round2(amountOf(item)));
  const gone = new Set<T>();
  for (const [amount, same] of byAmount) {
    for (const item of same.slice(0, byAmount.get(-amount)?.length ?? 0)) gone.add(item);
  }
  return list.filter((item) => !gone.has(item));
}
