import type { Done, HtmlPage } from './replies.ts';

/** Accounts, below /api/auth; the sign-in routes are for everybody. */
export interface SignInRoutes {
  /** A mail with a link to confirm the address is on its way; without one the account is signed in at once. */
  'POST /register': { needsVerification: boolean; email: string } | SignedIn;
  'POST /login': SignedIn | DesktopSignedIn | SecondStepWanted;
  'POST /resend-verification': Done & { message: string };
  'POST /forgot-password': Done & { message: string };
  'POST /reset-password': PasswordReset;
  'GET /sso-exchange': SignedIn;
}

export interface ProfileRoutes {
  'GET /me': CurrentUser;
  /** Ends this sign-in alone. */
  'POST /logout': Done;
  'PUT /profile': Done;
  'PUT /change-password': PasswordChanged;
  'POST /change-password': PasswordChanged;
  /** The message tells of what is still being deleted. */
  'DELETE /account': Done & { message?: string };
  'PUT /theme': Done & { theme: 'light' | 'dark' };
  'PUT /onboarding-complete': Done;
  'PUT /email-notifications': Done & { email_notifications: boolean };
}

export interface TwoStepRoutes {
  'POST /2fa-prompt': Done;
  'POST /2fa/setup': TwoStepSetup;
  'POST /2fa/verify': Done;
  'POST /2fa/disable': Done;
}

export interface MailServerRoutes {
  'GET /smtp-config': SmtpSettingsReply;
  'PUT /smtp-config': Done;
  'DELETE /smtp-config': Done;
  'POST /smtp-config/test': SmtpTestReply;
}

export interface NotificationRoutes {
  'GET /notifications': Notification[];
  'PUT /notifications/read-all': Done;
  'PUT /notifications/:id/read': Done;
}

export interface KeyRoutes {
  'POST /generate-api-key': { api_key: string };
  'DELETE /api-key': Done;
  'GET /api-key': { api_key: string | null };
  'GET /ai-settings': AiSettings;
  'PUT /ai-settings': Done;
  'DELETE /ai-settings/:provider': Done;
}

/** Below /api/public. */
export interface EmailConfirmationRoutes {
  'GET /verify-email': HtmlPage;
}

/** Below /api/public: the link of the mails after sign-up, to open and for mail programs to send. */
export interface FollowupRoutes {
  'GET /followups/stop': HtmlPage;
  'POST /followups/stop': HtmlPage;
}

/** The account as sign-in answers it: never a hash, a token or a key. */
export interface SafeUser {
  id: number;
  email: string;
  name: string | null;
  company_name: string | null;
  cui: string | null;
  role: 'user' | 'admin';
  totp_enabled: number;
  onboarding_completed: number;
  theme: 'light' | 'dark';
  twofa_prompt_dismissed: number;
  twofa_remind_after: string | null;
  created_at: string;
}

export interface CurrentUser extends SafeUser {
  unreadNotifications: number;
  email_notifications: number;
}

/** A successful sign-in; the token goes with every request from then on. */
export interface SignedIn {
  user: SafeUser;
  token: string;
}

/** Every sign-in of the account has ended; this token takes the place of the one that asked. */
export interface PasswordChanged {
  success: true;
  token: string;
}

/** Every sign-in of the account has ended; an API key and clients' connectors that were cleared must be made again. */
export interface PasswordReset {
  success: true;
  message: string;
  apiKeyCleared: boolean;
  connectorsCleared: number;
}

/** The same in the desktop setting, from the account on the public web service. */
export interface DesktopSignedIn {
  user: Pick<SafeUser, 'id' | 'email' | 'totp_enabled' | 'onboarding_completed'> & {
    name: string;
    role: 'user';
  };
  token: string;
}

/** The password was right; the same sign-in is wanted again with `totpCode`. */
export interface SecondStepWanted {
  needs2FA: true;
  email: string;
}

/** For the authenticator app: `qr` is a PNG image as a data address. */
export interface TwoStepSetup {
  secret: string;
  qr: string;
}

/** A user's own mail server, as its owner sees it. */
export interface SmtpSettings {
  enabled: boolean;
  host: string;
  port: number;
  secure: boolean;
  user: string;
  from: string;
  hasPassword: boolean;
}

export interface SmtpSettingsReply extends SmtpSettings {
  /** The system has a mail server to fall back on. */
  defaultAvailable: boolean;
}

export interface SmtpTestReply {
  success: true;
  tested: true;
  sent: boolean;
  messageId?: string;
}

export interface Notification {
  id: number;
  user_id: number;
  type: 'report_saved' | 'ticket_reply' | 'anaf_alert' | 'onrc_alert' | 'mo_alert';
  title: string;
  message: string | null;
  /** A route of the client. */
  link: string | null;
  is_read: number;
  created_at: string;
}

export type FurtherAiProvider = 'glm' | 'minimax' | 'deepseek' | 'gemini';
export type AiProvider = 'anthropic' | 'openai' | FurtherAiProvider;

/** A stored key: its first and last signs. */
export interface AiKey {
  hasKey: boolean;
  masked: string;
}

export interface AiSettings {
  provider: AiProvider;
  model: string | null;
  anthropic: AiKey;
  openai: AiKey;
  extra: Record<FurtherAiProvider, AiKey>;
  /** Providers that answer without a key of the user's own. */
  serverKeys: AiProvider[];
}

/** Every refusal and failure. */
export interface ErrorReply {
  error: string;
  code?: string;
  /** With the code "EMAIL_NOT_VERIFIED": the address that waits for its confirmation. */
  email?: string;
}
