import axios, { type AxiosError, type AxiosRequestConfig, type InternalAxiosRequestConfig } from 'axios';
import type { ErrorReply } from '../../../contract/account.ts';
import { storeToken, storeUser, storedToken } from '../stores/session.ts';

declare module 'axios' {
  interface AxiosRequestConfig {
    /** A 401 of this request refuses what was sent with it (a password), not the sign-in. */
    refusalKeepsSignIn?: boolean;
  }
}

/** The account routes; used by the sign-in store, which sends the token itself. */
export const authHttp = axios.create({ baseURL: '/api/auth', timeout: 15_000 });

/** Everything else below "/api". */
export const apiHttp = axios.create({ baseURL: '/api', timeout: 120_000 });

/** For requests that wait however long the server or the transfer takes. */
export const noTimeout: AxiosRequestConfig = { timeout: 0 };

apiHttp.interceptors.request.use((request) => {
  const token = storedToken();
  if (token) request.headers.set('Authorization', bearer(token));
  return request;
});

apiHttp.interceptors.response.use(undefined, (error: AxiosError) => {
  if (error.response?.status === 401 && error.config && !error.config.refusalKeepsSignIn) {
    endSignIn(error.config);
  }
  return Promise.reject(error);
});

export function bearer(token: string | null): string {
  return `Bearer ${token ?? ''}`;
}

/** What to tell the user about a failed request: the server's own sentence when there is one. */
export function errorText(error: unknown, fallback = 'Serverul nu a răspuns. Încercați din nou.'): string {
  if (!axios.isAxiosError<Partial<ErrorReply> | undefined>(error)) return fallback;
  const text = error.response?.data?.error;
  return typeof text === 'string' && text ? text : fallback;
}

const signedOutPages = ['/app/login', '/app/register', '/app/forgot-password', '/app/reset-password'];

function endSignIn(request: InternalAxiosRequestConfig): void {
  // A late refusal of an earlier token says nothing about the sign-in that has replaced it.
  const token = storedToken();
  if (token && request.headers.get('Authorization') !== bearer(token)) return;

  storeToken(null);
  storeUser(null);
  const here = window.location.pathname;
  if (!signedOutPages.some((page) => here === page || here.startsWith(`${page}/`))) {
    window.location.assign('/app/login');
  }
}
