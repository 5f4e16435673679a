/*
 * Reads the settings table as a whole and changes it one value at a time. A change has to pass the
 * administrator check, which stands before the handler in the route's list.
 */
import type { Setting, SettingRoutes } from '../../../contract/settings.ts';
import { getDatabase } from '../../config/database.ts';
import { requireAdmin } from '../../middleware/adminCheck.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, limitedText } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** The global settings. */
export const settingsRoutes = routesOf<SettingRoutes>({
  'GET /setari': () => getDatabase().all<Setting>('SELECT * FROM setari'),
  'PUT /setari/:key': [requireAdmin, changeSetting],
});

/** Values are texts. A key that does not exist is left alone. */
async function changeSetting(request: RequestTo<'PUT /setari/:key'>) {
  const { value } = fieldsOf(request);
  // Null and the empty string count as values.
  if (value === undefined) throw new Refusal(400, 'Valoarea lipsește');
  // Strings skip JSON, which would wrap them in quotes.
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  // The length is checked while the parameters are built, so a refusal leaves the table untouched.
  await getDatabase().run('UPDATE setari SET value = ? WHERE `key` = ?', [
    limitedText(text, 'Valoare', 5000),
    request.params.key,
  ]);
  return done;
}
