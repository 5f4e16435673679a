import { isAxiosError } from 'axios';
import { defineStore } from 'pinia';
import type { ProfileRoutes, SignInRoutes, TwoStepSetup } from '../../../contract/account.ts';
import type { Done } from '../../../contract/replies.ts';
import { authRequest } from '../api/auth.ts';
import { bearer, noTimeout } from '../api/http.ts';
import { readDateTime } from '../ui/logic/format.ts';
import { useLatest } from '../ui/logic/latest.ts';
import {
  forgetSignIn,
  readJson,
  storeToken,
  storeUser,
  storedToken,
  storedUser,
  type StoredUser,
} from './session.ts';

export interface Registration {
  email: string;
  password: string;
  name: string;
  companyName: string;
  cui: string;
}

export interface Credentials {
  email: string;
  password: string;
  totpCode: string;
}

const week = 7 * 86_400_000;
/** The desktop's own server waits up to 15 seconds for the web service, and then says so. */
const passedOn = { timeout: 30_000 };
const latestTheme = useLatest();

/** Who is signed in, and what they can change about their account. Use: `const auth = authStore()`. */
export const authStore = defineStore('auth', {
  state: () => ({
    user: storedUser(),
    token: storedToken(),
  }),

  getters: {
    isAuthenticated: (state) => Boolean(state.token),
    isAdmin: (state) => state.user?.role === 'admin',
    userName: (state) => state.user?.name || state.user?.email || '',
  },

  actions: {
    async register(account: Registration): Promise<SignInRoutes['POST /register']> {
      const signupSource = readJson('cv_src') ?? undefined;
      const { data } = await authRequest('POST /register', { body: { ...account, signupSource } });
      if (!('needsVerification' in data)) this.setAuth(data.user, data.token);
      return data;
    },

    async login(credentials: Credentials): Promise<SignInRoutes['POST /login']> {
      const { data } = await authRequest('POST /login', { body: credentials });
      // Of an account of the desktop program only some fields are known.
      if (!('needs2FA' in data)) this.setAuth(data.user as StoredUser, data.token);
      return data;
    },

    /** Refreshes the record and tells whether it came. Only a server that no longer knows the sign-in ends it. */
    async fetchUser(): Promise<boolean> {
      const request = this.signed();
      const { token } = this;
      try {
        const { data } = await authRequest('GET /me', request);
        if (this.token === token) this.setUser(data);
        return this.token === token;
      } catch (failure) {
        const isRefused = isAxiosError(failure) && [401, 404].includes(failure.response?.status ?? 0);
        if (isRefused && storedToken() === token) this.logout();
        return false;
      }
    },

    setAuth(user: StoredUser, token: string): void {
      this.user = user;
      this.token = token;
      // The person first: no other window may send the new token under the old name.
      storeUser(user);
      storeToken(token);
    },

    setUser(user: StoredUser): void {
      this.user = user;
      // A late reply must not outlive a refused token, nor change who has signed in in another window.
      if (storedToken() === this.token) storeUser(user);
    },

    /** What the server has just stored holds, also when it does not tell it again. */
    async refreshWith(stored: Partial<StoredUser>): Promise<void> {
      if (this.user) this.setUser({ ...this.user, ...stored });
      await this.fetchUser();
    },

    /** Somebody may have signed in in another window since this one was opened. */
    joinSignIn(): void {
      if (!this.token) this.$patch({ user: storedUser(), token: storedToken() });
    },

    logout(): void {
      this.user = null;
      this.token = null;
      forgetSignIn();
    },

    /** Ends the sign-in on the server too: the browser's history holds addresses with its token. */
    signOut(): void {
      authRequest('POST /logout', this.signed()).catch(() => {
        // Nobody is kept signed in because the server is away.
      });
      this.logout();
    },

    async updateProfile(profile: { name: string; companyName: string; cui: string }): Promise<Done> {
      const { data } = await authRequest('PUT /profile', { body: profile, ...this.signed() });
      const { name, companyName: company_name, cui } = profile;
      await this.refreshWith({ name, company_name, cui });
      return data;
    },

    /** Ends every sign-in of the account; this one goes on with the token of the reply. */
    async changePassword(currentPassword: string, newPassword: string): Promise<void> {
      const request = this.signed();
      const { token } = this;
      const body = { currentPassword, newPassword };
      const { data } = await authRequest('PUT /change-password', { body, ...request, ...passedOn });
      if (storedToken() === token) storeToken(data.token);
      if (this.token === token) this.token = data.token;
    },

    async deleteAccount(password: string): Promise<ProfileRoutes['DELETE /account']> {
      const request = { body: { password }, ...this.signed(), ...noTimeout };
      const { data } = await authRequest('DELETE /account', request);
      this.logout();
      return data;
    },

    async setup2FA(password: string): Promise<TwoStepSetup> {
      const request = { body: { password }, ...this.signed(), ...passedOn };
      return (await authRequest('POST /2fa/setup', request)).data;
    },

    async verify2FA(code: string): Promise<Done> {
      const { data } = await authRequest('POST /2fa/verify', {
        body: { code },
        ...this.signed(),
        ...passedOn,
      });
      await this.refreshWith({ totp_enabled: 1 });
      return data;
    },

    async disable2FA(password: string): Promise<Done> {
      const { data } = await authRequest('POST /2fa/disable', {
        body: { password },
        ...this.signed(),
        ...passedOn,
      });
      await this.refreshWith({ totp_enabled: 0 });
      return data;
    },

    shouldShow2FAPrompt(): boolean {
      const { user } = this;
      if (!user || user.totp_enabled || user.twofa_prompt_dismissed || user.role === 'admin') return false;
      const remindAfter = readDateTime(user.twofa_remind_after);
      return !remindAfter || remindAfter <= new Date();
    },

    /** "snooze" asks again in a week, "dismiss" never. */
    async dismiss2FAPrompt(action: 'dismiss' | 'snooze'): Promise<Done> {
      const { data } = await authRequest('POST /2fa-prompt', { body: { action }, ...this.signed() });
      if (this.user) {
        const answer =
          action === 'dismiss'
            ? { twofa_prompt_dismissed: 1 }
            : { twofa_remind_after: new Date(Date.now() + week).toISOString() };
        this.setUser({ ...this.user, ...answer });
      }
      return data;
    },

    async setTheme(theme: StoredUser['theme']): Promise<Done> {
      const isLatest = latestTheme();
      const { data } = await authRequest('PUT /theme', { body: { theme }, ...this.signed() });
      if (this.user && isLatest()) this.setUser({ ...this.user, theme });
      return data;
    },

    signed() {
      // A change of password in another window has brought this account another token.
      if (this.user && storedUser()?.id === this.user.id) this.token = storedToken() ?? this.token;
      return { headers: { Authorization: bearer(this.token) } };
    },
  },
});
