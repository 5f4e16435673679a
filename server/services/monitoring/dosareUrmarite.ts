/*
 * Keeps the court cases that users follow and mails them what has changed. Following a case stores
 * a snapshot of it as the user saw it. The regular check asks once for each case, compares the
 * answer with every follower's own snapshot and mails the differences. The stored snapshot thus
 * marks what a user has been told, and it moves forward only when no mail was refused. A failure
 * is held to one case or one follower, and the run as a whole fails if no question about a case
 * was answered.
 */
import { hearingsOf, type DosarRecord, type FollowedDosar } from '../../../contract/courts.ts';
import { requireSent } from '../../base/mail/emailService.ts';
import { OutsideError } from '../../base/outside/httpClient.ts';
import { noteFailure, outsidePause } from '../../base/outside/outsideService.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { databaseTime, withShownDays } from '../../utils/clock.ts';
import { isDuplicateKey, messageOf } from '../../utils/errors.ts';
import { asRecord } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import {
  diffSnapshots,
  dosarSnapshot,
  getDosarByNumar,
  type DosarSnapshot,
} from '../registries/portalJust.ts';
import { sendDosarUpdateEmail } from './mails.ts';

/**
 * Together with the user's id this picks out a followed case: looking up and deleting both go by
 * it. `sursa` is stored with the case but is not part of the key.
 */
export type DosarKey = Pick<FollowedDosar, 'numar' | 'institutie'>;

/** A user's followed cases, newest first. */
export async function listFollowed(userId: number): Promise<FollowedDosar[]> {
  return getDatabase().all<FollowedDosar>(
    `SELECT id, numar, institutie, sursa, nume_cautat, rezumat, last_check, created_at
     FROM dosare_urmarite WHERE user_id = ? ORDER BY created_at DESC, id DESC`,
    [userId],
  );
}

const mostCases = 300;

/** `dosar` is the case as the user sees it: what changes from there on is told. */
export async function followDosar(
  userId: number,
  { numar, institutie, sursa, nume_cautat }: DosarKey & Pick<FollowedDosar, 'sursa' | 'nume_cautat'>,
  dosar: unknown,
): Promise<{ id: number; alreadyFollowing?: true }> {
  // Comes before the limit, so that a user who already has the full number still gets the id of a
  // case he follows instead of a refusal.
  const following = await followedId(userId, { numar, institutie });
  if (following !== null) return { id: following, alreadyFollowing: true };
  const followed = await getDatabase().get<{ cases: number }>(
    'SELECT COUNT(*) AS cases FROM dosare_urmarite WHERE user_id = ?',
    [userId],
  );
  // Each is asked about every morning, one after the other, before anybody's news go out.
  if ((followed?.cases ?? 0) >= mostCases) {
    throw new Refusal(400, `Puteți urmări cel mult ${mostCases} de dosare.`);
  }
  // Columns and values are both read from this one object, so their order agrees. Its seven keys
  // give seven placeholders, and the one at the end is for `last_check`.
  const row = { user_id: userId, numar, institutie, sursa, nume_cautat, ...seenState(dosar) };
  const columns = Object.keys(row);
  try {
    const { lastInsertRowid } = await getDatabase().run(
      `INSERT INTO dosare_urmarite (${columns.join(', ')}, last_check) VALUES (${'?, '.repeat(columns.length)}?)`,
      [...Object.values(row), databaseTime()],
    );
    return { id: lastInsertRowid };
  } catch (error) {
    // Two requests at once can both find nothing above; the second insert then meets the duplicate
    // key and answers with the row of the first. Any other error, or a row that has vanished
    // meanwhile, is thrown on.
    const id = isDuplicateKey(error) ? await followedId(userId, { numar, institutie }) : null;
    if (id === null) throw error;
    return { id, alreadyFollowing: true };
  }
}

export async function unfollowDosar(userId: number, { numar, institutie }: DosarKey): Promise<void> {
  await getDatabase().run('DELETE FROM dosare_urmarite WHERE user_id = ? AND numar = ? AND institutie = ?', [
    userId,
    numar,
    institutie,
  ]);
}

/** Asks once about each followed case and mails its followers what has changed since they were last told. */
export async function checkDosareUrmarite(): Promise<void> {
  console.log('[Cron] Checking dosare urmărite...');
  const rows = await getDatabase().all<Follower>(
    `SELECT d.id, d.numar, d.institutie, d.sursa, d.nume_cautat, d.snapshot, u.email
     FROM dosare_urmarite d JOIN users u ON u.id = d.user_id
     WHERE u.is_active = 1 ORDER BY d.numar, d.institutie, d.id`,
  );
  // Without this, a day on which nobody follows anything would end in the error for zero checked
  // cases below.
  if (rows.length === 0) return;
  let checked = 0;
  const mails = { sent: 0, refused: 0 };
  for (const followers of sameCase(rows)) {
    const [{ numar, institutie, sursa }] = followers;
    try {
      const dosar = await getDosarByNumar(numar, institutie, sursa);
      // Counted before the result is looked at: an answer without a case still shows that the
      // courts could be reached.
      checked += 1;
      if (!dosar) {
        await outsidePause(500);
        continue;
      }
      // Followers of one case may have begun on different days or missed a mail, so each is
      // compared with his own snapshot.
      for (const follower of followers) {
        const mail = await compare(follower, dosar);
        if (mail) mails[mail] += 1;
      }
    } catch (error) {
      noteFailure(`[Cron dosare] eroare la ${numar} (${institutie}):`, error);
      // Nobody was asked, so nobody needs a rest.
      if (error instanceof OutsideError && error.failure === 'given up') continue;
    }
    await outsidePause(800);
  }
  console.log(`[Cron dosare] verificate ${checked} dosare, ${mails.sent} notificări trimise.`);
  // Reached only when each question about a case ended in an error.
  if (checked === 0) throw new Error('Instanțele nu au răspuns despre niciun dosar.');
  requireSent(mails.sent, mails.sent + mails.refused);
}

