import type { Option } from '../../../ui/index.ts';

/** Mail services whose submission server is known; all take port 587 and switch to TLS by themselves. */
const hosts = {
  gmail: 'smtp.gmail.com',
  yahoo: 'smtp.mail.yahoo.com',
  outlook: 'smtp.office365.com',
} as const;

export type MailProvider = keyof typeof hosts | 'custom';

export const mailProviders: Option<MailProvider>[] = [
  { value: 'gmail', label: 'Gmail / Google Workspace' },
  { value: 'yahoo', label: 'Yahoo Mail' },
  { value: 'outlook', label: 'Outlook / Hotmail / Microsoft 365' },
  { value: 'custom', label: 'Personalizat / alt server SMTP' },
];

/** The service that a host belongs to; none while there is no host. */
export function providerOf(host: string): MailProvider | null {
  if (!host) return null;
  const known = Object.entries(hosts).find(([, address]) => address === host.toLowerCase());
  return known ? (known[0] as MailProvider) : 'custom';
}

export function serverOf(provider: MailProvider) {
  return { host: provider === 'custom' ? '' : hosts[provider], port: 587, secure: false };
}
