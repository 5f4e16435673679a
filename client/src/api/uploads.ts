import type { ProgressEvent, UploadRoutes } from '../../../contract/uploads.ts';
import type { WatchConfig, WatchedFolderRoutes } from '../../../contract/watchedFolder.ts';
import { noTimeout, requestsTo, seconds, type Id, type OnUploadProgress } from './requests.ts';

const { request, signedUrl } = requestsTo<UploadRoutes & WatchedFolderRoutes>();

/** Sending files, and following what becomes of them. */
export const uploads = {
  upload: (form: FormData, onUploadProgress?: OnUploadProgress) =>
    request('POST /upload', { body: form, ...noTimeout, onUploadProgress }),
  uploadMulti: (form: FormData, onUploadProgress?: OnUploadProgress) =>
    request('POST /upload-multi', { body: form, ...noTimeout, onUploadProgress }),
  classifyFile: (file: File) => request('POST /classify-file', { body: formWith({ file }), ...seconds(60) }),
  importLocal: (filePath: string) => request('POST /import-local', { body: { filePath }, ...seconds(600) }),
  /** As often as the application is open, without being asked for. */
  runWatchedFolder: () => request('POST /watch/run', { query: { auto: 1 } }),
  getWatchStatus: () => request('GET /watch/status'),
  saveWatchConfig: (config: WatchConfig) => request('PUT /watch/config', { body: config }),
  /** Asked for by the user, it runs also while the automatic runs are off, and for as long as it takes. */
  scanWatchedFolder: () => request('POST /watch/run', noTimeout),
  subscribeProgress,
};

/**
 * Follows the run of an import until it is done or has failed. The browser opens a broken stream again
 * by itself; close the returned stream to stop earlier.
 */
function subscribeProgress(importId: Id, onEvent: (event: ProgressEvent) => void): EventSource {
  const stream = new EventSource(signedUrl('GET /upload/progress/:importId', { importId }));
  stream.onmessage = (message: MessageEvent<string>) => {
    const event = JSON.parse(message.data) as ProgressEvent;
    onEvent(event);
    if (event.step === 'done' || event.step === 'error') stream.close();
  };
  return stream;
}

function formWith(fields: Record<string, Blob>): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.set(name, value);
  return form;
}
