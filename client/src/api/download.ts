import { isAxiosError } from 'axios';
import { apiHttp, noTimeout } from './http.ts';

/** Fetches a document and saves it under the name that the server gives it. */
export async function saveDocument(path: string, params: Record<string, string> = {}): Promise<void> {
  const { data, headers } = await fetchDocument(path, params);
  const address = URL.createObjectURL(data);
  const name = /filename\*=UTF-8''([^;]+)/.exec(String(headers['content-disposition']))?.[1];
  Object.assign(document.createElement('a'), {
    href: address,
    download: decodeURIComponent(name ?? 'document'),
  }).click();
  // The browser reads it after the click.
  setTimeout(() => URL.revokeObjectURL(address), 60_000);
}

async function fetchDocument(path: string, params: Record<string, string>) {
  try {
    return await apiHttp.get<Blob>(path, { ...noTimeout, params, responseType: 'blob' });
  } catch (failure) {
    // The server's sentence comes as a document too.
    if (isAxiosError(failure) && failure.response?.data instanceof Blob) {
      const text = await failure.response.data.text();
      failure.response.data = /^\{.*\}$/s.test(text) ? JSON.parse(text) : text;
    }
    throw failure;
  }
}
