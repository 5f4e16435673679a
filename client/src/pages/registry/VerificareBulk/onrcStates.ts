import { registerStateOf, type BulkCheckRow, type RegisterState } from '../../../../../contract/bulkCheck.ts';
import { publicRegistries, RegistryRefusal } from '../../../api/publicRegistries.ts';

/** How many single lookups wait at the same time. */
const atOnce = 6;

/** Asks the public trade register for the states that did not come with the rows; `tell` hears of each code. */
export async function enrichOnrcStates(
  rows: BulkCheckRow[],
  tell: (cui: string, state: RegisterState) => void,
): Promise<void> {
  const firms = rows.filter(({ _invalid }) => !_invalid);
  if (firms.some(({ onrc_stare }) => onrc_stare !== undefined)) return;
  const codes = [...new Set(firms.map(({ cui }) => cui))];
  if (codes.length === 0) return;
  try {
    const { results } = await publicRegistries.verifyCuiBatch(codes);
    for (const entry of results) tell(entry.cui, registerStateOf(entry.found ? entry : null));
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
async function stateOf(cui: string): Promise<RegisterState | null> {
  try {
    return registerStateOf((await publicRegistries.getFirma(cui)).current);
  } catch (failure) {
    return failure instanceof RegistryRefusal && failure.status === 404 ? registerStateOf(null) : null;
  }
}
