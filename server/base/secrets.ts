import { createCipheriv, createDecipheriv, createHash, randomBytes, scryptSync } from 'node:crypto';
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

/** What only needs comparing is kept as this: SHA-256 in hexadecimal. */
export function hashSecret(secret: string): string {
  return createHash('sha256').update(secret, 'utf8').digest('hex');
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
