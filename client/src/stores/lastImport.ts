import { readonly, ref } from 'vue';

const key = 'lastImportId';
const id = ref('');

/** The import opened last in this browser; empty before the first. */
export const lastImportId = readonly(id);

/** Other windows write it too, so it is read anew with every change of page. */
export function readLastImport(): void {
  id.value = localStorage.getItem(key) ?? '';
}

/** Null when there is nothing to come back to. */
export function keepLastImport(importId: number | string | null): void {
  if (importId === null) localStorage.removeItem(key);
  else localStorage.setItem(key, String(importId));
  readLastImport();
}
