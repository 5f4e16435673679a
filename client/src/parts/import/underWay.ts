import { computed, onScopeDispose, ref, watch, type ComputedRef } from 'vue';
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

const isBeingRead = ({ status }: Pick<Work, 'status'>) => status === 'processing';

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
 * there is none, undefined until that is known. `states` get what is there once the last one has been read, and once it
 * has ended: before they have it, they don't count as empty.
 */
export function useFirmWork(firm: () => string, ...states: Shown<unknown>[]): ComputedRef<FirmWork> {
  const imports = useLoad(async () => (await apiClient.getImports()).data);
  void imports.load();
  followWork(imports, (rows) => rows.some(isUnderWay));
  // A file whose firm is not known before it is read may be this one's.
  const isMeant = ({ cui }: ImportRow) => !firm() || !cui || firmCode(cui) === firmCode(firm());
  const workAmong = (rows: ImportRow[] = [], isIt = isUnderWay) =>
    rows.find((row) => isIt(row) && isMeant(row));
  const asked = ref(0);
  watch(imports.data, async (rows, before) => {
    const isOver = (isIt: typeof isUnderWay) => workAmong(before, isIt) && !workAmong(rows, isIt);
    if (!isOver(isBeingRead) && !isOver(isUnderWay)) return;
    asked.value += 1;
    await Promise.all(states.map(showWhole));
    asked.value -= 1;
  });
  return computed(() => {
    // A list that could not be read takes nothing from the page.
    const isKnown = (imports.data.value || imports.error.value) && asked.value === 0;
    return workAmong(imports.data.value) ?? (isKnown ? null : undefined);
  });
}

/** Nothing looks again after this: whoever still has the half is told. */
async function showWhole({ refresh, reload }: Shown<unknown>): Promise<void> {
  if (!(await refresh())) await reload();
}
