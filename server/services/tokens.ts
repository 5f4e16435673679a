import jwt from 'jsonwebtoken';
import { required, settings } from '../config/settings.ts';

/** The claims of a signed-in user. */
export interface SessionClaims {
  id: number;
  email: string;
  role: string;
  iat: number;
  exp: number;
}

/**
 * Short-lived tokens for one purpose each, told apart by `t` (the OAuth state by `purpose`).
 * None of them is a sign-in token, and none is accepted where another kind belongs.
 */
const linkKinds = {
  sso: { t: 'sso' },
  efacturaState: { purpose: 'efactura_oauth' },
  whoami: { t: 'whoami' },
  document: { t: 'doc' },
  invoice: { t: 'inv' },
} as const;

export type LinkKind = keyof typeof linkKinds;

/** A sign-in token, valid for 7 days. */
export function signSession(user: { id: number; email: string; role: string }): string {
  return sign({ id: user.id, email: user.email, role: user.role }, 7 * 24 * 3600);
}

/** The claims of a sign-in token; fails for every other token. */
export function readSession(token: string): SessionClaims {
  const claims = read(token);
  if (!Number.isSafeInteger(claims.id) || 't' in claims || 'purpose' in claims) {
    throw new Error('Nu este un token de autentificare');
  }
  return claims as unknown as SessionClaims;
}

export function signLink(kind: LinkKind, claims: Record<string, unknown>, seconds: number): string {
  return sign({ ...claims, ...linkKinds[kind] }, seconds);
}

/** The claims of a link token; fails unless it is of exactly this kind. */
export function readLink(kind: LinkKind, token: string): Record<string, unknown> {
  const claims = read(token);
  for (const [name, value] of Object.entries(linkKinds[kind])) {
    if (claims[name] !== value) throw new Error('Token de alt tip');
  }
  return claims;
}

function sign(claims: Record<string, unknown>, seconds: number): string {
  return jwt.sign(claims, secret(), { algorithm: 'HS256', expiresIn: seconds });
}

function read(token: unknown): Record<string, unknown> {
  if (typeof token !== 'string') throw new Error('Token lipsă');
  const claims = jwt.verify(token, secret(), { algorithms: ['HS256'] });
  if (typeof claims === 'string') throw new Error('Token fără conținut');
  return claims;
}

function secret(): string {
  return required(settings.jwtSecret, 'JWT_SECRET');
}
