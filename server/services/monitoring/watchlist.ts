import type { AnafEntry } from '../../../contract/anaf.ts';
import type { MonitoredPartner } from '../../../contract/monitoring.ts';
import { getDatabase, type Statements, type Value } from '../../config/database.ts';
import { databaseTime, romanianDate } from '../../utils/clock.ts';
import { isDuplicateKey, messageOf } from '../../utils/errors.ts';
import { placeholders } from '../../utils/lists.ts';
import { Refusal } from '../../utils/refusal.ts';
import { queryAnaf } from '../registries/anafApi.ts';
import { buildAlerta, flagsOf, nameOf, unknownFlags } from './standing.ts';

/** The partners that a user watches, newest first. */
export async function listWatched(userId: number): Promise<MonitoredPartner[]> {
  return getDatabase().all<MonitoredPartner>(
    'SELECT * FROM monitorizare_parteneri WHERE user_id = ? ORDER BY created_at DESC, id DESC',
    [userId],
  );
}

/** `cui` holds digits alone. While the tax authority is away, its flags stay unknown until the next check. */
export async function watchPartner(userId: number, cui: string, nota: string): Promise<MonitoredPartner> {
  if ((await watchedCodes(userId)).has(Number(cui))) throw alreadyWatched();
  const entry = await standingOf(cui);
  const flags = entry ? flagsOf(entry) : unknownFlags;
  const added = await addPartner({
    user_id: userId,
    cui,
    company_name: nameOf(entry, ''),
    nota,
    ...flags,
    alerta: buildAlerta(flags),
  });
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

/** The new row's id; null when the user watches the code already. */
export async function addPartner(
  partner: { user_id: number; cui: string } & Record<string, Value>,
): Promise<number | null> {
  const row: Record<string, Value> = { ...partner, last_check: databaseTime() };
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

/** What an entry makes of a partner that is watched already; the trade register's part of the alert stays. */
export function standingIn(
  entry: AnafEntry,
  partner: Pick<MonitoredPartner, 'company_name' | 'status_activ' | 'onrc_alerta'>,
) {
  const flags = flagsOf(entry, partner.status_activ);
  return {
    company_name: nameOf(entry, partner.company_name),
    ...flags,
    alerta: buildAlerta(flags, partner.onrc_alerta),
  };
}

async function standingOf(cui: string): Promise<AnafEntry | undefined> {
  try {
    return (await queryAnaf([cui], romanianDate())).found[0];
  } catch (error) {
    console.error('[Monitorizare ANAF Lookup]', messageOf(error));
    return undefined;
  }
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
