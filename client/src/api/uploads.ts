import type { ClassifiedFile, ProgressEvent } from '../../../contract/uploads.ts';
import { noTimeout, post, seconds, signedUrl, type Id, type OnUploadProgress } from './requests.ts';

/** Sending files, and following what becomes of them. */
export const uploads = {
  upload: (form: FormData, onUploadProgress?: OnUploadProgress) =>
    post<{ importId: number }>('/upload', form, { ...noTimeout, onUploadProgress }),
  uploadMulti: (form: FormData, onUploadProgress?: OnUploadProgress) =>
    post<{ importId: number; declaratii: { tip: string; file: string }[] }>('/upload-multi', form, {
      ...noTimeout,
      onUploadProgress,
    }),
  classifyFile: (file: File) => post<ClassifiedFile>('/classify-file', formWith({ file }), seconds(60)),
  importLocal: (filePath: string) => post<{ importId: number }>('/import-local', { filePath }, seconds(600)),
  subscribeProgress,
};

/**
 * Follows the run of an import until it is done or has failed. The browser opens a broken stream again
 * by itself; close the returned stream to stop earlier.
 */
function subscribeProgress(importId: Id, onEvent: (event: ProgressEvent) => void): EventSource {
  const stream = new EventSource(signedUrl(`/upload/progress/${importId}`));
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
