import {
  createCipheriv,
  createDecipheriv,
  createHash,
  randomBytes,
  scryptSync,
  timingSafeEqual,
} from 'node:crypto';
import { required, settings } from '../config/settings.ts';
import { messageOf } from '../utils/errors.ts';

/**
 * Secrets that must be read again: Base64 of vector (12 bytes), tag (16) and AES-256-GCM ciphertext.
 * Null for an empty or absent secret.
 */
export function encryptSecret(plain: string | null | undefined): string | null {
  if (!plain) return null;
  const vector = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', secretsKey(), vector);
  const ciphertext = Buffer.concat([cipher.update(plain, 'utf8'), cipher.final()]);
  return Buffer.concat([vector, cipher.getAuthTag(), ciphertext]).toString('base64');
}

/** Fails when the text was altered or encrypted under another key; null when there is none. */
export function decryptSecret(stored: string | null | undefined): string | null {
  if (!stored) return null;
  const bytes = Buffer.from(stored, 'base64');
  if (bytes.length < 28) return null;
  const decipher = createDecipheriv('aes-256-gcm', secretsKey(), bytes.subarray(0, 12));
  decipher.setAuthTag(bytes.subarray(12, 28));
  try {
    return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString('utf8');
  } catch (cause) {
    throw new Error('Un secret salvat nu poate fi citit cu cheia de criptare din configurare', { cause });
  }
}

/** As `decryptSecret`, but what cannot be read counts as absent and leaves a line in the log. */
export function readableSecret(stored: string | null | undefined, logLine: string): string | null {
  try {
    return decryptSecret(stored);
  } catch (error) {
    console.error(logLine, messageOf(error));
    return null;
  }
}

/**
 * The tokens of e-Factura, in a form and under a key of their own: vector, tag and ciphertext, each in Base64, with
 * dots between them. An empty token is kept like any other.
 */
export function encryptToken(plain: string): string {
  const vector = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', tokenKey(), vector);
  const ciphertext = Buffer.concat([cipher.update(plain, 'utf8'), cipher.final()]);
  return [vector, cipher.getAuthTag(), ciphertext].map((part) => part.toString('base64')).join('.');
}

export function decryptToken(stored: string | null): string {
  const [vector, tag, ciphertext = ''] = (stored ?? '').split('.');
  if (!vector || !tag) throw new Error('Token invalid (format criptare)');
  try {
    const decipher = createDecipheriv('aes-256-gcm', tokenKey(), Buffer.from(vector, 'base64'), {
      authTagLength: 16,
    });
    decipher.setAuthTag(Buffer.from(tag, 'base64'));
    return Buffer.concat([decipher.update(ciphertext, 'base64'), decipher.final()]).toString('utf8');
  } catch (cause) {
    throw new Error('Tokenul salvat nu poate fi citit cu cheia de criptare din configurare', { cause });
  }
}

/** What only needs comparing is kept as this: SHA-256 in hexadecimal. */
export function hashSecret(secret: string): string {
  return createHash('sha256').update(secret, 'utf8').digest('hex');
}

function tokenKey(): Buffer {
  return createHash('sha256')
    .update(required(settings.efactura.tokenKey, 'EFACTURA_ENC_KEY'), 'utf8')
    .digest();
}

/** Takes equally long however much of the given text is right. */
export function isSameSecret(given: string, secret: string): boolean {
  return timingSafeEqual(Buffer.from(hashSecret(given)), Buffer.from(hashSecret(secret)));
}

let derivedKey: Buffer | null = null;

function secretsKey(): Buffer {
  derivedKey ??= scryptSync(required(settings.secretsKey, 'SMTP_ENC_KEY'), 'kobo-drun-melk-v1', 32, {
    N: 16384,
    r: 8,
    p: 1,
  });
  return derivedKey;
}
