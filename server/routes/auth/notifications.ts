import { Router, type Request, type Response } from 'express';
import type { Notification } from '../../../contract/account.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { leadingWholeNumber } from '../../utils/numbers.ts';

/** Notifications are raised elsewhere; here their owner reads and marks them. */
export const notificationRoutes = Router();
notificationRoutes.get('/notifications', listNotifications);
notificationRoutes.put('/notifications/read-all', markAllRead);
notificationRoutes.put('/notifications/:id/read', markRead);

async function listNotifications(request: Request, response: Response) {
  const wanted = leadingWholeNumber(String(request.query.limit)) ?? 0;
  const limit = wanted > 0 ? wanted : 50;
  response.json(
    await getDatabase().all<Notification>(
      `SELECT * FROM notifications WHERE user_id = ? ORDER BY created_at DESC, id DESC LIMIT ${limit}`,
      [signedInUser(request).id],
    ),
  );
}

async function markAllRead(request: Request, response: Response) {
  await getDatabase().run('UPDATE notifications SET is_read = 1 WHERE user_id = ? AND is_read = 0', [
    signedInUser(request).id,
  ]);
  response.json({ success: true });
}

async function markRead(request: Request, response: Response) {
  await getDatabase().run('UPDATE notifications SET is_read = 1 WHERE id = ? AND user_id = ?', [
    leadingWholeNumber(String(request.params.id)),
    signedInUser(request).id,
  ]);
  response.json({ success: true });
}
