/*
 * Reads the overviews of all the user's firms and changes a firm's email, which is addressed by
 * its `cui`; the export is saved as a document instead of returned.
 */
import type { PortfolioRoutes } from '../../../contract/portfolio.ts';
import { requestsTo } from './requests.ts';

const { request, saveDocument } = requestsTo<PortfolioRoutes>();

/** All firms of the user side by side. */
export const portfolio = {
  getSintezaFirme: () => request('GET /sinteza-firme'),
  saveSintezaFirme: () => saveDocument('GET /sinteza-firme/export'),
  getPortofoliu: () => request('GET /portofoliu'),
  updatePortofoliuEmail: (cui: string, email: string) =>
    request('PUT /portofoliu/email', { body: { cui, email } }),
};
