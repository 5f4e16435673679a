import { computed, onScopeDispose, watch, type ComputedRef } from 'vue';
import { firmCode } from '../../../../contract/companyCodes.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { apiClient } from '../../api/client.ts';
import { lastRead } from '../../api/importRecord.ts';
import { nextLook } from '../../api/nextLook.ts';
import { useLoad, type Load } from '../../ui/index.ts';

type Work = Pick<ImportRow, 'status' | 'filename' | 'file_path' | 'unfinished'>;

/** Whether the server still works on an import. Verified ones may lack what e-invoices and declarations say. */
export function isUnderWay({ status, file_path, unfinished }: Omit<Work, 'filename'>): boolean {
  return status === 'processing' || (status !== 'error' && unfinished === 'run' && file_path !== null);
}

/** Uploads are stored under names of their own; a file read where the user keeps it reports no progress. */
export function isFollowed(row: Work): boolean {
  const isRead = row.file_path?.replaceAll('\\', '/').endsWith(`/${row.filename}`);
  return isUnderWay(row) && !isRead;
}

export type FirmWork = ImportRow | null | undefined;

type Shown<Data> = Pick<Load<never[], Data>, 'data' | 'refresh' | 'reload'>;

/** Reads a list or a record anew as long as it speaks of imports under way. */
export function followWork<Data>({ data, refresh }: Shown<Data>, isAtWork: (data: Data) => boolean): void {
  let isOpen = true;
  onScopeDispose(() => (isOpen = false));
  void (async () => {
    for (;;) {
      await nextLook();
      if (!isOpen) return;
      if (data.value !== undefined && isAtWork(data.value)) await refresh();
    }
  })();
}

/** For what grows until the import's end, and is shown before: its reader gets the whole where he is. */
export function refreshAtEnd(importId: string, ...states: Shown<unknown>[]): void {
  watch(
    () => {
      const record = lastRead.get(importId);
      return record !== undefined && isUnderWay(record);
    },
    (isAtWork, wasAtWork) => {
      if (!wasAtWork || isAtWork) return;
      for (const state of states) void showWhole(state);
    },
  );
}

/**
 * The newest import under way that a page over all periods of a firm lacks; of any firm while none is chosen. Null where
 * there is none, undefined until that is known. `states` get the whole when the last one has ended.
 */
export function useFirmWork(firm: () => string, ...states: Shown<unknown>[]): ComputedRef<FirmWork> {
  const imports = useLoad(async () => (await apiClient.getImports()).data);
  void imports.load();
  followWork(imports, (rows) => rows.some(isUnderWay));
  // A file whose firm is not known before it is read may be this one's.
  const isMeant = ({ cui }: ImportRow) => !firm() || !cui || firmCode(cui) === firmCode(firm());
  const workAmong = (rows: ImportRow[] = []) => rows.find((row) => isUnderWay(row) && isMeant(row));
  watch(imports.data, (rows, before) => {
    if (!workAmong(before) || workAmong(rows)) return;
    for (const state of states) void showWhole(state);
  });
  return computed(() =>
    // A list that could not be read takes nothing from the page.
    imports.data.value || imports.error.value ? (workAmong(imports.data.value) ?? null) : undefined,
  );
}

/** Nothing looks again after this: whoever still has the half is told. */
async function showWhole({ refresh, reload }: Shown<unknown>): Promise<void> {
  if (!(await refresh())) await reload();
}
