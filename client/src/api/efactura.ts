/*
 * Connects signatures, starts the fetching of e-invoices and reads the archive. A signature is
 * connected either through the web route or, on the desktop, with a code that the shell obtains.
 * Lists and single invoices come as responses, their PDF and XML files as addresses with the
 * token.
 */
import type { EfacturaArchiveRoutes, EfacturaConnectionRoutes } from '../../../contract/efactura.ts';
import type { Download } from '../../../contract/replies.ts';
import { given, noTimeout, requestsTo, type Id, type Query } from './requests.ts';

const { request, signedUrl } = requestsTo<EfacturaConnectionRoutes & EfacturaArchiveRoutes>();
/** With `format=xml` the route sends the invoice's own file. */
const { signedUrl: fileUrl } = requestsTo<{ 'GET /efactura/invoices/:id': Download }>();

/** E-invoices: the signatures through which they come, the companies, the archive. */
export const efactura = {
  getEfacturaStatus: () => request('GET /efactura/status'),
  setEfacturaVerification: (enabled: boolean) =>
    request('POST /efactura/verify-settings', { body: { enabled } }),

  /** Without a signature a new one is connected. */
  connectSemnatura: (contId?: number) => request('POST /efactura/connect', { body: { cont_id: contId } }),
  getCertificateLink: (dest: string) => request('GET /efactura/whoami-link', { query: { dest } }),
  renameSemnatura: (id: Id, label: string) => request('PUT /efactura/conturi/:id', { id, body: { label } }),
  deleteSemnatura: (id: Id) => request('DELETE /efactura/conturi/:id', { id }),
  isEfacturaOnDesktop: () => request('GET /efactura/desktop-available'),
  // First step on the desktop: the shell's `efacturaOauthGetCode` takes an authorize address and
  // gives the code that `connectOnDesktop` sends on.
  getDesktopAuthorizeUrl: () => request('POST /efactura/desktop-authorize-url'),
  // An undefined `contId` disappears when the body becomes JSON, so the route then gets the code
  // alone.
  connectOnDesktop: (code: string, contId?: number) =>
    request('POST /efactura/desktop-connect', { body: { code, cont_id: contId } }),

  startEfactura: (mode: 'full' | 'fresh') => request('POST /efactura/initial-sync', { body: { mode } }),
  // Hundreds of companies take many minutes.
  syncEfactura: () => request('POST /efactura/sync', { body: {}, ...noTimeout }),
  getEInvoices: (query: Query) => request('GET /efactura/invoices', { query: given(query) }),
  getEInvoice: (id: Id) => request('GET /efactura/invoices/:id', { id }),
  getEInvoicePdfUrl: (id: Id) => signedUrl('GET /efactura/invoices/:id/pdf', { id }),
  // Same path as `getEInvoice`, which is typed as JSON; the separate `fileUrl` treats it as a
  // download, and `format=xml` makes the difference.
  getEInvoiceXmlUrl: (id: Id) => fileUrl('GET /efactura/invoices/:id', { id, query: { format: 'xml' } }),
};
