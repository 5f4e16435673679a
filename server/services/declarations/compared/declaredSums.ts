import type { OperationRow } from '../uploaded/declarationParser.ts';

export type ComparedOperation = Pick<
  OperationRow,
  'tip' | 'tip_partener' | 'cota' | 'cui_partener' | 'baza' | 'tva'
>;

interface Declared {
  /** How many operations there are. */
  count: number;
  baza: number;
  tva: number;
}

/** What a declaration's operations of some types come to at some rates: none of them is kept, a file may have a million. */
export function declaredSums(tips: readonly string[], rates: readonly number[]) {
  const sums = new Map(
    tips.map((tip) => [tip, new Map(rates.map((rate) => [rate, { count: 0, baza: 0, tva: 0 }]))]),
  );
  return {
    add({ tip, cota, baza, tva }: ComparedOperation): void {
      const sum = sums.get(tip)?.get(Math.round(cota));
      if (!sum) return;
      sum.count += 1;
      sum.baza += baza;
      sum.tva += tva;
    },
    of(wanted: readonly string[], rate: number): Declared {
      const total = { count: 0, baza: 0, tva: 0 };
      for (const tip of wanted) {
        const { count = 0, baza = 0, tva = 0 } = sums.get(tip)?.get(rate) ?? {};
        total.count += count;
        total.baza += baza;
        total.tva += tva;
      }
      return total;
    },
  };
}
