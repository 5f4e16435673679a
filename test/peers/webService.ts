import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

/** An account on the public web service. */
export interface RemoteAccount {
  id: number;
  email: string;
  password: string;
  name: string | null;
  /** The one code that its second step takes; none when it is off. */
  code?: string;
}

export type WebServiceFault =
  /** Takes requests and never answers. */
  | 'silent'
  /** A page instead of JSON, as a hotel's network or a proxy sends. */
  | 'page'
  /** As 'page', but only for the profile. */
  | 'no profile'
  /** Sign-in tokens have run out. */
  | 'expired';

/** The public web service as the desktop setting meets it: sign-in, profile and the two-step operations. */
export async function startWebService(...accounts: RemoteAccount[]) {
  const service = {
    url: '',
    accounts,
    fault: null as WebServiceFault | null,
    close: () => new Promise<void>((resolve) => server.close(() => resolve()).closeAllConnections()),
  };
  const routes: Record<string, (request: Asked) => Reply> = {
    'POST /api/auth/login': signIn,
    'GET /api/auth/me': signedIn(profileOf),
    'POST /api/auth/2fa/setup': signedIn((account) =>
      account.code
        ? refusal(400, '2FA este deja activat')
        : { secret: 'JBSWY3DPEHPK3PXP', qr: 'data:image/png;base64,' },
    ),
    'POST /api/auth/2fa/verify': signedIn((account, { code }) => {
      if (code !== '123456') return refusal(400, 'Cod invalid. Încearcă din nou.');
      account.code = code;
      return { success: true };
    }),
    'POST /api/auth/2fa/disable': signedIn((account, { password }) => {
      if (password !== account.password) return refusal(401, 'Parolă incorectă');
      delete account.code;
      return { success: true };
    }),
  };
  const server = createServer((request, response) => void answer(request, response));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  service.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return service;

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const body = JSON.parse((await text(request)) || '{}') as Asked['body'];
    if (service.fault === 'silent') return;
    const isProfile = request.url === '/api/auth/me';
    if (service.fault === 'page' || (service.fault === 'no profile' && isProfile)) {
      response.writeHead(200, { 'Content-Type': 'text/html' }).end('<h1>Bine ați venit</h1>');
      return;
    }
    const token = request.headers.authorization?.replace('Bearer ', '');
    const reply = routes[`${request.method} ${request.url}`]?.({ token, body }) ?? refusal(404, 'Necunoscut');
    const { status = 200, ...content } = reply;
    response.writeHead(Number(status), { 'Content-Type': 'application/json' }).end(JSON.stringify(content));
  }

  function signIn({ body }: Asked): Reply {
    const account = accounts.find(({ email }) => email === String(body.email).toLowerCase());
    if (!account || account.password !== body.password) return refusal(401, 'Email sau parolă incorectă');
    if (account.code && !body.totpCode) return { needs2FA: true, email: body.email };
    if (account.code && account.code !== body.totpCode) {
      return { ...refusal(401, 'Cod 2FA invalid'), code: 'INVALID_2FA' };
    }
    return { user: profileOf(account), token: `token of ${account.email}` };
  }

  function signedIn(work: (account: RemoteAccount, body: Asked['body']) => Reply) {
    return ({ token, body }: Asked): Reply => {
      const account = accounts.find(({ email }) => token === `token of ${email}`);
      if (!account || service.fault === 'expired') return refusal(401, 'Token invalid sau expirat');
      return work(account, body);
    };
  }
}

interface Asked {
  token: string | undefined;
  body: Record<string, unknown>;
}

type Reply = Record<string, unknown>;

function profileOf({ id, email, name, code }: RemoteAccount): Reply {
  return { id, email, name, role: 'admin', totp_enabled: code ? 1 : 0 };
}

function refusal(status: number, error: string): Reply {
  return { status, error };
}
