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

/** Every refusal and failure. */
export interface ErrorReply {
  error: string;
  code?: string;
}
