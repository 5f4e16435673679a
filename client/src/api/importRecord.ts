import axios from 'axios';
import type { ImportRow } from '../../../contract/imports.ts';
import { apiClient } from './client.ts';

const asked = new Map<string, Promise<ImportRow>>();

/** The frame, a page and its header want the same record at the same time: one request serves them all. */
export function readImportRecord(id: string): Promise<ImportRow> {
  const going = asked.get(id);
  if (going) return going;
  const record = apiClient
    .getImport(id)
    .then(({ data }) => data)
    .finally(() => asked.delete(id));
  asked.set(id, record);
  return record;
}

/** Whether the import was not read because there is none: deleted, or somebody else's. */
export function isGone(failure: unknown): boolean {
  return axios.isAxiosError(failure) && failure.response?.status === 404;
}
