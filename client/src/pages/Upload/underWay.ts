import type { ImportRow } from '../../../../contract/imports.ts';

/** Whether the server still works on an upload, so that its progress can be followed. */
export function isUnderWay({ status, file_path }: ImportRow): boolean {
  return status === 'processing' || (status === 'imported' && file_path !== null);
}
