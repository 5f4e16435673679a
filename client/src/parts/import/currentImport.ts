import { computed, watch } from 'vue';
import { useRoute } from 'vue-router';
import { partName, type FilePart } from '../../../../contract/fileContents.ts';
import { wasCutOff, type ImportRow } from '../../../../contract/imports.ts';
import { goneImports, isGone, readImportRecord } from '../../api/importRecord.ts';
import { authStore } from '../../stores/auth.ts';
import { keepLastImport, lastImportId, readLastImport } from '../../stores/lastImport.ts';
import { formatDateTimeRo } from '../../ui/logic/format.ts';
import { useLoad } from '../../ui/logic/load.ts';
import { followWork, isUnderWay } from './underWay.ts';

/** The import that the company bar and the tabs speak of: the one on the page, else the one opened last. */
export function useCurrentImport() {
  const route = useRoute();
  const auth = authStore();
  watch(() => route.fullPath, readLastImport, { immediate: true });

  const id = computed(() =>
    auth.isAdmin ? '' : currentImportId(route.path, route.params.id, lastImportId.value),
  );
  // The id is no parameter: the frame would go blank at each change of company.
  const state = useLoad(() => readImport(id.value));
  const { data, loading, error, load } = state;
  watch(id, () => load(), { immediate: true });
  const isGoneNow = computed(() => goneImports.has(id.value));
  followWork(state, (record) => record !== null && isUnderWay(record) && !isGoneNow.value);

  return {
    id,
    loading,
    /** The record stays in view while the next one loads. */
    record: computed(() =>
      error.value === null && id.value && !isGoneNow.value ? (data.value ?? null) : null,
    ),
    /** Why no page of it has anything to show. */
    absence: computed((): Absence | null => {
      const { value: last } = data;
      const record = last && String(last.id) === id.value ? last : null;
      if (isGoneNow.value) return record && isUnderWay(record) ? 'failed' : 'gone';
      return record && wasCutOff(record) ? 'cut off' : null;
    }),
  };
}

/** Deleted or replaced; given up before its end; or left without its rows by a stop of the server. */
export type Absence = 'gone' | 'failed' | 'cut off';

export type CurrentImport = ReturnType<typeof useCurrentImport>;

async function readImport(id: string): Promise<ImportRow | null> {
  if (!id) return null;
  try {
    return await readImportRecord(id);
  } catch (failure) {
    // Deleted, or opened by somebody else in this browser: nothing to come back to.
    if (isGone(failure) && id === lastImportId.value) keepLastImport(null);
    throw failure;
  }
}

/** Other pages have an `id` in their address too, but it is no import's. */
export function currentImportId(path: string, routeId: unknown, lastOpened: string): string {
  return path.startsWith('/import/') && typeof routeId === 'string' ? routeId : lastOpened;
}

/** "1/2025 – 3/2025", one month once, or nothing for an import without a period. */
export function periodText(perioada: string | null): string {
  return /\d/.test(perioada ?? '') ? [...new Set(perioada?.split(' - '))].join(' – ') : '';
}

/** The same of a file, with what it holds where that is not all of its books: "12/2025 · Active". */
export function filePeriod(file: FilePart & Pick<ImportRow, 'perioada'>): string {
  return [periodText(file.perioada), partName(file)].filter(Boolean).join(' · ');
}

/** Whose file it is, of which period, and when it came. */
export function aboutImport(file: ImportRow): string {
  const { cui, data_import } = file;
  return [cui && `CUI ${cui}`, filePeriod(file), formatDateTimeRo(data_import)].filter(Boolean).join(' · ');
}
