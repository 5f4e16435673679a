import { isAxiosError, type AxiosRequestConfig } from 'axios';
import { inDesktopShell } from './desktop.ts';
import { tellKept } from '../stores/kept.ts';
import { apiHttp, noTimeout } from './http.ts';

/** Fetches a document and saves it under the name that the server gives it. */
export async function saveDocument(request: AxiosRequestConfig): Promise<void> {
  const { data, headers } = await fetchDocument(request);
  const href = URL.createObjectURL(data);
  const name = /filename\*=UTF-8''([^;]+)/.exec(String(headers['content-disposition']))?.[1];
  Object.assign(document.createElement('a'), {
    href,
    download: decodeURIComponent(name ?? 'document'),
  }).click();
  // The browser reads it after the click.
  setTimeout(() => URL.revokeObjectURL(href), 60_000);
}

/** Shows a document that is made from a form in a new window. */
export async function showDocument(request: AxiosRequestConfig): Promise<void> {
  // The desktop program has one window; what it saves, it opens.
  if (inDesktopShell()) return saveDocument(request);
  // Browsers let a page open one only at once after the press.
  const opened = window.open('', '_blank');
  try {
    const { data } = await fetchDocument(request);
    const href = URL.createObjectURL(data);
    if (opened) opened.location.href = href;
    else window.open(href, '_blank');
    setTimeout(() => URL.revokeObjectURL(href), 60_000);
  } catch (failure) {
    opened?.close();
    throw failure;
  }
}

/** They arrive also when the page that asked for them has been left. */
let underWay = 0;
tellKept(() => (underWay > 0 ? 'documentul care se întocmește' : null));

async function fetchDocument(request: AxiosRequestConfig) {
  underWay += 1;
  try {
    return await apiHttp.request<Blob>({ ...request, ...noTimeout, responseType: 'blob' });
  } catch (failure) {
    // The server's sentence comes as a document too.
    if (isAxiosError(failure) && failure.response?.data instanceof Blob) {
      const text = await failure.response.data.text();
      failure.response.data = /^\{.*\}$/s.test(text) ? JSON.parse(text) : text;
    }
    throw failure;
  } finally {
    underWay -= 1;
  }
}
