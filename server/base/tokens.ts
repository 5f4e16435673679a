import { createHmac, randomUUID, timingSafeEqual } from 'node:crypto';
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
 * Short-lived tokens for one purpose each, told apart by `t` (the authorisation state by `purpose`).
 * None of them is a sign-in token, and none is accepted where another kind belongs.
 */
const linkKinds = {
  /** Opens the application from the eQuillon portal, once. */
  sso: { t: 'sso' },
  /** Comes back from the tax authority's certificate sign-in. */
  efacturaState: { purpose: 'efactura' },
  /** Tells the browser in which that sign-in began. */
  efacturaBrowser: { t: 'efbrowser' },
  /** Reads who holds a certificate. */
  whoami: { t: 'whoami' },
  /** Shows one PDF report of one import. */
  report: { t: 'extpdf' },
  /** Shows the PDF of one e-invoice. */
  invoice: { t: 'efpdf' },
  /** Stops the mails after sign-up. */
  followups: { t: 'followups' },
} as const;

export type LinkKind = keyof typeof linkKinds;

/*
 * An account that got another password takes nothing that was issued for it before the second `from`.
 */

/** A sign-in token, valid for 7 days. No two are alike, so that each can be ended alone. */
export function generateToken(user: { id: number; email: string; role: string }, from = 0): string {
  const { id, email, role } = user;
  return sign({ id, email, role, jti: randomUUID(), iat: issueTime(from) }, 7 * 24 * 3600);
}

/** The claims of a sign-in token; fails for every other token. */
export function verifyToken(token: unknown): SessionClaims {
  const claims = read(token);
  if (!Number.isSafeInteger(claims.id) || 't' in claims || 'purpose' in claims) {
    throw new Error('Nu este un token de autentificare');
  }
  return claims as unknown as SessionClaims;
}

export function signLink(kind: LinkKind, claims: Record<string, unknown>, seconds: number, from = 0): string {
  return sign({ ...claims, ...linkKinds[kind], iat: issueTime(from) }, seconds);
}

/** The claims of a link; null for a good token of another kind. Fails when it is expired or not ours. */
export function readLink(kind: LinkKind, token: unknown): Record<string, unknown> | null {
  const claims = read(token);
  const isOfKind = Object.entries(linkKinds[kind]).every(([name, value]) => claims[name] === value);
  return isOfKind ? claims : null;
}

const day = 86_400_000;

/** Opens the audit report of one import for a day: the import, the end in milliseconds, and their signature. */
export function signPdfToken(importId: number, from = 0): string {
  const until = Math.max(Date.now(), from * 1000) + day;
  return `${importId}:${until}:${pdfSignature(`${importId}:${until}`)}`;
}

/** The second in which the link was issued; null when it is not one to this import, or has run out. */
export function verifyPdfToken(token: string, importId: string): { iat: number } | null {
  const [id = '', until = '', signature = '', ...more] = token.split(':');
  if (more.length > 0 || id !== importId || !/^\d+$/.test(until) || Date.now() > Number(until)) return null;
  const expected = Buffer.from(pdfSignature(`${id}:${until}`));
  const given = Buffer.from(signature);
  const isOurs = given.length === expected.length && timingSafeEqual(given, expected);
  return isOurs ? { iat: Math.floor((Number(until) - day) / 1000) } : null;
}

function pdfSignature(text: string): string {
  return createHmac('sha256', secret()).update(text).digest('hex').slice(0, 32);
}

function issueTime(from: number): number {
  return Math.max(Math.floor(Date.now() / 1000), from);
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
