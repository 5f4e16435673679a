import type { AnafEntry } from '../../../contract/anaf.ts';
import type { MonitoredPartner, TaxFlags } from '../../../contract/monitoring.ts';
import { noteFailure } from '../../base/outside/outsideService.ts';
import { getDatabase, type Statements, type Value } from '../../config/database.ts';
import { isDuplicateKey } from '../../utils/errors.ts';
import { placeholders } from '../../utils/lists.ts';
import { Refusal } from '../../utils/refusal.ts';
import { askAnaf } from '../registries/firmSheets.ts';
import { registerOfNew } from './registerState.ts';
import { buildAlerta, flagsOf, nameOf, noCompany, unknownFlags } from './standing.ts';

/** The partners that a user watches, newest first. */
export async function listWatched(userId: number): Promise<MonitoredPartner[]> {
  return getDatabase().all<MonitoredPartner>(
    'SELECT * FROM monitorizare_parteneri WHERE user_id = ? ORDER BY created_at DESC, id DESC',
    [userId],
  );
}

/** `cui` holds digits alone. While a registry is away, what it knows stays unknown until the next check. */
export async function watchPartner(userId: number, cui: string, nota: string): Promise<MonitoredPartner> {
  if ((await watchedCodes(userId)).has(Number(cui))) throw alreadyWatched();
  const { entry, last_check } = await standingOf(cui);
  const added = await addPartner({ user_id: userId, cui, nota, ...columnsOfNew(entry, ''), last_check });
  // Somebody else of the same account was quicker.
  if (added === null) throw alreadyWatched();
  return ownPartner(userId, added);
}

export async function noteOnPartner(userId: number, id: number | null, nota: string) {
  const partner = await ownPartner(userId, id);
  await updatePartner(partner, { nota });
  return { ...partner, nota };
}

/** What was told of the partner stays in the user's history. */
export async function unwatchPartner(userId: number, id: number | null): Promise<void> {
  const partner = await ownPartner(userId, id);
  await getDatabase().run('DELETE FROM monitorizare_parteneri WHERE id = ?', [partner.id]);
}

/** The codes that a user watches, as numbers: 0012345 is 12345. */
export async function watchedCodes(userId: number): Promise<Set<number>> {
  const rows = await getDatabase().all<{ cui: string }>(
    'SELECT cui FROM monitorizare_parteneri WHERE user_id = ?',
    [userId],
  );
  return new Set(rows.map(({ cui }) => Number(cui)));
}

/** The new row's id; null when the user watches the code already. `register` serves all that are added together. */
export async function addPartner(
  partner: { user_id: number; cui: string } & TaxFlags & Record<string, Value>,
  register = registerOfNew(),
): Promise<number | null> {
  const row: Record<string, Value> = { ...partner, ...(await register(partner.cui, partner)) };
  try {
    const { lastInsertRowid } = await getDatabase().run(
      `INSERT INTO monitorizare_parteneri (${Object.keys(row).join(', ')}) VALUES (${placeholders(Object.keys(row))})`,
      Object.values(row),
    );
    return lastInsertRowid;
  } catch (error) {
    if (isDuplicateKey(error)) return null;
    throw error;
  }
}

/** False when the row has gone, or no longer holds what the compared columns held when the partner was read. */
export async function updatePartner<Partner extends { id: number }>(
  partner: Partner,
  values: Record<string, Value>,
  {
    compared = [],
    statements = getDatabase(),
  }: { compared?: readonly (keyof Partner & string)[]; statements?: Statements } = {},
): Promise<boolean> {
  const changes = Object.keys(values).map((column) => `${column} = ?`);
  const unchanged = compared.map((column) => `AND COALESCE(${column}, '') = ?`);
  const { changes: rows } = await statements.run(
    `UPDATE monitorizare_parteneri SET ${changes.join(', ')} WHERE id = ? ${unchanged.join(' ')}`,
    [...Object.values(values), partner.id, ...compared.map((column) => (partner[column] ?? '') as Value)],
  );
  return rows > 0;
}

/** What an answer makes of a partner that is new to the list: null for a code that no company has, or none yet. */
export function columnsOfNew(entry: AnafEntry | null | undefined, name: string | null) {
  return standingIn(entry, { ...unknownFlags, company_name: name, onrc_alerta: null });
}

/** What an answer makes of a partner that is watched already; the trade register's part of the alert stays. */
export function standingIn(
  entry: AnafEntry | null | undefined,
  partner: Pick<MonitoredPartner, 'company_name' | 'status_activ' | 'activitate_suspendata' | 'onrc_alerta'>,
) {
  const flags = entry ? flagsOf(entry, partner) : entry === null ? noCompany : unknownFlags;
  return {
    company_name: nameOf(entry, partner.company_name),
    ...flags,
    alerta: buildAlerta(flags, partner.onrc_alerta),
  };
}

/** Nothing while the tax authority is away, also when it was known earlier that it had no such company. */
async function standingOf(cui: string): Promise<{ entry?: AnafEntry | null; last_check: string | null }> {
  try {
    const { entry, lastKnown, at } = await askAnaf(cui);
    if (entry || !lastKnown) return { entry, last_check: at };
  } catch (error) {
    noteFailure('[Monitorizare ANAF Lookup]', error);
  }
  return { last_check: null };
}

async function ownPartner(userId: number, id: number | null): Promise<MonitoredPartner> {
  const partner = await getDatabase().get<MonitoredPartner>(
    'SELECT * FROM monitorizare_parteneri WHERE id = ? AND user_id = ?',
    [id, userId],
  );
  if (!partner) throw new Refusal(404, 'Partener negăsit.');
  return partner;
}

const alreadyWatched = () => new Refusal(409, 'Acest CUI este deja monitorizat.');
