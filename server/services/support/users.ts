/*
 * Serves the administrators' view of accounts: the searchable list, its spreadsheet, the details
 * of one account and the counts of the whole system. List and spreadsheet share one path: matching
 * builds the condition, idsOfUsers settles which accounts and in what order, and usersWithCounts
 * loads the rows for those ids. Counting is thus done just for the accounts about to be shown.
 * Accounts whose password_hash equals beingDeleted are left out of the list, the spreadsheet and
 * the details.
 */
import type { ListedUser, SystemCounts, UserDetail } from '../../../contract/administration.ts';
import { sheetOf, type Column, type Workbook } from '../../base/documents/workbook.ts';
import { pageClause, paging, type PageWanted } from '../../base/paging.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { isoFromDatabase } from '../../utils/clock.ts';
import { placeholders } from '../../utils/lists.ts';
import { slicesInTurns } from '../../utils/longLists.ts';
import { Refusal } from '../../utils/refusal.ts';
import { beingDeleted, changeAccount } from '../accounts/accounts.ts';
import { forgetAccount } from '../accounts/activeAccounts.ts';
import { readApiKey } from '../accounts/apiKeys.ts';

/** One page of the accounts whose address, name, firm or code contains the text. */
export async function usersPage(search: string, wanted: PageWanted) {
  const { from, values } = matching(search);
  // Uses the same condition as idsOfUsers, so the total belongs to the list that is being paged
  // through.
  const counted = await getDatabase().get<{ total: number }>(`SELECT COUNT(*) AS total FROM ${from}`, values);
  const users = await usersWithCounts(await idsOfUsers(search, pageClause(wanted)));
  return { users, ...paging(counted?.total ?? 0, wanted) };
}

/** All of them, for a spreadsheet. */
export async function usersWorkbook(search: string): Promise<Workbook> {
  return { sheets: [sheetOf('Utilizatori', userColumns, eachUser(await idsOfUsers(search)))] };
}

/**
 * Only the ids are held for the whole list; rows and counts are loaded slice by slice as the sheet
 * is read. Slices follow the order of the ids and usersWithCounts sorts each in the same way, so
 * the sheet is ordered throughout.
 */
async function* eachUser(ids: number[]) {
  for await (const slice of slicesInTurns(ids)) {
    yield* await usersWithCounts(slice);
  }
}

/**
 * The columns appear in this order. A value is either the name of a field or a function that
 * derives the cell, as for yes or no and for times.
 */
const userColumns: Column<ListedUser>[] = [
  { header: 'Email', width: 32, value: 'email' },
  { header: 'Nume', width: 24, value: 'name', names: true },
  { header: 'Firmă', width: 28, value: 'company_name' },
  { header: 'CUI', width: 14, value: 'cui' },
  { header: 'Activ', width: 8, value: ({ is_active }) => (is_active ? 'da' : 'nu') },
  { header: 'Data înregistrării', width: 18, value: ({ created_at }) => timeOf(created_at) },
  { header: 'Importuri SAF-T', width: 14, value: 'imports_count' },
  { header: 'Importuri D394', width: 14, value: 'd394_imports_count' },
  { header: 'Firme', width: 8, value: 'firme_count' },
  { header: 'Ultima activitate', width: 18, value: ({ last_activity }) => timeOf(last_activity) },
  { header: 'Sursă (referrer)', width: 40, value: 'signup_referrer' },
  { header: 'Pagină aterizare', width: 30, value: 'signup_landing' },
  { header: 'UTM', width: 30, value: 'signup_utm' },
];

/**
 * Null passes through, so an account without any activity gets no date instead of an invalid one.
 */
const timeOf = (stored: string | null) => stored && new Date(isoFromDatabase(stored));

export async function userDetail(userId: number | null): Promise<UserDetail> {
  const db = getDatabase();
  const user = await db.get<Omit<UserDetail['user'], 'api_key_last6'>>(
    `SELECT id, email, name, company_name, cui, role, is_active, email_notifications, created_at, updated_at
     FROM users WHERE id = ? AND password_hash <> ?`,
    [userId, beingDeleted],
  );
  // Covers an unknown id, a null id, which equals no row in SQL, and an account that is being
  // deleted.
  if (!user) throw new Refusal(404, 'Utilizator negăsit');
  const { id } = user;
  // Of the API key just the last six characters are handed out, or null when there is none. The
  // activity stops at the latest 50 entries, while firms and imports come in full.
  return {
    user: { ...user, api_key_last6: (await readApiKey(id))?.slice(-6) ?? null },
    firme: await db.all(
      'SELECT cui, denumire FROM firme WHERE user_id = ? ORDER BY is_default DESC, denumire',
      [id],
    ),
    imports: await db.all(
      `SELECT id, company_name, cui, perioada, status, errors_count, warnings_count, ok_count, data_import
       FROM imports WHERE user_id = ? ORDER BY data_import DESC, id DESC`,
      [id],
    ),
    d394Imports: await db.all(
      `SELECT id, company_name, cui, luna, an, tip_declaratie, data_import
       FROM d394_imports WHERE user_id = ? ORDER BY data_import DESC, id DESC`,
      [id],
    ),
    activity: await db.all(
      `SELECT action, entity_type, details, ip_address, created_at
       FROM audit_log WHERE user_id = ? ORDER BY created_at DESC, id DESC LIMIT 50`,
      [id],
    ),
  };
}

