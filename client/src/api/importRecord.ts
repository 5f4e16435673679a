import axios from 'axios';
import { shallowReactive } from 'vue';
import { checksUnderWay, importUnderWay, tooEarly, type ImportRow } from '../../../contract/imports.ts';
import { apiClient } from './client.ts';
import { apiErrorText, type PassingFailure } from '../ui/logic/errors.ts';
import { apiHttp } from './http.ts';
import { nextLook } from './nextLook.ts';

const asked = new Map<string, Promise<ImportRow>>();

/** As each was when somebody last asked. */
export const lastRead = shallowReactive(new Map<string, ImportRow>());

/** The frame, a page and its header want the same record at the same time: one request serves them all. */
export function readImportRecord(id: string): Promise<ImportRow> {
  const going = asked.get(id);
  if (going) return going;
  const record = apiClient
    .getImport(id)
    .then(({ data }) => {
      lastRead.set(id, data);
      return data;
    })
    .finally(() => asked.delete(id));
  asked.set(id, record);
  return record;
}

/** Imports that a page asked for and that are no more: deleted, or replaced by a newer one. */
export const goneImports = shallowReactive(new Set<string>());

apiHttp.interceptors.response.use(undefined, (failure: unknown) => {
  const id =
    axios.isAxiosError(failure) &&
    /^\/(?:imports|declaratii\/comparisons)\/(\d+)/.exec(failure.config?.url ?? '')?.[1];
  if (!id) return Promise.reject(failure);
  const text = apiErrorText(failure);
  if (text === 'Import negăsit') goneImports.add(id);
  if (failure.config?.method === 'get' && [importUnderWay, checksUnderWay].includes(text)) {
    Object.assign(failure, {
      passed: (isWanted) => hasComeFurther(id, text, isWanted),
    } satisfies PassingFailure);
  }
  return Promise.reject(failure);
});

/** Ends when the import is no longer too early for what was asked of it, or has gone. */
async function hasComeFurther(id: string, refusal: string, isWanted: () => boolean): Promise<void> {
  for (;;) {
    await nextLook();
    if (!isWanted()) return;
    const record = await readImportRecord(id).catch(() => null);
    if (!record || tooEarly(record, { checked: true }) !== refusal) return;
  }
}

/** Whether the import was not read because there is none: deleted, or somebody else's. */
export function isGone(failure: unknown): boolean {
  return axios.isAxiosError(failure) && failure.response?.status === 404;
}
