/*
 * Gathers the client's requests about a user's account in one object, each method naming its route
 * as 'METHOD /path'. Two senders are made from the route types of the contract, one of them
 * mounted under `/auth`, so a method has to use the sender whose types know its route. Values for
 * the path, the query and the body travel together in the second argument.
 */
import type { KeyRoutes, MailServerRoutes, ProfileRoutes, SignInRoutes } from '../../../contract/account.ts';
import type { ActivityRoutes } from '../../../contract/activity.ts';
import type { ZeroBalanceRoutes } from '../../../contract/partners.ts';
import type { ReportToSave, SavedReportRoutes } from '../../../contract/savedReports.ts';
import type { SettingRoutes } from '../../../contract/settings.ts';
import { body, requestsTo, type Id, type Query } from './requests.ts';

const { request } = requestsTo<SettingRoutes & SavedReportRoutes & ActivityRoutes & ZeroBalanceRoutes>();
const { request: ofAccount } = requestsTo<SignInRoutes & MailServerRoutes & KeyRoutes & ProfileRoutes>({
  mount: '/auth',
});

/** The own account: mail server (these resolve with the reply's body), API and AI keys, settings, saved reports, activity, zero-balance partners. */
export const account = {
  // The four mail server methods pass through `body`, so their callers get the content itself; the
  // methods after them return what the sender gives.
  getSmtpConfig: () => body(ofAccount('GET /smtp-config')),
  // Typed no closer than `object`, so the compiler doesn't check the fields a caller passes.
  saveSmtpConfig: (config: object) => body(ofAccount('PUT /smtp-config', { body: config })),
  deleteSmtpConfig: () => body(ofAccount('DELETE /smtp-config')),
  testSmtpConfig: (config: object) => body(ofAccount('POST /smtp-config/test', { body: config })),
  exchangeSsoToken: (token: string) => ofAccount('GET /sso-exchange', { query: { token } }),
  getApiKey: () => ofAccount('GET /api-key'),
  generateApiKey: () => ofAccount('POST /generate-api-key'),
  revokeApiKey: () => ofAccount('DELETE /api-key'),
  getAiSettings: () => ofAccount('GET /ai-settings'),
  saveAiSettings: (change: object) => ofAccount('PUT /ai-settings', { body: change }),
  // `provider` stands beside where `query` or `body` would be, under the name that the route has
  // after its colon.
  deleteAiKey: (provider: string) => ofAccount('DELETE /ai-settings/:provider', { provider }),
  toggleEmailNotifications: (enabled: boolean) =>
    ofAccount('PUT /email-notifications', { body: { enabled } }),
  // Without an argument the query is empty, so no filter is sent.
  getAuditLog: (query: Query = {}) => request('GET /audit-log', { query }),
  getZeroBalancePartners: () => request('GET /parteneri-sold-zero'),
  addZeroBalancePartner: (partner: { cui: string; denumire: string }) =>
    request('POST /parteneri-sold-zero', { body: partner }),
  removeZeroBalancePartner: (id: Id) => request('DELETE /parteneri-sold-zero/:id', { id }),
  getSavedReports: () => request('GET /saved-reports'),
  deleteSavedReport: (id: Id) => request('DELETE /saved-reports/:id', { id }),
  saveReport: (report: ReportToSave) => request('POST /saved-reports', { body: report }),
  getSetari: () => request('GET /setari'),
  // The key belongs to the path and only the value to the body. The value is text, so a caller
  // turns numbers and booleans into strings first.
  updateSetare: (key: string, value: string) => request('PUT /setari/:key', { key, body: { value } }),
};
