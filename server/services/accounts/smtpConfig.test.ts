/*
 * Checks that encrypted mail passwords come back unchanged, that equal passwords encrypt
 * differently, and that unreadable ones give null.
 */
import { expect, it, vi } from 'vitest';
import { decryptPassword, encryptPassword } from './smtpConfig.ts';

const password = 'parolă știută';

it('reads passwords stored before, and writes each in its own way', () => {
  expect(decryptPassword('AAECAwQFBgcICQoLajGzdyzusr0oOW3GmDaGNyCAbmhzVSngOS1mtVRq+aw=')).toBe(password);
  const [one, other] = [encryptPassword(password), encryptPassword(password)];
  expect(one).not.toBe(other);
  expect([decryptPassword(one), decryptPassword(other)]).toEqual([password, password]);
  expect([encryptPassword(''), decryptPassword('')]).toEqual([null, null]);
});

it('takes what was altered for absent, and says so in the log', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  expect(decryptPassword(Buffer.alloc(27).toString('base64'))).toBeNull();
  // Has to stand before the altered value is read: the spy gathers calls over the whole test, and
  // the last line allows exactly one.
  expect(log).not.toHaveBeenCalled();
  const bytes = Buffer.from(encryptPassword(password) ?? '', 'base64');
  // One flipped bit keeps length and base64 form, so only the content is wrong.
  bytes[30] = (bytes[30] ?? 0) ^ 1;
  expect(decryptPassword(bytes.toString('base64'))).toBeNull();
  expect(log).toHaveBeenCalledExactlyOnceWith('[SMTP] Failed to decrypt password:', expect.any(String));
});
