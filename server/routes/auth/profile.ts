/*
 * Serves what a signed-in account asks about itself: reading it, editing it, changing its
 * password, closing it and signing out. The table given to routesOf ties each method and path to a
 * handler, with passwordLimits spread ahead of the handlers that take a password. Handlers that
 * need an account take its id from signedInUser and not from the request's fields, so a caller
 * cannot name somebody else's. The writing is left to the account services, and a refused request
 * leaves by a thrown Refusal.
 */
import type { Request } from 'express';
import type { CurrentUser, ProfileRoutes } from '../../../contract/account.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { sessionToken, signedInUser } from '../../middleware/auth.ts';
import { passwordLimits } from '../../middleware/passwordLimits.ts';
import { deleteAccount } from '../../services/intake/accountDeletion.ts';
import { changeAccount, readSafeUser } from '../../services/accounts/accounts.ts';
import { endSession } from '../../services/accounts/activeAccounts.ts';
import { changePassword, changePasswordAtWebService } from '../../services/accounts/authService.ts';
import { checkNewPassword } from '../../services/accounts/passwords.ts';
import { changeRemoteProfile } from '../../services/accounts/webAccount.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, limitedText, oneOf } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** An account's look after itself. */
export const profileRoutes = routesOf<ProfileRoutes>({
  'GET /me': showAccount,
  'POST /logout': signOut,
  'PUT /profile': saveProfile,
  'PUT /change-password': [...passwordLimits, replacePassword('Ambele câmpuri sunt obligatorii')],
  'POST /change-password': [
    ...passwordLimits,
    replacePassword('Parola curentă și noua parolă sunt obligatorii'),
  ],
  'DELETE /account': [...passwordLimits, removeAccount],
  'PUT /theme': saveTheme,
  'PUT /onboarding-complete': finishOnboarding,
  'PUT /email-notifications': switchNotificationMails,
});

async function showAccount(request: RequestTo<'GET /me'>) {
  const { id } = signedInUser(request);
  const user = await readSafeUser(id);
  // Both values come in one row: the subquery counts this user's notifications with is_read = 0,
  // so an account without notifications gets 0 and not a missing field.
  const more = await getDatabase().get<Pick<CurrentUser, 'email_notifications' | 'unreadNotifications'>>(
    `SELECT email_notifications,
       (SELECT COUNT(*) FROM notifications WHERE user_id = users.id AND is_read = 0) AS unreadNotifications
     FROM users WHERE id = ?`,
    [id],
  );
  // The two reads are separate, so either may find nothing, for instance when the account is
  // deleted between them.
  if (!user || !more) throw new Refusal(404, 'Utilizator negăsit');
  return { ...user, ...more };
}

async function signOut(request: RequestTo<'POST /logout'>) {
  await endSession(sessionToken(request));
  return done;
}

async function saveProfile(request: RequestTo<'PUT /profile'>) {
  const { name, companyName, cui } = fieldsOf(request);
  const { id } = signedInUser(request);
  // An empty result is stored as null, so clearing a field in the form clears the column.
  const profile = {
    name: limitedText(name, 'Nume', 255) || null,
    company_name: limitedText(companyName, 'Firmă', 255) || null,
    cui: limitedText(cui, 'CUI', 20) || null,
  };
  // The remote change goes first: if it throws, the local account keeps its old profile and the
  // two do not drift apart.
  if (settings.desktop) await changeRemoteProfile(id, profile);
  await changeAccount(id, profile);
  return done;
}

/**
 * Builds a handler around the message for missing fields, the one thing in which the PUT and POST
 * routes differ.
 */
function replacePassword(missingFields: string) {
  return async (request: Request) => {
    const fields = fieldsOf(request);
    const currentPassword = textOf(fields.currentPassword);
    const newPassword = textOf(fields.newPassword);
    if (currentPassword === '' || newPassword === '') throw new Refusal(400, missingFields);
    checkNewPassword(newPassword, 'Parola nouă');
    // Both services take the same arguments and yield a token, which the reply hands to the
    // client.
    const change = settings.desktop ? changePasswordAtWebService : changePassword;
    return { ...done, token: await change(signedInUser(request).id, currentPassword, newPassword) };
  };
}

async function removeAccount(request: RequestTo<'DELETE /account'>) {
  // A false result is no failure: the account is closed, and the message says that deleting its
  // data goes on.
  const isGone = await deleteAccount(signedInUser(request).id, textOf(fieldsOf(request).password));
  if (isGone) return done;
  return { ...done, message: 'Contul a fost închis. Ștergerea datelor continuă de la sine.' };
}

async function saveTheme(request: RequestTo<'PUT /theme'>) {
  const theme = oneOf(fieldsOf(request).theme, ['light', 'dark']);
  if (!theme) throw new Refusal(400, 'Temă invalidă');
  await changeAccount(signedInUser(request).id, { theme });
  return { ...done, theme };
}

async function finishOnboarding(request: RequestTo<'PUT /onboarding-complete'>) {
  await changeAccount(signedInUser(request).id, { onboarding_completed: 1 });
  return done;
}

async function switchNotificationMails(request: RequestTo<'PUT /email-notifications'>) {
  // A request without the field counts as switching the mails off; the column holds 1 or 0, the
  // reply a boolean.
  const enabled = Boolean(fieldsOf(request).enabled);
  await changeAccount(signedInUser(request).id, { email_notifications: enabled ? 1 : 0 });
  return { ...done, email_notifications: enabled };
}
