/*
 * Lets a signed-in user connect, rename and drop the signatures for e-invoices, and switch
 * verification on or off. The route table hands each request to a handler below, which throws a
 * Refusal when it cannot go on. A connection begins in one of two ways: in the browser, with a
 * signed state and a cookie, or on a desktop installation, where the code is posted to the server.
 * Signature ids taken from a request pass through ownSignature with the user's id before they are
 * used.
 */
import type { NextFunction, Request, Response } from 'express';
import type { EfacturaConnectionRoutes } from '../../../contract/efactura.ts';
import { signLink } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { getRemoteToken } from '../../services/accounts/webAccount.ts';
import { countMessages, syncedFirms, unfetchedInvoices } from '../../services/efactura/archive.ts';
import { buildAuthorizeUrl, cfg, isConfigured } from '../../services/efactura/authorisation.ts';
import { loadDesktopEfacturaCredentials } from '../../services/efactura/desktopCredentials.ts';
import {
  exchangeCodeAndSave,
  getConturi,
  ownSignature,
  removeSignature,
  renameSignature,
  type Wanted,
} from '../../services/efactura/signatures.ts';
import { buildWhoamiLink } from '../../services/efactura/whoami.ts';
import { cutText } from '../../utils/cutText.ts';
import { messageOf } from '../../utils/errors.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, idOf, writtenText } from '../frame/fields.ts';
import { routesOf, type ReplyWriter, type RequestTo } from '../frame/routes.ts';

/** The signatures through which the user's e-invoices come; all of it behind the gate. */
export const efacturaRoutes = routesOf<EfacturaConnectionRoutes>({
  'GET /efactura/status': showStatus,
  'POST /efactura/verify-settings': switchVerification,
  'POST /efactura/connect': startConnection,
  'GET /efactura/desktop-credentials': handOutCredentials,
  'GET /efactura/desktop-available': sayIfAvailable,
  'POST /efactura/desktop-authorize-url': authorizeOnDesktop,
  'POST /efactura/desktop-connect': connectOnDesktop,
  'PUT /efactura/conturi/:id': nameSignature,
  'DELETE /efactura/conturi/:id': dropSignature,
  'GET /efactura/whoami-link': linkToCertificate,
});

/** The addresses that are let in; "*" stands for everybody. */
const EFACTURA_BETA_EMAILS = settings.efacturaBetaEmails
  .split(',')
  .map((email) => email.trim().toLowerCase())
  .filter((email) => email !== '');

export async function efacturaBetaGate(
  request: Request,
  _response: Response,
  next: NextFunction,
): Promise<void> {
  // With "*" in the list the database is not asked at all.
  if (!EFACTURA_BETA_EMAILS.includes('*')) {
    const account = await getDatabase().get<{ email: string }>('SELECT email FROM users WHERE id = ?', [
      signedInUser(request).id,
    ]);
    // A user whose row is gone is refused too. The list was put in lower case when it was read, so
    // the stored address must be as well.
    if (!account || !EFACTURA_BETA_EMAILS.includes(account.email.toLowerCase())) {
      throw new Refusal(
        403,
        'Modulul e-Factura este în testare și nu este încă disponibil pentru contul tău.',
      );
    }
  }
  next();
}

/** Says in which browser a connection began: only that one may end it. */
export const connectionCookie = 'cv_efactura';
/**
 * One lifetime, 900 seconds, for the signed state, the signed browser value and the cookie, so
 * that none outlives the others.
 */
const connectionSeconds = 15 * 60;

async function showStatus(request: RequestTo<'GET /efactura/status'>) {
  const userId = signedInUser(request).id;
  // Comes before isConfigured is asked. A failure is only logged, because the page must still show
  // the signatures and invoices already stored.
  await loadDesktopEfacturaCredentials(userId).catch((error: unknown) => {
    console.warn('[eFactura] Credentials not loaded:', messageOf(error));
  });
  const user = await getDatabase().get<{ efactura_verify_enabled: number | null }>(
    'SELECT efactura_verify_enabled FROM users WHERE id = ?',
    [userId],
  );
  const conturi = await getConturi(userId);
  // Both dates are those of the first signature that getConturi returns, even where there are
  // several, and null where there is none.
  return {
    configured: isConfigured(),
    connected: conturi.length > 0,
    conturi,
    connected_at: conturi[0]?.connected_at ?? null,
    access_expires_at: conturi[0]?.access_expires_at ?? null,
    verify_enabled: Boolean(user?.efactura_verify_enabled),
    firms: await syncedFirms(userId),
    counts: await countMessages(userId),
    nedescarcate: await unfetchedInvoices(userId),
  };
}

/**
 * A missing field, null or 0 switches it off. The column holds 1 or 0, and the reply repeats what
 * was stored.
 */
async function switchVerification(request: RequestTo<'POST /efactura/verify-settings'>) {
  const enabled = Boolean(fieldsOf(request).enabled);
  await getDatabase().run('UPDATE users SET efactura_verify_enabled = ? WHERE id = ?', [
    enabled ? 1 : 0,
    signedInUser(request).id,
  ]);
  return { enabled };
}

