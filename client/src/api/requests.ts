import type { AxiosProgressEvent, AxiosRequestConfig } from 'axios';
import { storedToken } from '../stores/session.ts';
import { apiHttp } from './http.ts';

/** What the operations of every subject are written with. */
export const { get, post, put, patch, delete: remove } = apiHttp;
export { noTimeout } from './http.ts';
export const encoded = encodeURIComponent;
export const seconds = (count: number): AxiosRequestConfig => ({ timeout: count * 1000 });

export type Id = number | string;
export type Query = Record<string, string | number | undefined>;
export type Language = 'ro' | 'en';
export type InvoiceKind = 'purchase' | 'sales';
export type OnUploadProgress = (event: AxiosProgressEvent) => void;
export interface Done {
  success: true;
}

/** For links, new windows and streams, which send no header: the token travels in the address. */
export function signedUrl(path: string, query: Record<string, string> = {}): string {
  return `/api${path}?${new URLSearchParams({ ...query, token: storedToken() ?? '' })}`;
}

/** Only the parameters that say something: neither empty nor 0. */
export function given(query: object): object {
  return Object.fromEntries(Object.entries(query).filter(([, value]) => value));
}

export async function body<T>(response: Promise<{ data: T }>): Promise<T> {
  return (await response).data;
}
