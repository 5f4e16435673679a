import bcrypt from 'bcrypt';
import { placesFor } from '../../base/work/placesFor.ts';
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
export function hashPassword(password: string, workFactor = usualWork): Promise<string> {
  return hashing.use(() => bcrypt.hash(password, workFactor));
}

/*
 * Four threads read files and look names up, too, and anybody can register or guess: with so many places, one of them is
 * always left.
 */
const hashing = placesFor(1);
const comparing = placesFor(2, { eachRank: 1 });

/**
 * A wrong password takes the same time whether or not there is a hash, and whatever work went into it. Who is no stranger
 * to the account doesn't wait behind those who guess, nor they behind him.
 */
export function passwordFits(
  password: string,
  hash: string | null | undefined,
  { isKnown = true } = {},
): Promise<boolean> {
  const compare = async () => {
    if (hash && (await bcrypt.compare(password, hash))) return true;
    const work = Number(/^\$2\w\$(\d\d)\$/.exec(hash ?? '')?.[1]);
    if (!work) await bcrypt.compare(password, nobodysHash(usualWork));
    // Each step doubles the work: these add up to what the usual one is more.
    for (let step = work; step < usualWork; step += 1) await bcrypt.compare(password, nobodysHash(step));
    return false;
  };
  return comparing.use(compare, { rank: isKnown ? 'early' : 'usual' });
}

const usualWork = 12;

/** Well-formed, so that comparing with it costs as much as with a real one; no password is known to fit. */
function nobodysHash(work: number): string {
  return `$2b$${String(work).padStart(2, '0')}$${'.'.repeat(53)}`;
}
