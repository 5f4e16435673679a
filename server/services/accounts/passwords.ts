import bcrypt from 'bcrypt';
import { placesFor } from '../../base/work/background.ts';
import { Refusal } from '../../utils/refusal.ts';

/** Only the first 72 bytes of a password are ever compared; whoever types more would believe that all of it protects. */
const mostBytes = 72;

export function checkNewPassword(password: string, called = 'Parola'): void {
  if (password.length < 6) throw new Refusal(400, `${called} trebuie să aibă minim 6 caractere`);
  if (Buffer.byteLength(password) > mostBytes) {
    throw new Refusal(
      400,
      `${called} poate avea cel mult ${mostBytes} de caractere, iar literele cu diacritice se numără de două ori`,
    );
  }
}

/** Salted and slow on purpose; the work happens beside the event loop. */
export function hashPassword(password: string, workFactor = 12): Promise<string> {
  return hashing.use(() => bcrypt.hash(password, workFactor));
}

/** Anybody can register: a flood of it leaves threads free for sign-ins and files. */
const hashing = placesFor(2);

/** Without a hash the answer is no, after the time that a comparison takes. */
export async function passwordFits(password: string, hash: string | null | undefined): Promise<boolean> {
  const fits = await bcrypt.compare(password, hash || nobodysHash);
  return fits && Boolean(hash);
}

/** Well-formed, so that comparing with it costs as much as with a real one; no password is known to fit. */
const nobodysHash = `$2b$12$${'.'.repeat(53)}`;
