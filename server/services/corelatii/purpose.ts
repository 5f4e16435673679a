import type { Balances } from '../books/index.ts';
import { isNonProfit } from './checks/registry/registeredElsewhere.ts';

/**
 * What a company is there for: charities earn for nobody, and one that is wound up, as its name must say, pays its
 * debts and then the capital back.
 */
export function purposeOf(
  name: string | null,
  capital: Pick<Balances, 'sic' | 'sfc'>,
): 'profit' | 'non-profit' | 'winding up' {
  if (/(?<!\p{L})[iî]n\s+(lichidare|faliment)/iu.test(name ?? '') || (capital.sic > 0 && capital.sfc === 0))
    return 'winding up';
  return isNonProfit(name) && capital.sfc === 0 ? 'non-profit' : 'profit';
}