interface Follower extends Pick<FollowedDosar, 'id' | 'numar' | 'institutie' | 'sursa' | 'nume_cautat'> {
  snapshot: string | null;
  email: string;
}

/**
 * `sursa` belongs to the key because the question is asked with it: followers of the same case
 * with different sources are asked about separately. The map keeps the order of the query, and
 * each group has at least one follower, which its type records.
 */
function sameCase(rows: Follower[]): [Follower, ...Follower[]][] {
  const cases = new Map<string, [Follower, ...Follower[]]>();
  for (const row of rows) {
    const key = [row.numar, row.institutie, row.sursa].join('|');
    const followers = cases.get(key);
    if (followers) followers.push(row);
    else cases.set(key, [row]);
  }
  return [...cases.values()];
}

/** What became of the mail, when there was one to send. What was refused is compared, and told, again next time. */
async function compare(follower: Follower, dosar: DosarRecord): Promise<'sent' | 'refused' | null> {
  const { id, numar, institutie, nume_cautat, email } = follower;
  try {
    const now = dosarSnapshot(dosar);
    const changes = diffSnapshots(storedSnapshot(follower.snapshot), now);
    // False when nothing has changed, null when the mail was refused. Only null holds back the
    // snapshot below, so the same differences are found again at the next check.
    const sent =
      changes.length > 0 && (await sendDosarUpdateEmail(email, { numar, institutie, nume_cautat }, changes));
    // Summary and time are stored even when the mail was refused, so the user's list shows the
    // present state although the snapshot stays behind.
    const seen: Record<string, Value> = { rezumat: summaryOf(dosar), last_check: databaseTime() };
    if (sent) console.log(`[Cron dosare] ${numar} (${institutie}) → ${email}: ${changes.length} schimbări`);
    if (sent === null) console.error(`[Cron dosare] email eşuat pt ${email}:`, numar);
    else seen.snapshot = JSON.stringify(now);
    // Runs after the mail, so a break between the two leads to a repeated message and not to a
    // lost one. The column names come from the keys set above, the values go in as parameters.
    await getDatabase().run(
      `UPDATE dosare_urmarite SET ${Object.keys(seen)
        .map((column) => `${column} = ?`)
        .join(', ')} WHERE id = ?`,
      [...Object.values(seen), id],
    );
    if (changes.length === 0) return null;
    return sent ? 'sent' : 'refused';
  } catch (error) {
    // Caught here and not in the caller's loop, so that the other followers of the case still get
    // their turn.
    console.error(`[Cron dosare] ${numar} (${institutie}), ${email}:`, messageOf(error));
    return null;
  }
}

/** Null when there is none to compare with. */
function storedSnapshot(text: string | null): DosarSnapshot | null {
  // Absent text is parsed as "null", and broken text ends in the catch. A record counts only if it
  // has both lists; otherwise it is treated as if nothing had been stored.
  try {
    const stored = asRecord(JSON.parse(text ?? 'null'));
    const isWhole = Array.isArray(stored?.sedinte) && Array.isArray(stored.caiAtac);
    return isWhole ? (stored as unknown as DosarSnapshot) : null;
  } catch {
    return null;
  }
}

/** Nothing when the page sent no case, or something else. */
function seenState(dosar: unknown): { snapshot: string | null; rezumat: string | null } {
  // The case comes from the page and its type is merely asserted, so reading it may throw. The
  // case is then followed all the same, without snapshot or summary.
  try {
    const seen = asRecord(dosar) as DosarRecord | null;
    if (seen) return { snapshot: JSON.stringify(dosarSnapshot(seen)), rezumat: summaryOf(seen) };
  } catch (error) {
    console.warn('[Dosare urmarite add]', messageOf(error));
  }
  return { snapshot: null, rezumat: null };
}

/**
 * Joins the stage, the last outcome and the next hearing, leaving out whatever is empty. The
 * outcome is cut at 400 characters to leave room for the date, and the whole at 600. The first ten
 * characters of the hearing's date are its day without the time.
 */
function summaryOf(dosar: DosarRecord): string {
  const { last, next } = hearingsOf(dosar);
  const solution = (last?.solutie || last?.solutieSumar)?.slice(0, 400);
  const date = next?.data && `următorul termen: ${withShownDays(next.data.slice(0, 10))}`;
  return [dosar.stadiu, solution, date].filter(Boolean).join(' — ').slice(0, 600);
}

async function followedId(userId: number, { numar, institutie }: DosarKey): Promise<number | null> {
  const row = await getDatabase().get<{ id: number }>(
    'SELECT id FROM dosare_urmarite WHERE user_id = ? AND numar = ? AND institutie = ?',
    [userId, numar, institutie],
  );
  return row?.id ?? null;
}
