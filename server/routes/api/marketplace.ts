/*
 * Keeps a seller's access to the marketplace in the user's own row, and uses it to test the
 * connection or to fetch the finalized orders of a month. Settings are read and written directly,
 * while the test and the orders both go through withAccess, which loads and decrypts the access,
 * runs the work and words its failures. An access must therefore have been saved before either of
 * them can succeed.
 */
import type { MarketplaceRoutes } from '../../../contract/marketplace.ts';
import { noteFailure } from '../../base/outside/outsideService.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { decryptPassword, encryptPassword } from '../../services/accounts/smtpConfig.ts';
import {
  fetchFinalizedOrders,
  testConnection,
  type MarketplaceAccess,
} from '../../services/registries/emagApi.ts';
import { toldMessage } from '../../utils/errors.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, oneOf } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** A seller's own access to the marketplace, and the orders that it gives. */
export const marketplaceRoutes = routesOf<MarketplaceRoutes>({
  'GET /emag/settings': failingAs('eMAG settings', showSettings),
  'PUT /emag/settings': failingAs('eMAG settings save', saveSettings),
  'POST /emag/test': testAccess,
  'POST /emag/orders': showOrders,
});

/** The password never leaves the server. */
async function showSettings(request: RequestTo<'GET /emag/settings'>) {
  const { emag_api_user, emag_api_pass, emag_platform } = await storedAccess(signedInUser(request).id);
  return {
    hasCreds: Boolean(emag_api_user && emag_api_pass),
    user: emag_api_user ?? '',
    platform: emag_platform || 'ro',
  };
}

async function saveSettings(request: RequestTo<'PUT /emag/settings'>) {
  const fields = fieldsOf(request);
  // Trimmed first and cut afterwards, so a name made only of spaces ends up empty and is refused
  // below.
  const user = textOf(fields.user).trim().slice(0, 150);
  const pass = textOf(fields.pass).trim().slice(0, 255);
  if (user === '' || pass === '') throw new Refusal(400, 'Utilizator și parolă eMAG obligatorii.');
  // All three columns are replaced together, so a change of platform alone still needs the
  // password again. A platform outside the list is stored as 'ro' and not refused.
  await getDatabase().run(
    'UPDATE users SET emag_api_user = ?, emag_api_pass = ?, emag_platform = ? WHERE id = ?',
    [
      user,
      encryptPassword(pass),
      oneOf(fields.platform, ['ro', 'bg', 'hu', 'pl']) ?? 'ro',
      signedInUser(request).id,
    ],
  );
  return done;
}

async function testAccess(request: RequestTo<'POST /emag/test'>) {
  await withAccess(request, 'eMAG test', testConnection, (message) => {
    // The message may end with a full stop of its own; it is taken off before one is added, so
    // that 'IP.' does not become 'IP..'.
    const failed = `Conexiune eMAG eșuată: ${message.replace(/\.$/, '')}.`;
    return `${failed} Verifică credențialele și că IP-ul serverului e pe whitelist în contul eMAG.`;
  });
  return done;
}

async function showOrders(request: RequestTo<'POST /emag/orders'>) {
  const { year, month, onlyWithInvoice } = fieldsOf(request);
  // Anything but the boolean false keeps the filter on, also a missing field. Year and month go on
  // as they were sent, so a bad one fails inside the work and is told as 502.
  const wanted = { year, month, onlyWithInvoice: onlyWithInvoice !== false };
  const orders = await withAccess(
    request,
    'eMAG orders',
    (access) => fetchFinalizedOrders({ ...access, ...wanted }),
    (message) => `eMAG: ${message}`,
  );
  return { ok: true as const, ...orders };
}

/** Whatever goes wrong with stored access is told as the marketplace's failure. */
async function withAccess<Result>(
  request: RequestTo<'POST /emag/test'> | RequestTo<'POST /emag/orders'>,
  tag: string,
  work: (access: MarketplaceAccess) => Promise<Result>,
  told: (message: string) => string,
): Promise<Result> {
  const { emag_api_user: user, emag_api_pass, emag_platform } = await storedAccess(signedInUser(request).id);
  // Stands before the try, so that it reaches the user as 400 and is not turned into 502.
  if (!user) throw new Refusal(400, 'Configurează întâi credențialele eMAG.');
  try {
    // The await matters: without it a rejected promise would leave the function past the catch.
    // Decryption is inside too, so a password that cannot be read is told like any other failure.
    return await work({ user, pass: decryptPassword(emag_api_pass), platform: emag_platform });
  } catch (error) {
    // A Refusal is an expected answer and is not noted; other errors are noted under the tag
    // before they are reworded.
    if (!(error instanceof Refusal)) noteFailure(`[${tag}]`, error);
    throw new Refusal(502, told(toldMessage(error)));
  }
}

interface StoredAccess {
  emag_api_user: string | null;
  emag_api_pass: string | null;
  emag_platform: string | null;
}

async function storedAccess(userId: number): Promise<StoredAccess> {
  const row = await getDatabase().get<StoredAccess>(
    'SELECT emag_api_user, emag_api_pass, emag_platform FROM users WHERE id = ?',
    [userId],
  );
  // A user without a row looks the same as one who has saved nothing, so callers need to check
  // only for null fields.
  return row ?? { emag_api_user: null, emag_api_pass: null, emag_platform: null };
}
