import type { FirmSync, SyncResult } from '../../../contract/efactura.ts';
import { cuiCanonic, firmCode } from '../../../contract/companyCodes.ts';
import { counted } from '../../../contract/counts.ts';
import { asLongRun } from '../../base/outside/outsideService.ts';
import { placesFor } from '../../base/work/placesFor.ts';
import { singleRuns, turnsOfEach } from '../../base/work/singleRuns.ts';
import { asCaller } from '../../base/work/caller.ts';
import { getDatabase } from '../../config/database.ts';
import { isoTime } from '../../utils/clock.ts';
import { cutText } from '../../utils/cutText.ts';
import { messageOf, toldMessage } from '../../utils/errors.ts';
import { isKept } from '../books/record.ts';
import { listMessages, type Message } from './anafMessages.ts';
import { archiveNewMessages } from './archiving.ts';
import { day, failedDownloadsOf, firstGap, spansOf, withSpan, type CoverageOfFirm } from './coverage.ts';
import { accessOf, type Access } from './signatures.ts';

/** All users with a signature, side by side. */
export async function syncAllUsers(
  synchronise: (userId: number) => Promise<SyncResult[]> = (userId) => syncUser(userId),
): Promise<({ userId: number } & ({ results: SyncResult[] } | { error: string }))[]> {
  const users = await getDatabase().all<{ user_id: number }>(
    'SELECT DISTINCT user_id FROM efactura_conturi ORDER BY user_id',
  );
  const places = placesFor(16);
  return Promise.all(
    users.map(({ user_id: userId }) =>
      places.use(async () => {
        try {
          return { userId, results: await synchronise(userId) };
        } catch (error) {
          console.error(`[eFactura] user ${userId}:`, messageOf(error));
          return { userId, error: toldMessage(error) };
        }
      }),
    ),
  );
}

export interface SyncOptions {
  /** Somebody asked for it: it also fetches what earlier ones have left out, as far back as there is any. */
  byHand?: boolean;
}

/**
 * All companies of a user, one after the other; what fails for one is told in its result and stays with it. Each result
 * is handed on as soon as it is there: the whole run can take hours.
 */
export async function syncUser(
  userId: number,
  options: SyncOptions = {},
  onResult: (result: SyncResult) => void = () => undefined,
): Promise<SyncResult[]> {
  const line: Line = { userId, next: null };
  lines.add(line);
  try {
    await ensureFirmsFromImports(userId).catch((error: unknown) => {
      console.error('[eFactura] Companies of the imports not added:', messageOf(error));
    });
    const db = getDatabase();
    const signatures = await db.all<{ id: number }>(
      'SELECT id FROM efactura_conturi WHERE user_id = ? ORDER BY id',
      [userId],
    );
    const firms = await db.all<ListedFirm>(
      'SELECT id, cif, cont_id FROM efactura_firms WHERE user_id = ? AND enabled = 1 ORDER BY id',
      [userId],
    );
    const next = new Set(firms.map(({ id }) => id));
    line.next = next;
    const results: SyncResult[] = [];
    for (const firm of firms) {
      const result = await syncWithAny(firm, signatures);
      results.push(result);
      next.delete(firm.id);
      onResult(result);
    }
    return results;
  } finally {
    lines.delete(line);
  }

  /** The holder of another certificate may have the rights that this one lacks. */
  async function syncWithAny(
    { id, cif, cont_id }: ListedFirm,
    signatures: { id: number }[],
  ): Promise<SyncResult> {
    try {
      return await syncFirm(id, options);
    } catch (error) {
      const others = signatures.filter((one) => one.id !== (cont_id ?? signatures[0]?.id));
      for (const other of /drept/i.test(messageOf(error)) ? others : []) {
        try {
          const result = await syncFirm(id, { ...options, contId: other.id });
          await getDatabase().run('UPDATE efactura_firms SET cont_id = ? WHERE id = ?', [other.id, id]);
          return result;
        } catch {
          // The first refusal is the one that is told.
        }
      }
      return { cif, error: await noteFailure(id, error) };
    }
  }
}

