import type { ImportRow } from '../../../../contract/imports.ts';

type Work = Pick<ImportRow, 'status' | 'filename' | 'file_path'>;

/** Whether the server still works on an import. */
export function isUnderWay({ status, file_path }: Work): boolean {
  return status === 'processing' || (status === 'imported' && file_path !== null);
}

/** Uploads are stored under names of their own; a file read where the user keeps it reports no progress. */
export function isFollowed(row: Work): boolean {
  const isRead = row.file_path?.replaceAll('\\', '/').endsWith(`/${row.filename}`);
  return isUnderWay(row) && !isRead;
}
