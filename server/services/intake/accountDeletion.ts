import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { singleRuns } from '../../base/work/singleRuns.ts';
import { tryLater } from '../../base/work/laterTries.ts';
import { getDatabase } from '../../config/database.ts';
import { forgetAccount } from '../accounts/activeAccounts.ts';
import { messageOf } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';
import { beingDeleted, changeAccount } from '../accounts/accounts.ts';
import { removeArchiveOf } from '../efactura/efacturaArchive.ts';
import { deleteInSlices } from '../../base/work/slicedDeletion.ts';
import { deleteDeclaration } from '../declarations/uploaded/declarationParser.ts';
import { deleteImport } from './importDeletion.ts';
import { passwordFits } from '../accounts/passwords.ts';

/**
 * Closes the account at once and removes all that belongs to it. Years of audit files can take
 * minutes, for which no page waits: after a few seconds, or when something fails, the rest goes on without the
 * request. Answers whether all is gone already.
 */
export async function deleteAccount(userId: number, password: string): Promise<boolean> {
  if (password === '') throw new Refusal(400, 'Introduceți parola pentru a confirma ștergerea contului.');
  const db = getDatabase();
  const account = await db.get<{ email: string; password_hash: string; role: string }>(
    'SELECT email, password_hash, role FROM users WHERE id = ?',
    [userId],
  );
  if (!account) throw new Refusal(404, 'Cont inexistent.');
  if (account.role === 'admin') {
    throw new Refusal(403, 'Conturile de administrator nu pot fi șterse din interfață.');
  }
  if (!(await passwordFits(password, account.password_hash))) throw new Refusal(401, 'Parolă incorectă.');

  // The address is free again at once: whoever comes back gets a new account, not this one.
  await setState(userId, { is_active: 0, email: randomUUID(), password_hash: beingDeleted });
  const removal = removeAccount(userId).then(
    () => true,
    (error: unknown) => {
      console.error('[Delete account]', messageOf(error));
      // Nobody can sign in any more to ask for it again.
      tryLater(`account ${userId}`, () => removeAccount(userId));
      return false;
    },
  );
  return Promise.race([removal, delay(10_000, false, { ref: false })]);
}

/** What a stop of the server has cut off, or a failure left behind; called at its start and every night. */
export async function finishAccountDeletions(): Promise<void> {
  const cutOff = await getDatabase().all<{ id: number }>('SELECT id FROM users WHERE password_hash = ?', [
    beingDeleted,
  ]);
  const left: number[] = [];
  for (const { id } of cutOff) {
    if (!(await attempt(`contul ${id}`, () => removeAccount(id)))) left.push(id);
  }
  if (left.length > 0) throw new Error(`Conturi care nu au putut fi șterse: ${left.join(', ')}`);
}

async function setState(
  userId: number,
  state: { is_active: 0 | 1; email: string; password_hash: string },
): Promise<void> {
  await changeAccount(userId, state);
  forgetAccount(userId);
}

const removals = singleRuns<void>();

function removeAccount(userId: number): Promise<void> {
  return removals.run(userId, () => removeWhole(userId));
}

/** Tables whose rows carry the account's id. */
const ownedTables = [
  'api_jobs',
  'audit_log',
  'cif_history',
  'd390_vies_istoric',
  'declaration_comparisons',
  'dosare_urmarite',
  'efactura_conturi',
  'efactura_firms',
  'efactura_invoices',
  'efactura_tokens',
  'firme',
  'mcp_chei_firma',
  'mo_publicatii',
  'monitorizare_auto_settings',
  'monitorizare_history',
  'monitorizare_parteneri',
  'notifications',
  'saved_reports',
  'ticket_messages',
  'support_tickets',
  'watch_files',
  'watch_config',
];

/** A table that fails is left behind and named in the log; the account goes all the same. */
async function removeWhole(userId: number): Promise<void> {
  const db = getDatabase();
  for (const table of ownedTables) {
    await attempt(table, () => deleteInSlices(table, 'user_id', userId));
  }
  await forEachOwned('grupuri', (id) => deleteInSlices('grup_firme', 'grup_id', id));
  await attempt('grupuri', () => deleteInSlices('grupuri', 'user_id', userId));
  await forEachOwned('d394_imports', deleteDeclaration);
  await forEachOwned('imports', (id) => deleteImport(id));
  // The account's own row goes last: as long as it is there, the next start finishes what was cut off.
  await attempt('fișiere efactura', () => removeArchiveOf(userId));
  await db.run('DELETE FROM users WHERE id = ?', [userId]);
  forgetAccount(userId);
  console.log(`[Account deleted] user ${userId}`);

  function forEachOwned(table: string, remove: (id: number) => Promise<void>): Promise<boolean> {
    return attempt(table, async () => {
      const rows = await db.all<{ id: number }>(`SELECT id FROM ${table} WHERE user_id = ?`, [userId]);
      for (const { id } of rows) await remove(id);
    });
  }
}

async function attempt(what: string, work: () => Promise<void>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    console.warn(`[Delete account] ${what}:`, messageOf(error));
    return false;
  }
}
