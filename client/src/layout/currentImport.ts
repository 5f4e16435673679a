import { computed, ref, watch } from 'vue';
import { useRoute } from 'vue-router';
import { apiClient } from '../api/client.ts';
import { useLoad } from '../ui/logic/load.ts';

/** The import that the company bar and the tabs speak of: the one on the page, else the one opened last. */
export function useCurrentImport() {
  const route = useRoute();
  const lastOpened = ref(lastImportId());
  // Pages write the id too, so it is read again with every change of page.
  watch(
    () => route.fullPath,
    () => (lastOpened.value = lastImportId()),
  );

  const id = computed(() => currentImportId(route.path, route.params.id, lastOpened.value));
  const { data, loading, error, load } = useLoad(async (importId: string) => {
    return importId ? (await apiClient.getImport(importId)).data : null;
  });
  watch(id, load, { immediate: true });

  return {
    id,
    loading,
    /** The record stays in view while the next one loads. */
    record: computed(() => (error.value === null && id.value ? (data.value ?? null) : null)),
    /** Makes another import the one opened last. */
    choose(importId: number): void {
      localStorage.setItem('lastImportId', String(importId));
      lastOpened.value = lastImportId();
    },
  };
}

export type CurrentImport = ReturnType<typeof useCurrentImport>;

/** Other pages have an `id` in their address too, but it is no import's. */
export function currentImportId(path: string, routeId: unknown, lastOpened: string): string {
  return path.startsWith('/import/') && typeof routeId === 'string' ? routeId : lastOpened;
}

function lastImportId(): string {
  return localStorage.getItem('lastImportId') ?? '';
}

/** "1/2025 – 3/2025", or nothing for an import without a period. */
export function periodText(perioada: string | null): string {
  return /\d/.test(perioada ?? '') ? (perioada ?? '').replace(' - ', ' – ') : '';
}
