import type { SyncResult } from '../../../contract/efactura.ts';
import { settings } from '../../config/settings.ts';
import { isConfigured } from '../efactura/authorisation.ts';
import { loadDesktopEfacturaCredentials } from '../efactura/desktopCredentials.ts';
import { syncAllUsers, syncFirm, syncUser, type SyncOptions } from '../efactura/synchronisation.ts';
import { messageOf } from '../../utils/errors.ts';
import { reverifyAfterSync } from './efacturaChecks.ts';

/** Every synchronisation that somebody or the clock asks for. */

/**
 * Of all companies of a user, or of one. Each company's imports are compared again as soon as its own invoices have
 * come, while those of the next are fetched.
 */
export async function syncAndCheck(
  userId: number,
  { firmId, ...options }: SyncOptions & { firmId?: number } = {},
): Promise<SyncResult[]> {
  let comparisons = Promise.resolve();
  const compare = (result: SyncResult) => {
    comparisons = comparisons.then(() => reverifyAfterSync(userId, result));
  };
  if (!firmId) {
    const results = await syncUser(userId, options, compare);
    await comparisons;
    return results;
  }
  const result = await syncFirm(firmId, options);
  await reverifyAfterSync(userId, result);
  return [result];
}

/** Of everybody who has a signature. Where it fails for all, it has failed. */
export async function syncEverybody(): Promise<void> {
  if (!settings.desktop && !isConfigured()) return;
  const users = await syncAllUsers(async (userId) => {
    // Only a renewal needs them, which comes every three months.
    await loadDesktopEfacturaCredentials(userId).catch((error: unknown) => {
      console.warn('[eFactura] Credentials not loaded:', messageOf(error));
    });
    return syncAndCheck(userId);
  });
  const results = users.flatMap((user): (SyncResult | { error: string })[] =>
    'results' in user ? user.results : [user],
  );
  const fetched = results.reduce((sum, result) => sum + ('new' in result ? result.new : 0), 0);
  const failures = results.flatMap((result) => ('error' in result ? result.error : []));
  console.log(
    `[eFactura] ${users.length} users, ${results.length} companies (${failures.length} failed), ${fetched} messages`,
  );
  if (failures.length > 0 && failures.length === results.length) {
    throw new Error(`Nicio firmă nu a putut fi sincronizată: ${failures[0]}`);
  }
}
