/*
 * Builds the address where the browser signs in, and trades the code that comes back, or later a
 * refresh token, for tokens. Both trades share one request, which identifies the client in its
 * Basic header and sorts the failures: `RefusedGrant` where a new sign-in is needed, other errors
 * for the rest. Without complete settings `cfg` throws, so whoever wants an answer instead of an
 * exception asks `isConfigured`.
 */
import type { EfacturaClient } from '../../../contract/efactura.ts';
import { accepted } from '../../base/outside/httpClient.ts';
import { outsideService } from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { textOf } from '../../utils/records.ts';
import { plainAnswer } from './plainAnswer.ts';

/** The tax authority's sign-in with a certificate, which gives access to e-invoices. */
export interface TokenAnswer {
  access_token: string;
  refresh_token?: string;
  /** Seconds. */
  expires_in?: number;
}

/** The tax authority takes a code or a token no more: only the certificate brings new ones. */
export class RefusedGrant extends Error {}

export function isConfigured(): boolean {
  const { clientId, clientSecret, redirectUri } = settings.efactura;
  return Boolean(clientId && clientSecret && redirectUri);
}

/** Where the browser signs in; `state` comes back with it. */
export function buildAuthorizeUrl(state: string): string {
  const { clientId, redirectUri } = cfg();
  const query = new URLSearchParams({
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri,
    token_content_type: 'jwt',
    state,
  });
  return `${login.address}${oauthPath}/authorize?${query}`;
}

/**
 * OAuth wants the same redirect address here as in the authorize request; both take it from `cfg`.
 */
export function exchangeCode(code: string): Promise<TokenAnswer> {
  return tokenRequest({ grant_type: 'authorization_code', code, redirect_uri: cfg().redirectUri });
}

export function renewTokens(refresh_token: string): Promise<TokenAnswer> {
  return tokenRequest({ grant_type: 'refresh_token', refresh_token });
}

const login = outsideService({
  name: 'Autorizarea e-Factura (ANAF)',
  address: () => settings.outside.efacturaLogin,
  timeout: 60_000,
});
const oauthPath = '/anaf-oauth2/v1';

export function cfg(): EfacturaClient {
  const { clientId, clientSecret, redirectUri } = settings.efactura;
  if (!clientId || !clientSecret || !redirectUri) {
    throw new Error(
      'e-Factura nu este configurată pe acest server (EFACTURA_CLIENT_ID/SECRET/REDIRECT_URI).',
    );
  }
  return { clientId, clientSecret, redirectUri };
}

async function tokenRequest(parameters: Record<string, string>): Promise<TokenAnswer> {
  const { clientId, clientSecret } = cfg();
  const reply = await login.call(`${oauthPath}/token`, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/x-www-form-urlencoded',
      Authorization: `Basic ${Buffer.from(`${clientId}:${clientSecret}`).toString('base64')}`,
    },
    body: new URLSearchParams({ ...parameters, token_content_type: 'jwt' }),
  });
  // An outage is told as such, whatever page comes with it.
  if (reply.status === 429 || reply.status >= 500) accepted(reply, login.name);
  const answer = plainAnswer(reply);
  // Text instead of fields, such as an error page; its first 200 characters go into the message.
  if (typeof answer === 'string') {
    throw new Error(`Răspuns neașteptat de la ANAF (${reply.status}): ${answer.slice(0, 200)}`);
  }
  const { access_token, refresh_token, expires_in, error, error_description } = answer;
  // A good status alone is not enough: an `error` field or a missing access token also counts as
  // failure.
  if (!reply.ok || error || !textOf(access_token)) {
    const told = `ANAF OAuth: ${textOf(error_description) || textOf(error) || reply.status}`;
    // Callers can tell by the class whether to ask for a new sign-in; a wrong client, for example,
    // stays a plain Error.
    throw ['invalid_grant', 'invalid_token', 'access_denied'].includes(textOf(error))
      ? new RefusedGrant(told)
      : new Error(told);
  }
  // "3600" becomes 3600; a missing, unreadable or zero lifetime becomes undefined, as does an
  // empty refresh token.
  return {
    access_token: textOf(access_token),
    refresh_token: textOf(refresh_token) || undefined,
    expires_in: Number(expires_in) || undefined,
  };
}
