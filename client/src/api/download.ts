import { isAxiosError } from 'axios';
import { apiHttp, noTimeout } from './http.ts';

/** Fetches a document and saves it under the name that the server gives it; `form` is what it is made from. */
export async function saveDocument(
  path: string,
  params: Record<string, string> = {},
  form?: object,
): Promise<void> {
  const { data, headers } = await fetchDocument(path, params, form);
  const address = URL.createObjectURL(data);
  const name = /filename\*=UTF-8''([^;]+)/.exec(String(headers['content-disposition']))?.[1];
  Object.assign(document.createElement('a'), {
    href: address,
    download: decodeURIComponent(name ?? 'document'),
  }).click();
  // The browser reads it after the click.
  setTimeout(() => URL.revokeObjectURL(address), 60_000);
}

/** Shows a document that is made from a form in a new window. */
export async function showDocument(path: string, form: object): Promise<void> {
  // Browsers let a page open one only at once after the press.
  const opened = window.open('', '_blank');
  try {
    const { data } = await fetchDocument(path, {}, form);
    const address = URL.createObjectURL(data);
    if (opened) opened.location.href = address;
    else window.open(address, '_blank');
    setTimeout(() => URL.revokeObjectURL(address), 60_000);
  } catch (failure) {
    opened?.close();
    throw failure;
  }
}

async function fetchDocument(path: string, params: Record<string, string>, form?: object) {
  const method = form ? 'post' : 'get';
  try {
    return await apiHttp.request<Blob>({
      ...noTimeout,
      url: path,
      method,
      params,
      data: form,
      responseType: 'blob',
    });
  } catch (failure) {
    // The server's sentence comes as a document too.
    if (isAxiosError(failure) && failure.response?.data instanceof Blob) {
      const text = await failure.response.data.text();
      failure.response.data = /^\{.*\}$/s.test(text) ? JSON.parse(text) : text;
    }
    throw failure;
  }
}
