/*
 * Wraps the administration requests in plain functions, so that callers deal with neither routes
 * nor reply envelopes. Registry files are listed, uploaded, deleted and imported under the same
 * `dataExport` value, while the mirror calls stand apart from it.
 */
import type { AnafMirrorSettings, TradeRegisterAdminRoutes } from '../../../contract/tradeRegisterAdmin.ts';
import { body, noTimeout, requestsTo, type Id } from './requests.ts';

const { request } = requestsTo<TradeRegisterAdminRoutes>({ mount: '/admin/onrc' });

/** The loads of the trade register and the mirror of the tax authority; all resolve with the reply's body. */
export const tradeRegisterAdmin = {
  getRegistryFiles: (dataExport: string) => body(request('GET /files', { query: { dataExport } })),
  // The file travels as form data under the field name `file`, with `dataExport` in the query
  // beside it; the timeout is lifted for this request.
  uploadRegistryFile(dataExport: string, file: File) {
    const form = new FormData();
    form.append('file', file);
    return body(request('POST /upload', { query: { dataExport }, body: form, ...noTimeout }));
  },
  deleteRegistryFile: (dataExport: string, name: string) =>
    body(request('DELETE /files', { query: { dataExport, name } })),
  startRegistryImport: (dataExport: string) => body(request('POST /import', { body: { dataExport } })),
  getRegistryImport: (id: Id) => body(request('GET /import/:id', { id })),
  runPartnerCheck: () => body(request('POST /run-partner-check', noTimeout)),
  getMirrorStats: () => body(request('GET /anaf/stats')),
  getMirrorSchedule: () => body(request('GET /anaf/settings')),
  // Picks out the three settings, so extra properties on the object passed in are not sent.
  saveMirrorSchedule: ({ enabled, startHour, endHour }: AnafMirrorSettings) =>
    body(request('PUT /anaf/settings', { body: { enabled, startHour, endHour } })),
  startMirrorSync: () => body(request('POST /anaf/sync', { body: {} })),
};