/** An account that is switched off is out at once. */
export async function changeUser(
  userId: number,
  change: { role?: string; is_active?: 0 | 1 },
): Promise<void> {
  await changeAccount(userId, change);
  // Comes after the awaited change: if that fails, the error goes to the caller and the account is
  // not forgotten.
  forgetAccount(userId);
}

export async function systemCounts(): Promise<SystemCounts> {
  const db = getDatabase();
  // The text goes into the SQL as it stands and may carry a WHERE, as activeUsers shows. It must
  // therefore be fixed text from this code, never input.
  const count = async (from: string) =>
    (await db.get<{ rows_found: number }>(`SELECT COUNT(*) AS rows_found FROM ${from}`))?.rows_found ?? 0;
  // These counts take in accounts that are being deleted, so totalUsers can be higher than the
  // total of usersPage. For the recent activity the inner query picks 20 ids first and joins
  // afterwards; entries without an existing user fall out, which can leave fewer than 20.
  return {
    totalUsers: await count('users'),
    activeUsers: await count('users WHERE is_active = 1'),
    totalImports: await count('imports'),
    totalD394: await count('d394_imports'),
    recentUsers: await db.all(
      'SELECT id, email, name, company_name, created_at FROM users ORDER BY created_at DESC, id DESC LIMIT 10',
    ),
    recentActivity: await db.all(
      `SELECT entry.*, author.email AS user_email
       FROM (SELECT id FROM audit_log ORDER BY created_at DESC LIMIT 20) latest
       JOIN audit_log entry ON entry.id = latest.id JOIN users author ON author.id = entry.user_id
       ORDER BY entry.created_at DESC, entry.id DESC`,
    ),
  };
}

/**
 * The row as the database gives it: has_api_key is still the number of a comparison, 0 or 1, and
 * the fields counted from other tables are not there yet.
 */
type StoredUser = Omit<ListedUser, 'has_api_key' | Counted> & { has_api_key: number };

type Counted =
  'imports_count' | 'failed_imports_count' | 'd394_imports_count' | 'firme_count' | 'last_activity';

async function idsOfUsers(search: string, page = ''): Promise<number[]> {
  const { from, values } = matching(search);
  // The id decides between accounts created at the same time. Without it their order could differ
  // from one query to the next, and a page could repeat or skip one.
  const order = 'ORDER BY created_at DESC, id DESC';
  const users = await getDatabase().all<{ id: number }>(`SELECT id FROM ${from} ${order} ${page}`, values);
  return users.map(({ id }) => id);
}

/** Each table is counted once for all of them. */
async function usersWithCounts(ids: number[]): Promise<ListedUser[]> {
  // Without ids the IN lists below would be empty, so a search that finds nothing ends here.
  if (ids.length === 0) return [];
  const db = getDatabase();
  // IN does not keep the order of its list, hence the same sorting as in idsOfUsers. The key
  // itself is not read, only whether there is one; null and empty text both count as none.
  const users = await db.all<StoredUser>(
    `SELECT id, email, name, company_name, cui, role, is_active, created_at, updated_at, last_login,
       signup_referrer, signup_landing, signup_utm, COALESCE(api_key, '') <> '' AS has_api_key
     FROM users WHERE id IN (${placeholders(ids)}) ORDER BY created_at DESC, id DESC`,
    ids,
  );
  // Gives a map from user to counts. Users without rows in the table are missing from it, which is
  // why the result below falls back to 0 or null.
  const perUser = async <Counts>(counts: string, table: string) => {
    const rows = await db.all<Counts & { user_id: number }>(
      `SELECT user_id, ${counts} FROM ${table} WHERE user_id IN (${placeholders(ids)}) GROUP BY user_id`,
      ids,
    );
    return new Map(rows.map((row) => [row.user_id, row]));
  };
  // CASE without ELSE gives null for other statuses, and COUNT skips nulls: five imports, two of
  // them with "error", make total 5 and failed 2.
  const imports = await perUser<{ total: number; failed: number }>(
    "COUNT(*) AS total, COUNT(CASE WHEN status = 'error' THEN 1 END) AS failed",
    'imports',
  );
  const declarations = await perUser<{ total: number }>('COUNT(*) AS total', 'd394_imports');
  const firms = await perUser<{ total: number }>('COUNT(*) AS total', 'firme');
  const activity = await perUser<{ latest: string }>('MAX(created_at) AS latest', 'audit_log');

  return users.map((user) => ({
    ...user,
    has_api_key: user.has_api_key === 1,
    imports_count: imports.get(user.id)?.total ?? 0,
    failed_imports_count: imports.get(user.id)?.failed ?? 0,
    d394_imports_count: declarations.get(user.id)?.total ?? 0,
    firme_count: firms.get(user.id)?.total ?? 0,
    last_activity: activity.get(user.id)?.latest ?? null,
  }));
}

/**
 * The text returned begins with the table name and belongs after FROM. A search for "pop" gives
 * five values: beingDeleted, then "%pop%" once for each of the four columns, in the order of the
 * question marks. The brackets around the OR group matter: without them a match on a later column
 * would bypass the password_hash condition.
 */
function matching(search: string): { from: string; values: Value[] } {
  const searched = ['email', 'name', 'company_name', 'cui'];
  const condition =
    search === '' ? '' : ` AND (${searched.map((column) => `${column} LIKE ?`).join(' OR ')})`;
  return {
    from: `users WHERE password_hash <> ?${condition}`,
    values: [beingDeleted, ...(search === '' ? [] : searched.map(() => `%${search}%`))],
  };
}