/** One company; who asks while it is being synchronised gets that run's result. */
export async function syncFirm(
  firmId: number,
  { byHand = false, contId }: SyncOptions & { contId?: number } = {},
): Promise<FirmSync> {
  while (byHand && runs.isRunning(firmId) && !reachingBack.has(firmId)) await runs.ended(firmId);
  return runs.run(firmId, async () => {
    if (byHand) reachingBack.add(firmId);
    try {
      const firm = await findFirm(firmId);
      return await asCaller(firm.user_id, () => asLongRun(() => synchronise(firm, byHand, contId)));
    } finally {
      reachingBack.delete(firmId);
    }
  });
}

/** Being synchronised, or next in its user's run. */
export function isSyncing(userId: number, firm: { id: number; enabled: number }): boolean {
  const isNext = ({ userId: user, next }: Line) =>
    next ? next.has(firm.id) : user === userId && firm.enabled === 1;
  return runs.isRunning(firm.id) || [...lines].some(isNext);
}

/** Puts the companies of the user's audit files on the list; gives how many are new. */
export async function ensureFirmsFromImports(userId: number): Promise<number> {
  return changingList(userId, async () => {
    const db = getDatabase();
    const signature = await db.get<{ id: number }>(
      'SELECT id FROM efactura_conturi WHERE user_id = ? ORDER BY id LIMIT 1',
      [userId],
    );
    if (!signature) return 0;
    const imports = await db.all<{ cui: string; company_name: string | null }>(
      "SELECT DISTINCT cui, company_name FROM imports WHERE user_id = ? AND cui IS NOT NULL AND cui <> ''",
      [userId],
    );
    const listed = new Set((await listedCodes(userId)).map(firmCode));
    let added = 0;
    for (const { cui, company_name } of imports) {
      const cif = firmCode(cui);
      if (!/^\d{2,10}$/.test(cif) || listed.has(cif)) continue;
      listed.add(cif);
      await insertFirm(userId, cif, company_name, signature.id);
      added += 1;
    }
    return added;
  });
}

/** False when the company is being synchronised already. */
export async function addFirm(userId: number, cif: string, name: string, contId: number): Promise<boolean> {
  return changingList(userId, async () => {
    if (await switchFirm(userId, cif, true)) return true;
    if ((await listedCodes(userId)).some((listed) => firmCode(listed) === firmCode(cif))) return false;
    await insertFirm(userId, cif, name, contId);
    return true;
  });
}

/**
 * Ends the synchronisation of a company, or begins it again; its e-invoices stay. It keeps its place on the list:
 * whatever is missing there comes back with the user's imports. Answers whether that changed anything.
 */
export async function switchFirm(userId: number, cui: string, on: boolean): Promise<boolean> {
  const firms = await getDatabase().all<{ id: number; cif: string }>(
    'SELECT id, cif FROM efactura_firms WHERE user_id = ? AND enabled = ?',
    [userId, on ? 0 : 1],
  );
  const those = firms.filter(({ cif }) => firmCode(cif) === firmCode(cui));
  for (const { id } of those) {
    await getDatabase().run('UPDATE efactura_firms SET enabled = ? WHERE id = ?', [on ? 1 : 0, id]);
  }
  return those.length > 0;
}

/** The client has left: no import of the company remains, and it does not stand among the user's firms. */
export async function endWhereLeft(userId: number, cui: string): Promise<void> {
  const kept = await getDatabase().all<{ cui: string | null }>(
    `SELECT cui FROM imports WHERE user_id = ? AND ${isKept} UNION SELECT cui FROM firme WHERE user_id = ?`,
    [userId, userId],
  );
  if (!kept.some((one) => firmCode(one.cui) === firmCode(cui))) await switchFirm(userId, cui, false);
}

/** The user wants no older invoices: companies that were never synchronised count as such from now on. */
export async function startFresh(userId: number): Promise<void> {
  const now = Date.now();
  await getDatabase().run(
    `UPDATE efactura_firms SET last_sync_ms = ?, first_sync_ms = ?, last_sync_at = ?, covered = ?
     WHERE user_id = ? AND COALESCE(last_sync_ms, 0) = 0`,
    [now, now, isoTime(new Date(now)), JSON.stringify([[now, now]]), userId],
  );
}

interface ListedFirm {
  id: number;
  cif: string;
  cont_id: number | null;
}
interface Firm extends CoverageOfFirm {
  id: number;
  user_id: number;
  cif: string;
  cont_id: number | null;
}

