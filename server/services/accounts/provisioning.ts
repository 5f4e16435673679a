import { randomBytes, randomUUID } from 'node:crypto';
import type { SafeUser } from '../../../contract/account.ts';
import { signLink } from '../../base/tokens.ts';
import { turnsOfEach } from '../../base/work/singleRuns.ts';
import { settings } from '../../config/settings.ts';
import { isDuplicateKey } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';
import { changeAccount, findAccount, findActiveAccount, insertAccount } from './accounts.ts';
import { makeApiKey, readApiKey } from './apiKeys.ts';
import { hashPassword } from './passwords.ts';

export interface ProvisionedPerson {
  email: string;
  name: string | null;
  companyName: string | null;
  cui: string | null;
}

/** One after the other for each address: two at once would each make a key, and only the later would open anything. */
const ofAddress = turnsOfEach();

/** The account of a person whom the portal knows, with its API key; a new one where there is none. */
export function provisionAccount(person: ProvisionedPerson) {
  return ofAddress(person.email, async () => {
    const created = !(await findAccount(person.email)) && (await addAccount(person));
    const account = await findAccount(person.email);
    if (!account) throw new Error('Contul a fost șters între timp');
    const { user, secrets } = account;
    refuseAdministrator(user);
    if (secrets.is_active !== 1) {
      throw new Refusal(409, 'Contul există dar este dezactivat. Contactați administratorul.');
    }
    if (secrets.email_verified !== 1) {
      // Whoever registered it never showed that the address is his, and knows its password.
      const password_hash = await randomPassword();
      await changeAccount(user.id, { email_verified: 1, password_hash });
    }
    const api_key = (await readApiKey(user.id)) ?? (await makeApiKey(user.id));
    return { user_id: user.id, api_key, created };
  });
}

/** Nobody is told the password: the person comes by the portal's link, or asks for a new one. */
async function addAccount({ email, name, companyName, cui }: ProvisionedPerson): Promise<boolean> {
  try {
    const password_hash = await randomPassword();
    await insertAccount({ email, password_hash, name, company_name: companyName, cui, email_verified: 1 });
    return true;
  } catch (error) {
    // Registered in this moment.
    if (isDuplicateKey(error)) return false;
    throw error;
  }
}

const randomPassword = () => hashPassword(randomBytes(24).toString('hex'), 10);

/** Whoever has the portal's key would have all accounts of this system with it. */
export function refuseAdministrator({ role }: SafeUser): void {
  if (role !== 'admin') return;
  throw new Refusal(403, 'Conturile de administrator nu se deschid din portal. Autentificați-vă cu parola.');
}

/** Opens the application once, within five minutes. */
export async function ssoLink(email: string): Promise<{ url: string; expires_in_seconds: number }> {
  const account = await findActiveAccount(email);
  if (!account) throw new Refusal(404, 'Utilizator inexistent. Apelați întâi /partner/provision.');
  refuseAdministrator(account.user);
  const seconds = 300;
  const token = signLink('sso', { uid: account.user.id, jti: randomUUID() }, seconds);
  const base = settings.publicBaseUrl || settings.webServiceUrl;
  return { url: `${base}/app/sso?token=${encodeURIComponent(token)}`, expires_in_seconds: seconds };
}
