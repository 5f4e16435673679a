import axios from 'axios';
import { shallowReactive } from 'vue';
import type { ImportRow } from '../../../contract/imports.ts';
import { apiClient } from './client.ts';
import { apiErrorText } from '../ui/logic/errors.ts';
import { apiHttp } from './http.ts';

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

/** Imports that a page asked for and that are no more: deleted, or replaced by a newer one. */
export const goneImports = shallowReactive(new Set<string>());

apiHttp.interceptors.response.use(undefined, (failure: unknown) => {
  const id = axios.isAxiosError(failure) && /^\/imports\/(\d+)/.exec(failure.config?.url ?? '')?.[1];
  if (id && apiErrorText(failure) === 'Import negăsit') goneImports.add(id);
  return Promise.reject(failure);
});

/** Whether the import was not read because there is none: deleted, or somebody else's. */
export function isGone(failure: unknown): boolean {
  return axios.isAxiosError(failure) && failure.response?.status === 404;
}
