import type { DesktopSignedIn } from '../../../contract/account.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { forgetAccount, openSession } from './activeAccounts.ts';
import { messageOf } from '../../utils/errors.ts';
import { asRecord, recordOf, textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { changeAccount, findAccount, insertAccount, readSafeUser } from './accounts.ts';
import { OutsideError, type OutsideReply } from '../../base/outside/httpClient.ts';
import { outsideService } from '../../base/outside/outsideService.ts';
import { hashPassword } from './passwords.ts';
import { encryptSecret, readableSecret } from '../../base/secrets.ts';

/**
 * The desktop setting: accounts live on the public web service. The local server signs in there,
 * keeps a copy of the account and hands two-step operations on.
 */

const signInAgain = (purpose: string) =>
  `Sesiune expirată. Deconectează-te și autentifică-te din nou pentru a ${purpose}.`;
export const RELOGIN_MSG = signInAgain('gestiona 2FA');

export interface Credentials {
  email: string;
  password: string;
  totpCode: string;
}

const webService = outsideService({
  name: 'Serviciul Corvanta',
  address: () => settings.webServiceUrl,
  timeout: 15_000,
});

/** Signs in at the web service and makes or refreshes the local copy of the account. */
export async function signInAtWebService(
  credentials: Credentials,
): Promise<DesktopSignedIn | Record<string, unknown>> {
  const answer = await checkCredentials(credentials);
  // The web service asks for the second step, in its own words.
  if (answer.needs2FA) return answer;
  const remoteUser = recordOf(answer.user);
  const remoteToken = textOf(answer.token) || null;
  const profile = (await readProfile(remoteToken)) ?? remoteUser;

  const email = textOf(profile.email) || textOf(remoteUser.email) || credentials.email;
  const name = textOf(profile.name) || textOf(remoteUser.name) || email;
  const totp_enabled = profile.totp_enabled ? 1 : 0;
  const id = await storeCopy(email, {
    password_hash: await hashPassword(credentials.password, 10),
    name,
    remote_token: encryptSecret(remoteToken),
    totp_enabled,
    ...firmOf(profile),
  });
  const onboarding_completed = (await readSafeUser(id))?.onboarding_completed ?? 0;
  const user = { id, email, name, role: 'user' as const, totp_enabled, onboarding_completed };
  return { user, token: await openSession(user) };
}

/** What the account there does not tell stays as it is here. */
function firmOf({ company_name, cui }: Record<string, unknown>): Firm {
  return {
    ...(textOf(company_name) && { company_name: textOf(company_name) }),
    ...(textOf(cui) && { cui: textOf(cui) }),
  };
}

export interface Profile {
  name: string | null;
  company_name: string | null;
  cui: string | null;
}
type Firm = Partial<Omit<Profile, 'name'>>;

/** Changes the profile there, from which the next sign-in takes it; what was not touched here stays as it is there. */
export async function changeRemoteProfile(userId: number, wanted: Profile): Promise<void> {
  const token = await getRemoteToken(userId);
  const here = await readSafeUser(userId);
  const known = token ? await remoteApiRequest('/api/auth/me', 'GET', { token }) : null;
  if (!token || !here || !known || known.status === 401) {
    throw new Refusal(401, signInAgain('schimba profilul'));
  }
  const there = known.body;
  if (!there.email) throw new Error('Răspuns invalid de la server');
  const kept = (field: keyof Profile) =>
    wanted[field] === here[field] ? textOf(there[field]) : (wanted[field] ?? '');
  const { status, body } = await remoteApiRequest('/api/auth/profile', 'PUT', {
    token,
    body: { name: kept('name'), companyName: kept('company_name'), cui: kept('cui') },
  });
  const refusal = textOf(body.error);
  if (status >= 400 && refusal) throw new Refusal(status, refusal);
  if (body.success !== true) throw new Error('Răspuns invalid de la server');
}

/** Hands a two-step operation on; the answer goes to the client as it came. */
export async function twoStepAtWebService(
  userId: number,
  operation: 'setup' | 'verify' | 'disable',
  body?: object,
) {
  const token = await getRemoteToken(userId);
  if (!token) throw new Refusal(401, RELOGIN_MSG);
  const answer = await remoteApiRequest(`/api/auth/2fa/${operation}`, 'POST', { token, body });
  const accepted = answer.status >= 200 && answer.status < 300;
  // Some networks answer every address with a page of their own.
  if (accepted && Object.keys(answer.body).length === 0) throw new Error('Răspuns invalid de la server');
  const done = accepted && answer.body.success === true;
  if (done && operation !== 'setup') {
    await mirrorTwoStep(userId, operation === 'verify');
  }
  return answer;
}

/** Gives the account there its new password, and keeps the sign-in that takes the place of the ended one. */
export async function replaceRemotePassword(
  userId: number,
  currentPassword: string,
  newPassword: string,
): Promise<void> {
  const token = await getRemoteToken(userId);
  if (!token) throw new Refusal(401, signInAgain('schimba parola'));
  const { status, body } = await remoteApiRequest('/api/auth/change-password', 'PUT', {
    token,
    body: { currentPassword, newPassword },
  });
  const refusal = textOf(body.error);
  if (status >= 400 && refusal) throw new Refusal(status, refusal);
  if (body.success !== true) throw new Error('Răspuns invalid de la server');
  await changeAccount(userId, { remote_token: encryptSecret(textOf(body.token) || null) });
}

/** One request to the web service: its status and JSON reply, nothing when the reply is no JSON. */
export async function remoteApiRequest(
  path: string,
  method: 'GET' | 'POST' | 'PUT' | 'DELETE',
  options: { token?: string; body?: object } = {},
): Promise<{ status: number; body: Record<string, unknown> }> {
  const reply = await ask(path, method, options);
  return { status: reply.status, body: jsonOf(reply) ?? {} };
}

/** The sign-in token that the web service issued at the last sign-in here. */
export async function getRemoteToken(userId: number): Promise<string | null> {
  const account = await getDatabase().get<{ remote_token: string | null }>(
    'SELECT remote_token FROM users WHERE id = ?',
    [userId],
  );
  return readableSecret(account?.remote_token, '[Auth] Failed to decrypt remote token:');
}

async function checkCredentials(credentials: Credentials): Promise<Record<string, unknown>> {
  const reply = await ask('/api/auth/login', 'POST', { body: credentials });
  const answer = jsonOf(reply);
  if (!answer) throw new Error('Răspuns invalid de la server');
  if (reply.status >= 400) {
    const message = textOf(answer.error) || 'Eroare autentificare';
    throw new Refusal(message.includes('incorectă') ? 401 : 500, message);
  }
  // Some networks answer every address with a page of their own.
  if (!answer.needs2FA && !answer.user && !answer.token) throw new Error('Răspuns invalid de la server');
  return answer;
}

/** Null when the web service gives no profile: the sign-in's own record stands in then. */
async function readProfile(token: string | null): Promise<Record<string, unknown> | null> {
  try {
    const reply = await ask('/api/auth/me', 'GET', token ? { token } : {});
    return reply.ok ? jsonOf(reply) : null;
  } catch (error) {
    console.error('[Auth] Profile of the web service not read:', messageOf(error));
    return null;
  }
}

async function storeCopy(
  email: string,
  copy: {
    password_hash: string;
    name: string;
    remote_token: string | null;
    totp_enabled: number;
  } & Firm,
): Promise<number> {
  const columns = { ...copy, is_active: 1, email_verified: 1 };
  const known = await findAccount(email);
  if (!known) return insertAccount({ email, ...columns });
  await changeAccount(known.user.id, columns);
  forgetAccount(known.user.id);
  return known.user.id;
}

/** The web service has switched already; the next sign-in sets the copy right when this fails. */
async function mirrorTwoStep(userId: number, on: boolean): Promise<void> {
  try {
    await changeAccount(userId, { totp_enabled: on ? 1 : 0, totp_secret: null });
  } catch (error) {
    console.error('[Auth] Two-step state not copied:', messageOf(error));
  }
}

async function ask(
  path: string,
  method: 'GET' | 'POST' | 'PUT' | 'DELETE',
  { token, body }: { token?: string; body?: object },
): Promise<OutsideReply> {
  try {
    const headers = token ? { Authorization: `Bearer ${token}` } : undefined;
    return await webService.call(path, { method, body, headers });
  } catch (error) {
    const silent = error instanceof OutsideError && error.failure === 'late';
    throw new Error(
      silent
        ? 'Serverul nu răspunde. Verifică conexiunea la internet.'
        : 'Nu se poate conecta la server. Verifică conexiunea la internet.',
      { cause: error },
    );
  }
}

function jsonOf(reply: OutsideReply): Record<string, unknown> | null {
  try {
    return asRecord(reply.json());
  } catch {
    return null;
  }
}
