import type { SmtpSettingsReply, SmtpTestReply } from '../../../contract/account.ts';
import type { ActivityPage } from '../../../contract/activity.ts';
import type { Setting } from '../../../contract/settings.ts';
import { body, get, post, put, remove, type Done, type Query } from './requests.ts';

/** The own account: mail server (these resolve with the reply's body), API key, settings, activity. */
export const account = {
  getSmtpConfig: () => body(get<SmtpSettingsReply>('/auth/smtp-config')),
  saveSmtpConfig: (config: object) => body(put<Done>('/auth/smtp-config', config)),
  deleteSmtpConfig: () => body(remove<Done>('/auth/smtp-config')),
  testSmtpConfig: (config: object) => body(post<SmtpTestReply>('/auth/smtp-config/test', config)),
  getApiKey: () => get<{ api_key: string | null }>('/auth/api-key'),
  generateApiKey: () => post<{ api_key: string }>('/auth/generate-api-key'),
  revokeApiKey: () => remove<Done>('/auth/api-key'),
  toggleEmailNotifications: (enabled: boolean) => put<unknown>('/auth/email-notifications', { enabled }),
  getAuditLog: (query: Query = {}) => get<ActivityPage>('/audit-log', { params: query }),
  getSetari: () => get<Setting[]>('/setari'),
  updateSetare: (key: string, value: string) => put<Done>(`/setari/${key}`, { value }),
};