/**
 * Returns a writer in place of plain data, because the reply has to set a cookie beside its JSON.
 * The same uid is signed into the state and into the cookie, each under its own purpose.
 */
async function startConnection(
  request: RequestTo<'POST /efactura/connect'>,
): Promise<ReplyWriter<{ url: string }>> {
  if (!isConfigured()) throw new Refusal(400, 'e-Factura nu este configurată pe acest server.');
  const uid = signedInUser(request).id;
  const { contId, label } = await signatureWanted(request);
  // Only what was given becomes a claim: user 7 with the label "Birou" signs { uid: 7, label:
  // "Birou" }, and an empty label leaves just the uid.
  const claims = { uid, ...(contId && { cont_id: contId }), ...(label && { label }) };
  const url = buildAuthorizeUrl(`cv.${signLink('efacturaState', claims, connectionSeconds)}`);
  // "lax" still sends the cookie when another site leads the browser back here by a link or
  // redirect, which "strict" would prevent. The cookie goes only to addresses under its path, and
  // maxAge wants milliseconds: 900,000.
  return (response) =>
    response
      .cookie(connectionCookie, signLink('efacturaBrowser', { uid }, connectionSeconds), {
        httpOnly: true,
        sameSite: 'lax',
        secure: request.secure,
        path: '/api/public/efactura',
        maxAge: connectionSeconds * 1000,
      })
      .json({ url });
}

/** The signature to authorise again, which goes before a name for a new one. */
async function signatureWanted(request: Request): Promise<Wanted> {
  const { cont_id, label } = fieldsOf(request);
  // A cont_id wins over a label sent with it. Labels for new signatures are cut at 100.
  if (cont_id) return { contId: await ownSignature(signedInUser(request).id, idOf(cont_id)) };
  return { label: cutText(writtenText(label), 100) };
}

/**
 * The two refusals come first, so the configuration is neither handed out by a desktop
 * installation nor sent while incomplete. The log keeps who received it.
 */
function handOutCredentials(request: RequestTo<'GET /efactura/desktop-credentials'>) {
  if (settings.desktop) throw new Refusal(404, 'Doar pe server.');
  if (!isConfigured()) throw new Refusal(400, 'e-Factura nu este configurată pe server.');
  const { id, email } = signedInUser(request);
  console.log(`[eFactura] desktop-credentials livrate către user ${id} (${email})`);
  return cfg();
}

/**
 * Tells only whether a remote token exists for the user, not the token itself.
 */
async function sayIfAvailable(request: RequestTo<'GET /efactura/desktop-available'>) {
  onDesktopOnly('Doar în aplicația desktop.');
  return { available: Boolean(await getRemoteToken(signedInUser(request).id)) };
}

async function authorizeOnDesktop(request: RequestTo<'POST /efactura/desktop-authorize-url'>) {
  onDesktopOnly('Doar în aplicația desktop.');
  // Must precede buildAuthorizeUrl, which needs the configuration. Unlike in showStatus, a failure
  // here ends the request.
  await loadDesktopEfacturaCredentials(signedInUser(request).id);
  return { url: buildAuthorizeUrl('desktop') };
}

async function connectOnDesktop(request: RequestTo<'POST /efactura/desktop-connect'>) {
  onDesktopOnly('Disponibil doar în aplicația desktop.');
  const userId = signedInUser(request).id;
  await loadDesktopEfacturaCredentials(userId);
  const code = writtenText(fieldsOf(request).code).trim();
  if (code === '') throw new Refusal(400, 'Lipsește codul de autorizare.');
  // The arguments are worked out before the call, so a refused cont_id stops the request before
  // the authorisation code, which can be used once, is spent.
  const cont = await exchangeCodeAndSave(userId, code, await signatureWanted(request));
  return { ok: true, cont } as const;
}

/**
 * Answers 404, as if the route did not exist on a server.
 */
function onDesktopOnly(refusal: string): void {
  if (!settings.desktop) throw new Refusal(404, refusal);
}

async function nameSignature(request: RequestTo<'PUT /efactura/conturi/:id'>) {
  const userId = signedInUser(request).id;
  // Ownership is settled first; only then is the name looked at. A name of blanks alone counts as
  // empty after trimming.
  const id = await ownSignature(userId, idOf(request.params.id));
  const label = writtenText(fieldsOf(request).label).trim();
  if (label === '') throw new Refusal(400, 'Numele nu poate fi gol');
  await renameSignature(userId, id, label);
  return { ok: true } as const;
}

async function dropSignature(request: RequestTo<'DELETE /efactura/conturi/:id'>) {
  const userId = signedInUser(request).id;
  // The inner call runs first, so nothing is removed if ownSignature refuses.
  await removeSignature(userId, await ownSignature(userId, idOf(request.params.id)));
  return { ok: true } as const;
}

function linkToCertificate(request: RequestTo<'GET /efactura/whoami-link'>) {
  const dest = textOf(request.query.dest);
  const url = buildWhoamiLink(signedInUser(request).id, dest.startsWith('/') ? dest : undefined);
  // 501 says that this server lacks the function, not that the request was wrong.
  if (!url) throw new Refusal(501, 'Citirea certificatului nu este configurată pe acest server');
  return { url };
}
