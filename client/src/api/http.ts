import axios, { type AxiosError, type InternalAxiosRequestConfig } from 'axios';
import { rememberPlace } from '../stores/place.ts';
import { forgetSignIn, storedToken, tokenToSend } from '../stores/session.ts';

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
export const noTimeout = { timeout: 0 };

apiHttp.interceptors.request.use((request) => {
  const token = tokenToSend();
  if (token) request.headers.set('Authorization', bearer(token));
  return request;
});

apiHttp.interceptors.response.use(undefined, (error: AxiosError) => {
  if (error.response?.status === 401 && error.config && !error.config.refusalKeepsSignIn) {
    endSignIn(error.config);
  }
  error.message = ownWords(error);
  return Promise.reject(error);
});

export function bearer(token: string | null): string {
  return `Bearer ${token ?? ''}`;
}

export const serverSilent = 'Serverul nu a răspuns. Verificați conexiunea și încercați din nou.';

/** What a page shows when the reply brings no `error` of its own. */
function ownWords({ response }: AxiosError): string {
  if (!response) return serverSilent;
  const limitReached = response.status === 429 && typeof response.data === 'string';
  return limitReached ? String(response.data) : `Serverul a răspuns cu eroarea ${response.status}.`;
}

/** These say by themselves what was refused. */
const signedOutPages = [
  '/app/login',
  '/app/register',
  '/app/forgot-password',
  '/app/reset-password',
  '/app/sso',
];

function endSignIn(request: InternalAxiosRequestConfig): void {
  // A late refusal of an earlier token says nothing about the sign-in that has replaced it; and where none has, the
  // first refusal has already led to the sign-in page, which a second one would load anew under its reader's hands.
  const token = storedToken();
  if ((request.headers.get('Authorization') ?? null) !== (token && bearer(token))) return;

  forgetSignIn();
  const here = window.location.pathname;
  if (!signedOutPages.some((page) => here === page || here.startsWith(`${page}/`))) {
    rememberPlace();
    window.location.assign('/app/login');
  }
}
