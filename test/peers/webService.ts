/*
 * Answers the routes for sign-in, profile, password, second step and e-invoice registration from
 * an array of accounts held in memory. `signIn` gives out a token computed from the account, and
 * `signedIn` wraps the other handlers, finding the account whose current token equals the one
 * sent. Handlers change the account objects themselves, so later requests and the test that passed
 * them in see the result. The returned peer also carries switches that a test can turn between
 * requests.
 */
import type { EfacturaClient } from '../../contract/efactura.ts';
import { startPeer, type Answer, type Asked } from './peer.ts';

/** In place of the QR code. */
const onePixel =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/** An account on the public web service. */
export interface RemoteAccount {
  id: number;
  email: string;
  password: string;
  name: string | null;
  company_name?: string;
  cui?: string;
  /** The one code that its second step takes; none when it is off. */
  code?: string;
  /** Grows with each new password, which ends the sign-ins before it. */
  changes?: number;
}

/** The public web service as the desktop setting meets it: sign-in, profile and the two-step operations. */
export async function startWebService(...accounts: RemoteAccount[]) {
  const peer = await startPeer({
    'POST /api/auth/login': signIn,
    'GET /api/auth/me': signedIn((account) =>
      service.noProfile ? { text: '<h1>Bine ați venit</h1>' } : { json: profileOf(account) },
    ),
    'PUT /api/auth/profile': signedIn((account, { name, companyName, cui }) => {
      // A field that the body leaves out is overwritten with undefined, so a caller has to send
      // all three.
      Object.assign(account, { name, company_name: companyName, cui });
      return { json: { success: true } };
    }),
    'PUT /api/auth/change-password': signedIn((account, { currentPassword, newPassword }) => {
      if (currentPassword !== account.password) return refusal(401, 'Parola curentă este incorectă');
      account.password = String(newPassword);
      // Counted before `tokenOf` runs below, so the answer carries the new token while the one
      // used for this request no longer matches.
      account.changes = (account.changes ?? 0) + 1;
      return { json: { success: true, token: tokenOf(account) } };
    }),
    'POST /api/auth/2fa/setup': signedIn((account, { password }) => {
      if (password !== account.password) return refusal(401, 'Parolă incorectă');
      if (account.code) return refusal(400, '2FA este deja activat');
      return { json: { secret: 'JBSWY3DPEHPK3PXP', qr: onePixel } };
    }),
    'POST /api/auth/2fa/verify': signedIn((account, { code }) => {
      if (code !== '123456') return refusal(400, 'Cod invalid. Încearcă din nou.');
      account.code = code;
      return { json: { success: true } };
    }),
    'POST /api/auth/2fa/disable': signedIn((account, { password }) => {
      if (password !== account.password) return refusal(401, 'Parolă incorectă');
      // Without a code `signIn` skips the second step, and the profile reports `totp_enabled` as
      // 0.
      delete account.code;
      return { json: { success: true } };
    }),
    'GET /api/efactura/desktop-credentials': signedIn(() =>
      service.efactura
        ? { json: service.efactura }
        : refusal(400, 'e-Factura nu este configurată pe server.'),
    ),
  });
  // The same object as `peer`. Handlers read its switches at each request, so a change counts from
  // the next answer on.
  const service = Object.assign(peer, {
    accounts,
    /** Sign-in tokens have run out. */
    expired: false,
    /** A page in place of the profile. */
    noProfile: false,
    /** Its registration for e-invoices, which it shares with desktop installations. */
    efactura: null as EfacturaClient | null,
  });
  return service;

  function signIn({ json }: Asked): Answer {
    // Only the address that was sent is put in small letters, so accounts must be given theirs
    // that way.
    const account = accounts.find(({ email }) => email === String(json.email).toLowerCase());
    if (!account || account.password !== json.password) return refusal(401, 'Email sau parolă incorectă');
    // Comes after the password check: a right password without a code is told to ask for one, and
    // gets no token yet.
    if (account.code && !json.totpCode) return { json: { needs2FA: true, email: json.email } };
    if (account.code && account.code !== json.totpCode) {
      return { status: 401, json: { error: 'Cod 2FA invalid', code: 'INVALID_2FA' } };
    }
    return { json: { user: profileOf(account), token: tokenOf(account) } };
  }

  function signedIn(work: (account: RemoteAccount, body: Asked['json']) => Answer) {
    return ({ headers, json }: Asked): Answer => {
      // No list of tokens is kept: each account's token is computed anew and compared with the
      // whole header.
      const account = accounts.find((one) => headers.authorization === `Bearer ${tokenOf(one)}`);
      if (!account || service.expired) return refusal(401, 'Token invalid sau expirat');
      return work(account, json);
    };
  }
}

/**
 * With `changes` missing or 0 the token has no ending; after the first new password it ends in
 * "after change 1". Accounts need different emails, or they would share a token.
 */
function tokenOf({ email, changes }: RemoteAccount): string {
  return `token of ${email}${changes ? ` after change ${changes}` : ''}`;
}

/**
 * Leaves out the password, and tells of the code only whether there is one.
 */
function profileOf({ id, email, name, company_name, cui, code }: RemoteAccount) {
  return { id, email, name, company_name, cui, role: 'admin', totp_enabled: code ? 1 : 0 };
}

function refusal(status: number, error: string): Answer {
  return { status, json: { error } };
}
