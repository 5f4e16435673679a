import type { AxiosRequestConfig, AxiosResponse } from 'axios';
import type { Download, EventStream } from '../../../contract/replies.ts';
import { tokenToSend } from '../stores/session.ts';
import { saveDocument, showDocument } from './download.ts';
import { endpointOf, type DataRoute, type Query, type RouteTo, type Sent } from './endpoints.ts';
import { apiHttp } from './http.ts';

export type { Id, Query } from './endpoints.ts';
export { noTimeout } from './http.ts';
export const seconds = (count: number) => ({ timeout: count * 1000 });

export type Language = 'ro' | 'en';
export type InvoiceKind = 'purchase' | 'sales';
export type OnUploadProgress = AxiosRequestConfig['onUploadProgress'];

/**
 * What the operations of a subject are written with: requests to the routes of its contract, which stand
 * below "/api" or `mount`. A wrong route or a missing value of its path does not compile.
 */
export function requestsTo<Contract extends object>({ http = apiHttp, mount = '' } = {}): Requests<Contract> {
  return {
    request: (route: string, options: AnyOptions = {}) => http.request(configOf(route, options)),
    signedUrl: (route: string, options: AnyOptions = {}) => {
      const { url, params } = configOf(route, options);
      return `/api${url}?${new URLSearchParams({ ...params, token: tokenToSend() ?? '' })}`;
    },
    saveDocument: (route: string, options: AnyOptions = {}) => saveDocument(configOf(route, options)),
    showDocument: (route: string, options: AnyOptions = {}) => showDocument(configOf(route, options)),
  };

  function configOf(route: string, options: AnyOptions): AxiosRequestConfig {
    const { query, body, headers, timeout, signal, onUploadProgress, refusalKeepsSignIn, ...values } =
      options;
    const { method, path } = endpointOf(route, values);
    const further = { headers, timeout, signal, onUploadProgress, refusalKeepsSignIn };
    return { method, url: mount + path, params: query, data: body, ...further };
  }
}

interface Requests<Contract> {
  /** Gives the HTTP client's response; its body is `data`. */
  request<Route extends DataRoute<Contract>>(
    route: Route,
    ...sent: Sent<Route, RequestOptions>
  ): Promise<AxiosResponse<Contract[Route]>>;
  /** For links, new windows and streams, which send no header: the token travels in the address. */
  signedUrl<Route extends RouteTo<Download | EventStream<unknown>, Contract>>(
    route: Route,
    ...sent: Sent<Route, { query?: Record<string, string> }>
  ): string;
  /** Saves the document under the name that the server gives it; `body` is the form it is made from. */
  saveDocument<Route extends RouteTo<Download, Contract>>(
    route: Route,
    ...sent: Sent<Route, { query?: Query; body?: object }>
  ): Promise<void>;
  /** Shows a document that is made from a form in a new window. */
  showDocument<Route extends RouteTo<Download, Contract>>(
    route: Route,
    ...sent: Sent<Route, { body: object }>
  ): Promise<void>;
}

type RequestOptions = Pick<
  AxiosRequestConfig,
  'timeout' | 'signal' | 'onUploadProgress' | 'refusalKeepsSignIn'
> & {
  query?: object;
  body?: object;
  headers?: Record<string, string>;
};
type AnyOptions = RequestOptions & Record<string, unknown>;

/** Only the parameters that say something: neither empty nor 0. */
export function given(query: object): object {
  return Object.fromEntries(Object.entries(query).filter(([, value]) => value));
}

export async function body<T>(response: Promise<{ data: T }>): Promise<T> {
  return (await response).data;
}
