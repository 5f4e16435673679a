/*
 * Lists a user's notifications and marks them read, one or all together. Each statement filters by
 * the signed-in user's id, so a foreign or unknown id changes nothing and is still answered as
 * done.
 */
import type { Notification, NotificationRoutes } from '../../../contract/account.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { idOf, wholeNumberOf } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** Notifications are raised elsewhere; here their owner reads and marks them. */
export const notificationRoutes = routesOf<NotificationRoutes>({
  'GET /notifications': listNotifications,
  'PUT /notifications/read-all': markAllRead,
  'PUT /notifications/:id/read': markRead,
});

function listNotifications(request: RequestTo<'GET /notifications'>) {
  // A limit of abc, 0 or -3 falls back to 50, and 1000 is taken as it is. The limit is written
  // straight into the SQL text, so it must be a number by then.
  const wanted = wholeNumberOf(request.query.limit) ?? 0;
  const limit = wanted > 0 ? wanted : 50;
  return getDatabase().all<Notification>(
    `SELECT * FROM notifications WHERE user_id = ? ORDER BY created_at DESC, id DESC LIMIT ${limit}`,
    [signedInUser(request).id],
  );
}

/**
 * The is_read condition keeps rows that are already read out of the update.
 */
async function markAllRead(request: RequestTo<'PUT /notifications/read-all'>) {
  await getDatabase().run('UPDATE notifications SET is_read = 1 WHERE user_id = ? AND is_read = 0', [
    signedInUser(request).id,
  ]);
  return done;
}

async function markRead(request: RequestTo<'PUT /notifications/:id/read'>) {
  await getDatabase().run('UPDATE notifications SET is_read = 1 WHERE id = ? AND user_id = ?', [
    idOf(request.params.id),
    signedInUser(request).id,
  ]);
  return done;
}
