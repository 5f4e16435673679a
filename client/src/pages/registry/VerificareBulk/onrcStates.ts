import type { BulkCheckRow, BulkTradeRegister } from '../../../../../contract/bulkCheck.ts';
import { onrcStateText } from '../../../../../contract/tradeRegister.ts';
import { publicRegistries, RegistryRefusal } from '../../../api/publicRegistries.ts';

type StateFields = Pick<
  BulkTradeRegister,
  'onrc_stare' | 'onrc_stare_cod' | 'onrc_is_active' | 'onrc_has_negative'
>;

/** How many single lookups wait at the same time. */
const atOnce = 6;

/** Asks the public trade register for the states that did not come with the rows; `tell` hears of each code. */
export async function enrichOnrcStates(
  rows: BulkCheckRow[],
  tell: (cui: string, state: StateFields) => void,
): Promise<void> {
  const firms = rows.filter(({ _invalid }) => !_invalid);
  if (firms.some(({ onrc_stare }) => onrc_stare !== undefined)) return;
  const codes = [...new Set(firms.map(({ cui }) => cui))];
  if (codes.length === 0) return;
  try {
    const { results } = await publicRegistries.verifyCuiBatch(codes);
    for (const entry of results) {
      tell(entry.cui, {
        onrc_stare: entry.found ? onrcStateText(entry.stari) : null,
        onrc_stare_cod: entry.stare_cod,
        onrc_is_active: entry.is_active,
        onrc_has_negative: entry.has_negative_status,
      });
    }
  } catch {
    const cursor = codes.values();
    await Promise.all(
      Array.from({ length: atOnce }, async () => {
        for (const cui of cursor) {
          const state = await stateOf(cui);
          if (state) tell(cui, state);
        }
      }),
    );
  }
}

/** Null when nobody answers: the row stays as it is. */
async function stateOf(cui: string): Promise<StateFields | null> {
  const unknown = { onrc_stare: null, onrc_stare_cod: null, onrc_is_active: false, onrc_has_negative: false };
  try {
    const { current } = await publicRegistries.getFirma(cui);
    if (!current) return unknown;
    return {
      onrc_stare: onrcStateText(current.stari),
      onrc_stare_cod: current.stare_cod,
      onrc_is_active: current.is_active,
      onrc_has_negative: current.is_negative,
    };
  } catch (failure) {
    return failure instanceof RegistryRefusal && failure.status === 404 ? unknown : null;
  }
}
