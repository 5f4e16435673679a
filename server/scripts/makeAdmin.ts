/*
 * Makes an existing account an administrator by its address and prints the outcome; a missing
 * address or an unknown account ends with exit code 1.
 */
import { closeDatabase, getDatabase } from '../config/database.ts';
import { findAccount } from '../services/accounts/accounts.ts';
import { messageOf } from '../utils/errors.ts';

// npm run admin -- adresa@exemplu.ro
try {
  console.log(await makeAdmin(process.argv[2] ?? ''));
} catch (error) {
  console.error(messageOf(error));
  process.exitCode = 1;
} finally {
  await closeDatabase();
}

async function makeAdmin(email: string): Promise<string> {
  if (email === '') throw new Error('Spune adresa contului: npm run admin -- adresa@exemplu.ro');
  const account = await findAccount(email);
  if (!account) throw new Error(`Niciun cont cu adresa ${email}`);
  // findAccount also returns accounts that are switched off, so this switches the account on along
  // with the role.
  await getDatabase().run("UPDATE users SET role = 'admin', is_active = 1 WHERE id = ?", [account.user.id]);
  return `${account.user.email} este acum administrator.`;
}
