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

/** The answer of GET /api/auth/me. */
export interface CurrentUser extends SafeUser {
  unreadNotifications: number;
  email_notifications: number;
}

/** A successful sign-in; the token goes with every request from then on. */
export interface SignedIn {
  user: SafeUser;
  token: string;
}

/** The same in the desktop setting, from the account on the public web service. */
export interface DesktopSignedIn {
  user: Pick<SafeUser, 'id' | 'email' | 'totp_enabled'> & { name: string; role: 'user' };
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

/** The answer of GET /api/auth/smtp-config. */
export interface SmtpSettingsReply extends SmtpSettings {
  /** The system has a mail server to fall back on. */
  defaultAvailable: boolean;
}

/** The answer of POST /api/auth/smtp-config/test. */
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

/** The answer of GET /api/auth/ai-settings. */
export interface AiSettings {
  provider: AiProvider;
  model: string | null;
  anthropic: AiKey;
  openai: AiKey;
  extra: Record<FurtherAiProvider, AiKey>;
}

/** Every refusal and failure. */
export interface ErrorReply {
  error: string;
  code?: string;
  /** With the code "EMAIL_NOT_VERIFIED": the address that waits for its confirmation. */
  email?: string;
}
