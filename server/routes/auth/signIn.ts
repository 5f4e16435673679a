/*
 * Answers the account requests that come before a session exists: registration, password sign-in,
 * the confirmation and reset mails, setting a forgotten password and entry by a portal token.
 * Handlers read and check the body first, then hand over to the account services, so a refused
 * request reaches none of them. In the desktop setting registration is turned away and sign-in is
 * forwarded to the web service. The two mail resends and the password reset run inside one wrapper
 * that gives each of them a fixed failure status.
 */
import type { Request } from 'express';
import type { DesktopSignedIn, SecondStepWanted, SignInRoutes } from '../../../contract/account.ts';
import { isDefaultSmtpAvailable } from '../../base/mail/emailService.ts';
import { settings } from '../../config/settings.ts';
import { callerAddress } from '../../middleware/caller.ts';
import { mailLimits } from '../../middleware/mailLimits.ts';
import { passwordLimits } from '../../middleware/passwordLimits.ts';
import { noteSignIn } from '../../services/accounts/accounts.ts';
import {
  forgotPassword,
  login,
  register,
  resendVerification,
  resetPassword,
} from '../../services/accounts/authService.ts';
import { checkNewPassword } from '../../services/accounts/passwords.ts';
import { exchangeSsoToken } from '../../services/accounts/singleSignOn.ts';
import { checkSignInCode } from '../../services/accounts/twoStep.ts';
import { signInAtWebService } from '../../services/accounts/webAccount.ts';
import { messageOf, toldMessage } from '../../utils/errors.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, limitedText } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** What nobody needs to be signed in for. */
export const signInRoutes = routesOf<SignInRoutes>({
  'POST /register': [...mailLimits(), registerAccount],
  'POST /login': [...passwordLimits, signIn],
  'POST /resend-verification': [...mailLimits(), sendConfirmationAgain],
  'POST /forgot-password': [...mailLimits(), mailResetLink],
  'POST /reset-password': setForgottenPassword,
  'GET /sso-exchange': enterFromPortal,
});

/**
 * The desktop refusal stands before the body is read, so even an incomplete form is told where to
 * register. After it the checks run in order: credentials, mail, password rule, field lengths.
 */
async function registerAccount(request: RequestTo<'POST /register'>) {
  if (settings.desktop) {
    throw new Refusal(
      400,
      `Înregistrarea se face pe ${settings.webServiceUrl}. Accesează site-ul pentru a crea un cont.`,
    );
  }
  const { email, password } = credentialsOf(request);
  requireMail('adresa unui cont nou nu poate fi confirmată');
  checkNewPassword(password);
  const fields = fieldsOf(request);
  return register({
    email: limitedText(email, 'Email', 255),
    password,
    name: limitedText(fields.name, 'Nume', 255),
    companyName: limitedText(fields.companyName, 'Firmă', 255),
    cui: limitedText(fields.cui, 'CUI', 20),
    signupSource: fields.signupSource,
  });
}

/**
 * Signs in with the password first and the second step after it. Without a code the caller gets
 * only needs2FA and the email, and must post email and password again together with the code,
 * because this handler keeps nothing between the two requests.
 */
async function signIn(request: RequestTo<'POST /login'>) {
  const credentials = credentialsOf(request);
  // The web service answers as this very route does there.
  if (settings.desktop) return signInAtWebService(credentials) as Promise<DesktopSignedIn | SecondStepWanted>;
  const signedIn = await login(credentials, callerAddress(request));
  if (signedIn.user.totp_enabled === 1) {
    if (credentials.totpCode === '') return { needs2FA: true, email: credentials.email } as const;
    await checkSignInCode(signedIn.user.id, credentials.totpCode);
  }
  // Runs only once the code, where one is wanted, has been accepted. The answer does not wait for
  // it.
  void noteSignIn(signedIn.user, callerAddress(request));
  return signedIn;
}

async function sendConfirmationAgain(request: RequestTo<'POST /resend-verification'>) {
  const email = addressOf(request);
  // Stays outside refusingFailures, which would turn its 503 into a 400.
  requireMail('adresa nu poate fi confirmată');
  await refusingFailures(400, () => resendVerification(email));
  return { ...done, message: 'Email de verificare retrimis. Verifică inbox-ul.' };
}

async function mailResetLink(request: RequestTo<'POST /forgot-password'>) {
  const email = addressOf(request);
  requireMail('parola nu poate fi resetată de aici');
  // The fixed text replaces the message of whatever failed, a Refusal's included, so the caller
  // learns nothing about the address from it.
  await refusingFailures(500, () => forgotPassword(email), 'Eroare internă');
  return { ...done, message: 'Dacă adresa există, vei primi un email cu instrucțiuni.' };
}

async function setForgottenPassword(request: RequestTo<'POST /reset-password'>) {
  const { token, password, newPassword } = fieldsOf(request);
  // The new password may come as password or as newPassword; the first wins unless it is empty.
  // The outcome is spread last, so its fields override done and the message where names coincide.
  const outcome = await refusingFailures(400, () =>
    resetPassword(textOf(token), textOf(password) || textOf(newPassword), callerAddress(request)),
  );
  return { ...done, message: 'Parola a fost resetată cu succes.', ...outcome };
}

function enterFromPortal(request: RequestTo<'GET /sso-exchange'>) {
  return exchangeSsoToken(request.query.token, callerAddress(request));
}

/** What only a mail can bring to its end is not begun where none is sent. */
function requireMail(consequence: string): void {
  if (isDefaultSmtpAvailable()) return;
  throw new Refusal(
    503,
    `Această instalare nu trimite emailuri, așa că ${consequence}. Adresați-vă administratorului ei.`,
  );
}

function credentialsOf(request: Request) {
  const fields = fieldsOf(request);
  const email = textOf(fields.email).trim();
  const password = textOf(fields.password);
  if (email === '' || password === '') throw new Refusal(400, 'Email și parola sunt obligatorii');
  return { email, password, totpCode: textOf(fields.totpCode) };
}

function addressOf(request: Request): string {
  const email = textOf(fieldsOf(request).email).trim();
  if (email === '') throw new Refusal(400, 'Emailul este obligatoriu');
  return email;
}

/** These routes answer every failure with one status; what went wrong inside stands in the log. */
async function refusingFailures<Result>(status: number, work: () => Promise<Result>, message?: string) {
  try {
    // The await matters: a bare return would let a rejected promise slip past the catch.
    return await work();
  } catch (error) {
    // A Refusal is an expected answer and is not logged.
    if (!(error instanceof Refusal)) console.error('[Auth Error]', messageOf(error));
    throw new Refusal(status, message ?? toldMessage(error));
  }
}
