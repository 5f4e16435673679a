/*
 * Turns the query of a search into a filter, refusing it with 400 where no year can be read and
 * falling back to defaults for order, direction and limit.
 */
import type { Request } from 'express';
import { SF_ORDER_PUB, type StatementFilter } from '../../services/registries/situatii/search.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { oneOf, wholeNumberOf } from './fields.ts';

/** Which of a year's published statements a search asks for, `most` of them at most. */
export function statementFilterOf({ query }: Pick<Request, 'query'>, most: number): StatementFilter {
  const an = wholeNumberOf(query.an);
  if (!an) throw new Refusal(400, 'Anul (an) este obligatoriu.');
  // With `most` at 200, a limit of 500 becomes 200 and one of 0 becomes 50. Any direction but
  // "asc", in whatever case, sorts descending.
  return {
    an,
    q: textOf(query.q),
    caen: wholeNumberOf(textOf(query.caen).replace(/\D/g, '')),
    judet: textOf(query.judet),
    tip: textOf(query.tip),
    minTurnover: wholeNumberOf(query.min_ca),
    minStaff: wholeNumberOf(query.min_sal),
    minProfit: wholeNumberOf(query.min_profit),
    order: oneOf(query.order, SF_ORDER_PUB) ?? 'cifra_afaceri',
    dir: textOf(query.dir).toUpperCase() === 'ASC' ? 'ASC' : 'DESC',
    limit: Math.min(most, Math.max(1, wholeNumberOf(query.limita) || 50)),
  };
}
