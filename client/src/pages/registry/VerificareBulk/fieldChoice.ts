/*
 * Keeps the user's choice of result fields and groups the field catalogue for display. Stored
 * values are read once per call of useFieldChoice and laid over the catalogue's defaults; choose
 * then updates the state and writes the whole choice back.
 */
import { computed, ref } from 'vue';
import { bulkFieldCatalogue, FINANCIAL_KEYS, type BulkField } from '../../../../../contract/bulkCheck.ts';

const place = 'verificareBulkFields';

export const fieldGroups = [
  { key: 'baza', label: 'Date de bază' },
  { key: 'anaf', label: 'ANAF suplimentar' },
  { key: 'onrc', label: 'ONRC suplimentar' },
  { key: 'fin', label: 'Indicatori financiari (necesită bilanț)' },
].map((group) => ({ ...group, fields: bulkFieldCatalogue.filter((field) => field.group === group.key) }));

/** Which fields the user wants to see; this browser remembers them. */
export function useFieldChoice() {
  const stored = readStored();
  const choice = ref(
    Object.fromEntries(
      bulkFieldCatalogue.map(({ key, usual }) => {
        // Only a stored boolean counts, so a field new to the catalogue starts with its default,
        // and stored keys that the catalogue lacks are dropped.
        const before = stored[key];
        return [key, typeof before === 'boolean' ? before : usual];
      }),
    ) as Record<BulkField, boolean>,
  );
  // Follows the catalogue's order, not the order of choosing.
  const chosen = computed(() =>
    bulkFieldCatalogue.filter(({ key }) => choice.value[key]).map(({ key }) => key),
  );

  function choose(field: BulkField, wanted: boolean) {
    choice.value[field] = wanted;
    try {
      localStorage.setItem(place, JSON.stringify(choice.value));
    } catch {
      // A full or closed storage only forgets the choice.
    }
  }

  return {
    choice,
    chosen,
    choose,
    hasFinancials: computed(() => chosen.value.some((key) => FINANCIAL_KEYS.includes(key))),
  };
}

function readStored(): Record<string, unknown> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(place) ?? '{}');
    // Valid JSON may still be null or a number, on which looking up a field would fail or mean
    // nothing.
    return typeof stored === 'object' && stored !== null ? { ...stored } : {};
  } catch {
    return {};
  }
}
