/*
 * Serves three e-invoice addresses to browsers that are known by a signed token instead of a
 * session. The callback trades ANAF's code for a stored signature and, where a whoami link can be
 * built, sends the browser on to it. There the headers that describe the client certificate are
 * used to name the user's signatures. The PDF route shows the one invoice its token names. Tokens
 * are read through claimsOf, whose callers must tell apart claims, null and "expired".
 */
import type { EfacturaPublicRoutes } from '../../../contract/efactura.ts';
import type { Download, Leaving } from '../../../contract/replies.ts';
import { readLink, type LinkKind } from '../../base/tokens.ts';
import { settings } from '../../config/settings.ts';
import { stillCounts } from '../../services/accounts/activeAccounts.ts';
import { exchangeCodeAndSave } from '../../services/efactura/signatures.ts';
import { buildWhoamiLink, nameSignatures, usualPath } from '../../services/efactura/whoami.ts';
import { isSameSecret } from '../../base/secrets.ts';
import { cookieIn } from '../../utils/cookies.ts';
import { messageOf, toldMessage } from '../../utils/errors.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { connectionCookie } from '../api/efactura.ts';
import { invoicePdf } from '../api/efacturaArchive.ts';
import { idOf } from '../frame/fields.ts';
import { routesOf, type ReplyWriter, type RequestTo } from '../frame/routes.ts';

/** E-invoices without a sign-in: whose they are, signed links tell. */
export const efacturaPublicRoutes = routesOf<EfacturaPublicRoutes>({
  'GET /efactura/callback': endConnection,
  'GET /efactura/whoami': handleWhoami,
  'GET /efactura/pdf/:token': showInvoice,
});

/**
 * The visitor is a browser in the middle of a redirect, so a failure also ends in a page of the
 * application, with the text in its error parameter. Refusals are expected outcomes and stay out
 * of the log.
 */
async function endConnection(request: RequestTo<'GET /efactura/callback'>): Promise<ReplyWriter<Leaving>> {
  try {
    return leaveTo(await connect(request));
  } catch (error) {
    if (!(error instanceof Refusal)) console.error('[eFactura Callback Error]', messageOf(error));
    const told = toldMessage(error) || 'Eroare la conectarea SPV.';
    return leaveTo(`/app/efactura?error=${encodeURIComponent(told)}`);
  }
}

/** Stores the new signature; gives the page to go on to. */
async function connect({ query, headers }: RequestTo<'GET /efactura/callback'>): Promise<string> {
  // In OAuth a declined sign-in comes back with an error and no code. Read later, it would be
  // reported as an incomplete answer.
  if (textOf(query.error)) throw new Refusal(400, textOf(query.error));
  const [code, state] = [textOf(query.code), textOf(query.state)];
  if (!code || !state) throw new Refusal(400, 'Răspuns incomplet de la ANAF (lipsește code/state).');
  // A leading "cv." is not part of the token: "cv.abc" is read as "abc", and a state without it is
  // read whole.
  const claims = claimsOf('efacturaState', state.replace(/^cv\./, ''));
  if (claims === 'expired') {
    throw new Refusal(400, 'Sesiunea de conectare a expirat. Reia conectarea din aplicație.');
  }
  const userId = idOf(claims?.uid);
  // Whoever follows somebody else's link must not put his certificate into that account.
  const browser = claimsOf('efacturaBrowser', cookieIn(headers.cookie, connectionCookie));
  // The state and the browser's cookie must name the same user. A missing or expired cookie
  // refuses just as a different uid does.
  if (!claims || !userId || !browser || browser === 'expired' || browser.uid !== userId) {
    throw new Refusal(400, 'State invalid.');
  }
  // An authorisation code is good for one exchange, so it is spent only after the checks above.
  await exchangeCodeAndSave(userId, code, { contId: idOf(claims.cont_id), label: textOf(claims.label) });
  const connected = '/app/efactura?connected=1';
  // The signature is stored by now; without a whoami link the browser simply goes to the page that
  // reports the connection.
  return buildWhoamiLink(userId, connected) ?? connected;
}

async function handleWhoami(request: RequestTo<'GET /efactura/whoami'>): Promise<ReplyWriter<Leaving>> {
  // Through the application's own address anybody could send these headers.
  const { proxySecret } = settings.whoami;
  // An unset secret closes the route to everybody. The bare 404 does not tell which of the two
  // checks failed.
  if (!proxySecret || !isSameSecret(request.get('X-Whoami-Secret') ?? '', proxySecret)) {
    return (response) => response.status(404).end();
  }
  const claims = claimsOf('whoami', request.query.t);
  if (claims === 'expired') return refuse('Linkul a expirat. Reia acțiunea din Setări.');
  if (!claims) return refuse('Link invalid');
  try {
    // The path is joined straight onto appBaseUrl. Without its leading slash it would run into the
    // host name, so such a value gives way to usualPath.
    const path = textOf(claims.d).startsWith('/') ? textOf(claims.d) : usualPath;
    const outcome = await nameSignatures(Number(claims.uid), {
      subject: request.get('X-SSL-Client-DN') ?? '',
      serial: request.get('X-SSL-Client-Serial') ?? '',
    });
    // A path such as "/app/efactura?connected=1" already has a query and gets "&whoami=…"; one
    // without a query gets "?whoami=…".
    return leaveTo(`${settings.appBaseUrl}${path}${path.includes('?') ? '&' : '?'}whoami=${outcome}`);
  } catch (error) {
    console.error('[eFactura whoami]', messageOf(error));
    return leaveTo(`${settings.appBaseUrl}${usualPath}?whoami=err`);
  }
}

async function showInvoice({
  params,
}: RequestTo<'GET /efactura/pdf/:token'>): Promise<ReplyWriter<Download>> {
  const claims = claimsOf('invoice', params.token);
  if (claims === 'expired') throw closed();
  const [userId, id] = [idOf(claims?.uid), idOf(claims?.inv)];
  // A token of another kind arrives here as null claims, which leave no ids, and so gets 400
  // instead of the 401 for expired links.
  if (!userId || !id) throw new Refusal(400, 'Token invalid');
  // A good signature is not enough: the account must still count, judged by its id and the time
  // the token was issued.
  if (!(await stillCounts({ id: userId, iat: Number(claims?.iat) }))) throw closed();
  return invoicePdf(userId, id);
}

const closed = () => new Refusal(401, 'Link expirat sau invalid. Generați un link nou.');

function refuse(text: string): ReplyWriter<Leaving> {
  return (response) => response.status(403).type('text/plain; charset=utf-8').end(text);
}

function leaveTo(address: string): ReplyWriter<Leaving> {
  return (response) => response.redirect(address);
}

/** Null for a good token of another kind. */
function claimsOf(kind: LinkKind, token: unknown): Record<string, unknown> | null | 'expired' {
  // Whatever readLink throws comes out as "expired", so callers need no try of their own.
  try {
    return readLink(kind, token);
  } catch {
    return 'expired';
  }
}