const runs = singleRuns<FirmSync>();
const reachingBack = new Set<number>();
/** The companies that a user's run has still before it: all of his, until it has read which. */
interface Line {
  userId: number;
  next: Set<number> | null;
}
const lines = new Set<Line>();
/** No table keeps a company from standing on the list twice. */
const changingList = turnsOfEach();

async function listedCodes(userId: number): Promise<string[]> {
  const firms = await getDatabase().all<{ cif: string }>('SELECT cif FROM efactura_firms WHERE user_id = ?', [
    userId,
  ]);
  return firms.map(({ cif }) => cif);
}

async function insertFirm(userId: number, cif: string, name: string | null, contId: number): Promise<void> {
  await getDatabase().run(
    'INSERT INTO efactura_firms (user_id, cif, denumire, enabled, cont_id) VALUES (?, ?, ?, 1, ?)',
    [userId, cif, cutText(name || null, 255), contId],
  );
}

async function findFirm(id: number): Promise<Firm> {
  const firm = await getDatabase().get<Firm>(
    `SELECT id, user_id, cif, cont_id, covered, first_sync_ms, last_sync_ms, failed_downloads
     FROM efactura_firms WHERE id = ?`,
    [id],
  );
  if (!firm) throw new Error('Firma nu mai este în lista de sincronizare');
  return firm;
}

async function noteFailure(id: number, error: unknown): Promise<string> {
  const told = toldMessage(error);
  try {
    await getDatabase().run('UPDATE efactura_firms SET last_sync_error = ? WHERE id = ?', [
      cutText(told, 2000),
      id,
    ]);
  } catch (failure) {
    console.error('[eFactura] Failure not noted:', messageOf(failure));
  }
  return told;
}

async function synchronise(firm: Firm, byHand: boolean, contId = firm.cont_id): Promise<FirmSync> {
  const access = await accessOf(firm.user_id, contId);
  const cif = cuiCanonic(firm.cif);
  // The tax authority refuses times after its own clock.
  const end = Date.now() - 2 * minute;
  const start = startOf(firm, end, byHand);
  const { messages, listedTo } = await listed(access, cif, start, end);

  const { result, failed, failure } = await archiveNewMessages(firm, cif, messages, access);
  const now = new Date();
  const covered = withSpan(spansOf(firm), [start, Math.min(listedTo, failed?.from ?? Infinity)]);
  await getDatabase().run(
    `UPDATE efactura_firms SET covered = ?, failed_downloads = ?, last_sync_error = ?, last_sync_ms = ?,
       last_sync_at = ?, first_sync_ms = CASE WHEN COALESCE(first_sync_ms, 0) = 0 THEN ? ELSE first_sync_ms END
     WHERE id = ?`,
    [
      JSON.stringify(covered),
      failed && JSON.stringify(failed),
      result.errors > 0 ? cutText(failedText(result.errors, failure), 2000) : null,
      end,
      isoTime(now),
      end,
      firm.id,
    ],
  );
  return result;
}

function startOf(firm: Firm, end: number, byHand: boolean): number {
  const earliest = end - SYNC_WINDOW_DAYS * day;
  const spans = spansOf(firm);
  const last = spans.at(-1)?.[1] ?? earliest;
  const failed = failedDownloadsOf(firm)?.from ?? Infinity;
  const gap = byHand ? firstGap(spans, earliest, end) : Infinity;
  return Math.max(earliest, Math.min(last, failed, gap) - overlap);
}

async function listed(
  access: Access,
  cif: string,
  start: number,
  end: number,
): Promise<{ messages: Message[]; listedTo: number }> {
  const until = (last: number) => access((token) => listMessages(token, cif, start, last));
  try {
    return { messages: await until(end), listedTo: end };
  } catch (error) {
    if (!/in viitor/i.test(messageOf(error))) throw error;
    // This computer's clock is ahead.
    const earlier = end - 15 * minute;
    return { messages: await until(earlier), listedTo: earlier };
  }
}

function failedText(errors: number, failure: string): string {
  const invoices = counted(errors, 'factură nu a putut fi descărcată', 'facturi nu au putut fi descărcate');
  return `${invoices}; următoarea sincronizare încearcă din nou. ${failure}`;
}

/** The tax authority lists 60 days. */
const SYNC_WINDOW_DAYS = 59;
const minute = 60_000;
/** Messages may appear in the list a little after their time. */
const overlap = 6 * 60 * minute;
