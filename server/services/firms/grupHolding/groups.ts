/*
 * Keeps holding groups in `grupuri` and their firms in `grup_firme`. Ownership is checked when a
 * group is read: the functions that change one take a `HoldingGroup` and don't ask for the user
 * again, so a caller must get it from `getOwnedGroup` first. `addMember` also judges duplicates
 * and size by the members in that object, which should therefore be freshly read.
 */
import { cuiCanonic, firmCode } from '../../../../contract/companyCodes.ts';
import { counted } from '../../../../contract/counts.ts';
import type { GroupMember, GroupRoutes, HoldingGroup } from '../../../../contract/groups.ts';
import { getDatabase } from '../../../config/database.ts';
import { isoTime } from '../../../utils/clock.ts';
import { isDuplicateKey } from '../../../utils/errors.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { Refusal } from '../../../utils/refusal.ts';

/** The groups of a user, each with its mother company first. */
export async function listGroups(userId: number): Promise<GroupRoutes['GET /grupuri']> {
  const db = getDatabase();
  const groups = await db.all<Omit<GroupRoutes['GET /grupuri'][number], 'firme'>>(
    'SELECT * FROM grupuri WHERE user_id = ? ORDER BY id',
    [userId],
  );
  // One query fetches the members of all groups, to be dealt out below. The join keeps out other
  // users' groups, and the descending `is_mama` puts the mother first.
  const members = await db.all<GroupMember & { grup_id: number }>(
    `SELECT member.* FROM grup_firme member JOIN grupuri grup ON grup.id = member.grup_id
     WHERE grup.user_id = ? ORDER BY member.is_mama DESC, member.id`,
    [userId],
  );
  const byGroup = groupedBy(members, ({ grup_id }) => grup_id);
  // A group without members gets an empty list. The fields are picked one by one because
  // `member.*` brings `grup_id` and more along.
  return groups.map((group) => ({
    ...group,
    firme: (byGroup.get(group.id) ?? []).map(({ id, cui, denumire, is_mama }) => ({
      id,
      cui,
      denumire,
      is_mama,
    })),
  }));
}

export async function addGroup(userId: number, written: string): Promise<HoldingGroup> {
  // Trimmed before the cut, so leading blanks use up none of the length, and a name of blanks
  // alone is refused as empty.
  const nume = written.trim().slice(0, longestName);
  if (nume === '') throw new Refusal(400, 'Numele grupului este obligatoriu');
  const { lastInsertRowid: id } = await getDatabase().run(
    'INSERT INTO grupuri (user_id, nume, created_at) VALUES (?, ?, ?)',
    [userId, nume, isoTime()],
  );
  return { id, nume, firme: [] };
}

/** The user's own group, with its members in the order in which they came. */
export async function getOwnedGroup(id: number | null, userId: number): Promise<HoldingGroup> {
  const db = getDatabase();
  // A null id equals no row in SQL, so it ends in the same 404 as an unknown group or one of
  // another user.
  const group = await db.get<{ id: number; nume: string }>(
    'SELECT id, nume FROM grupuri WHERE id = ? AND user_id = ?',
    [id, userId],
  );
  if (!group) throw new Refusal(404, 'Grup negăsit');
  const firme = await db.all<GroupMember>(
    'SELECT id, cui, denumire, is_mama FROM grup_firme WHERE grup_id = ? ORDER BY id',
    [group.id],
  );
  return { ...group, firme };
}

export async function removeGroup({ id }: HoldingGroup): Promise<void> {
  // Both deletions hold or neither does, so a failure can't leave a group stripped of its members.
  await getDatabase().runTransaction(async (statements) => {
    await statements.run('DELETE FROM grup_firme WHERE grup_id = ?', [id]);
    await statements.run('DELETE FROM grupuri WHERE id = ?', [id]);
  });
}

/** A new mother company takes the place of the one before. */
export async function addMember(
  { id, firme }: HoldingGroup,
  { cui: written, denumire, isMother }: { cui: string; denumire: string; isMother: boolean },
): Promise<void> {
  const cui = cuiCanonic(written);
  // Only the shape is tested here, two to ten digits.
  if (!/^\d{2,10}$/.test(cui)) throw new Refusal(400, 'CUI invalid');
  // This sees the members as they were when the group was read. One added since is left to the
  // insert, whose duplicate key gives the same refusal.
  if (firme.some((member) => firmCode(member.cui) === firmCode(cui))) throw isMember();
  if (firme.length >= mostMembers) {
    throw new Refusal(409, `Un grup poate avea cel mult ${counted(mostMembers, 'firmă', 'firme')}.`);
  }
  try {
    await getDatabase().runTransaction(async (statements) => {
      // In one transaction with the insert: if that fails, the old mother keeps her place.
      if (isMother) await statements.run('UPDATE grup_firme SET is_mama = 0 WHERE grup_id = ?', [id]);
      await statements.run('INSERT INTO grup_firme (grup_id, cui, denumire, is_mama) VALUES (?, ?, ?, ?)', [
        id,
        cui,
        denumire.slice(0, longestName) || null,
        isMother ? 1 : 0,
      ]);
    });
  } catch (error) {
    throw isDuplicateKey(error) ? isMember() : error;
  }
}

export async function removeMember({ id }: HoldingGroup, memberId: number | null): Promise<void> {
  // Both ids must match, so a member of another group stays. Nothing found is no error.
  await getDatabase().run('DELETE FROM grup_firme WHERE id = ? AND grup_id = ?', [memberId, id]);
}

/**
 * Called only once the module has loaded, so it may stand below `addMember`.
 */
const isMember = () => new Refusal(409, 'Firma este deja în grup');

/** A report sets each beside all others. */
const mostMembers = 500;

/** As many characters as the columns hold. */
const longestName = 255;
