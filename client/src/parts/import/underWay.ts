import { onScopeDispose, watch } from 'vue';
import type { ImportRow } from '../../../../contract/imports.ts';
import { lastRead } from '../../api/importRecord.ts';
import { nextLook } from '../../api/nextLook.ts';
import type { Load } from '../../ui/index.ts';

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

/** Nothing looks again after this: whoever still has the half is told. */
async function showWhole({ refresh, reload }: Shown<unknown>): Promise<void> {
  if (!(await refresh())) await reload();
}
