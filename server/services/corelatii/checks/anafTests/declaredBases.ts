import { isPassing, messageOf } from '../../../../utils/errors.ts';
import type { Run } from '../shared.ts';

/** The bases that payments declare for withheld taxes: by tax code, then by account, the smallest first. */
export type DeclaredBases = Map<string, Map<string, DeclaredBase[]>>;

interface DeclaredBase {
  amount: number;
  /** Where it came among the others as they were read. */
  place: number;
}

/** A database of an older version may lack the column: then no base counts as declared. */
export async function readDeclaredBases({ books }: Run): Promise<DeclaredBases> {
  const bases: DeclaredBases = new Map();
  try {
    for await (const lines of books.slices<PaymentLine>({
      select: 'account_id, tax_code, tax_base',
      from: 'payment_lines',
      where: 'tax_base > 0',
    })) {
      for (const { account_id, tax_code, tax_base } of lines) {
        const ofCode = bases.get(tax_code) ?? new Map<string, DeclaredBase[]>();
        const ofAccount = ofCode.get(account_id) ?? [];
        ofAccount.push({ amount: tax_base, place: ofAccount.length });
        bases.set(tax_code, ofCode.set(account_id, ofAccount));
      }
    }
  } catch (error) {
    if (isPassing(error)) throw error;
    console.error('[Teste ANAF] Bazele declarate pe plăți nu au putut fi citite:', messageOf(error));
    return new Map();
  }
  for (const ofCode of bases.values()) {
    for (const [account, ofAccount] of ofCode) ofCode.set(account, inOrder(ofAccount));
  }
  return bases;
}

interface PaymentLine {
  account_id: string;
  tax_code: string;
  tax_base: number;
}

/** Equal amounts are one base, the one read first. */
function inOrder(bases: DeclaredBase[]): DeclaredBase[] {
  return bases
    .sort((a, b) => a.amount - b.amount || a.place - b.place)
    .filter(({ amount }, i) => amount !== bases[i - 1]?.amount);
}

/** The base whose tax comes nearest to the given one; of two that are as near, the one read first. */
export function nearestBase(bases: DeclaredBase[], tax: number, percentage: number): number | undefined {
  const taxOn = ({ amount }: DeclaredBase) => (amount * percentage) / 100;
  let [low, high] = [0, bases.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    const base = bases[middle];
    if (base && taxOn(base) < tax) low = middle + 1;
    else high = middle;
  }
  const [below, above] = [bases[low - 1], bases[low]];
  if (!below || !above) return (below ?? above)?.amount;
  const [missing, surplus] = [tax - taxOn(below), taxOn(above) - tax];
  const fitsBelow = missing === surplus ? below.place < above.place : missing < surplus;
  return fitsBelow ? below.amount : above.amount;
}
