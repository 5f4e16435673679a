import { getDatabase } from '../../config/database.ts';

/** Every request asks; the answer is looked up once a minute. */
export async function isActiveAccount(userId: number): Promise<boolean> {
  const remembered = rememberedAccounts.get(userId);
  if (remembered && remembered.until > Date.now()) return remembered.isActive;
  const isActive = readActivity(userId);
  if (rememberedAccounts.size > 10_000) rememberedAccounts.clear();
  rememberedAccounts.set(userId, { isActive, until: Date.now() + 60_000 });
  try {
    return await isActive;
  } catch (error) {
    forgetAccount(userId);
    throw error;
  }
}

/** To be called whenever an account is switched on or off, or deleted. */
export function forgetAccount(userId: number): void {
  rememberedAccounts.delete(userId);
}

/** The look-ups themselves are kept, so that one under way is forgotten as well. */
const rememberedAccounts = new Map<number, { isActive: Promise<boolean>; until: number }>();

async function readActivity(userId: number): Promise<boolean> {
  const account = await getDatabase().get<{ is_active: number }>('SELECT is_active FROM users WHERE id = ?', [
    userId,
  ]);
  return account?.is_active === 1;
}
