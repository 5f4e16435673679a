import { Router, type Request, type Response } from 'express';
import type { CurrentUser } from '../../../contract/account.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { deleteAccount } from '../../services/intake/accountDeletion.ts';
import { changeAccount, readPasswordHash, readSafeUser } from '../../services/accounts/accounts.ts';
import { hashPassword, passwordFits } from '../../services/accounts/passwords.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, limitedText } from '../frame/fields.ts';

/** An account's look after itself. */
export const profileRoutes = Router();
profileRoutes.get('/me', showAccount);
profileRoutes.put('/profile', saveProfile);
profileRoutes.put('/change-password', changePassword('Ambele câmpuri sunt obligatorii'));
profileRoutes.post('/change-password', changePassword('Parola curentă și noua parolă sunt obligatorii'));
profileRoutes.delete('/account', removeAccount);
profileRoutes.put('/theme', saveTheme);
profileRoutes.put('/onboarding-complete', finishOnboarding);
profileRoutes.put('/email-notifications', switchNotificationMails);

async function showAccount(request: Request, response: Response) {
  const { id } = signedInUser(request);
  const user = await readSafeUser(id);
  const more = await getDatabase().get<Pick<CurrentUser, 'email_notifications' | 'unreadNotifications'>>(
    `SELECT email_notifications,
       (SELECT COUNT(*) FROM notifications WHERE user_id = users.id AND is_read = 0) AS unreadNotifications
     FROM users WHERE id = ?`,
    [id],
  );
  if (!user || !more) throw new Refusal(404, 'Utilizator negăsit');
  response.json({ ...user, ...more } satisfies CurrentUser);
}

async function saveProfile(request: Request, response: Response) {
  const { name, companyName, cui } = fieldsOf(request);
  await changeAccount(signedInUser(request).id, {
    name: limitedText(name, 'Nume', 255) || null,
    company_name: limitedText(companyName, 'Firmă', 255) || null,
    cui: limitedText(cui, 'CUI', 20) || null,
  });
  response.json({ success: true });
}

function changePassword(missingFields: string) {
  return async (request: Request, response: Response) => {
    const { id } = signedInUser(request);
    const fields = fieldsOf(request);
    const currentPassword = textOf(fields.currentPassword);
    const newPassword = textOf(fields.newPassword);
    if (currentPassword === '' || newPassword === '') throw new Refusal(400, missingFields);
    if (newPassword.length < 6) throw new Refusal(400, 'Parola nouă trebuie să aibă minim 6 caractere');
    const hash = await readPasswordHash(id);
    if (hash === null) throw new Refusal(404, 'Utilizator negăsit');
    if (!(await passwordFits(currentPassword, hash))) throw new Refusal(401, 'Parola curentă este incorectă');
    await changeAccount(id, { password_hash: await hashPassword(newPassword) });
    response.json({ success: true });
  };
}

async function removeAccount(request: Request, response: Response) {
  await deleteAccount(signedInUser(request).id, textOf(fieldsOf(request).password));
  response.json({ success: true });
}

async function saveTheme(request: Request, response: Response) {
  const theme = textOf(fieldsOf(request).theme);
  if (theme !== 'light' && theme !== 'dark') throw new Refusal(400, 'Temă invalidă');
  await changeAccount(signedInUser(request).id, { theme });
  response.json({ success: true, theme });
}

async function finishOnboarding(request: Request, response: Response) {
  await changeAccount(signedInUser(request).id, { onboarding_completed: 1 });
  response.json({ success: true });
}

async function switchNotificationMails(request: Request, response: Response) {
  const enabled = Boolean(fieldsOf(request).enabled);
  await changeAccount(signedInUser(request).id, { email_notifications: enabled ? 1 : 0 });
  response.json({ success: true, email_notifications: enabled });
}
